import { ChevronsLeft, ChevronsRight } from 'lucide-react'
import { flushSync } from 'react-dom'
import { useText } from '../texts'
import { IconButton } from '../ui/IconButton'
import { frameState } from './frameState'

const BUTTON_ID = 'sidebar-width'

/** Makes a rail of the sidebar, and a sidebar of the rail. In both it is the same button. */
export function SidebarWidthButton({ isNarrow }: { readonly isNarrow: boolean }) {
  const t = useText()
  const change = () => {
    flushSync(() => frameState.narrowSidebar(!isNarrow))
    document.getElementById(BUTTON_ID)?.focus()
  }
  return (
    <IconButton
      id={BUTTON_ID}
      label={t(isNarrow ? 'sidebar.widen' : 'sidebar.narrow')}
      tooltipSide={isNarrow ? 'right' : 'top'}
      icon={isNarrow ? <ChevronsRight size={16} /> : <ChevronsLeft size={16} />}
      onClick={change}
    />
  )
}
