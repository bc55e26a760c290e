import { type ComponentProps, createContext, useContext } from 'react'
import { useStore } from '../../ui/useStore'
import { sessionPanes } from './SessionPaneStore'

/** The key of the pane around a view, or null where nothing stands side by side. */
export const PaneKeyContext = createContext<string | null>(null)

const isInUse = (key: string | null) => key === null || sessionPanes().getSnapshot().inUseKey === key

/**
 * Answers whether the view's pane is the one that was used last. Views that listen to the whole window ask it first: a key
 * that nobody else takes is meant for this pane alone.
 */
export function usePaneInUse(): () => boolean {
  const key = useContext(PaneKeyContext)
  return () => isInUse(key)
}

/** The main region of a view. A page has one: that of the pane in use. */
export function PaneMain(props: ComponentProps<'main'>) {
  const key = useContext(PaneKeyContext)
  const isMain = useStore(sessionPanes(), ({ inUseKey }) => key === null || inUseKey === key)
  return <main role={isMain ? undefined : 'none'} {...props} />
}
