import { Archive } from 'lucide-react'
import type { ReactElement } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { SCREENS, type Screen, screenAt } from '../common/places'
import { inUse } from '../stores/inUse'
import { useText } from '../texts'
import { Menu } from '../ui/Menu'
import { useStore } from '../ui/useStore'
import { showArchive } from './sidebar/shownList'

const all: readonly Screen[] = Object.values(SCREENS)

/** The screens that have a place of their own, and whether one of the others shows. */
export function useScreens() {
  const areas = useStore(inUse())
  const shown = screenAt(useLocation().pathname)
  const inSidebar = all.filter(({ area }) => areas[area])
  return {
    inSidebar,
    others: all.filter(({ area }) => !areas[area]),
    isOtherShown: !!shown && !inSidebar.includes(shown),
  }
}

interface MoreMenuProps {
  readonly others: readonly Screen[]
  readonly side?: 'bottom' | 'right'
  /** One element that takes a ref. */
  readonly children: ReactElement
}

/** One door to everything that isn't in use yet, and to what was put away. */
export function MoreMenu({ others, side = 'bottom', children }: MoreMenuProps) {
  const t = useText()
  const navigate = useNavigate()
  return (
    <Menu
      side={side}
      entries={[
        ...others.map(({ path, title, hint, icon: Icon }) => ({
          label: t(title),
          hint: t(hint),
          icon: <Icon size={16} />,
          onSelect: () => void navigate(path),
        })),
        { label: t('sessionList.archivedSessions'), icon: <Archive size={16} />, onSelect: showArchive },
      ]}
    >
      {children}
    </Menu>
  )
}
