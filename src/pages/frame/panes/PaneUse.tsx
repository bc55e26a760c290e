import { type ComponentProps, createContext, useContext } from 'react'
import { type NavigateFunction, useNavigate } from 'react-router'
import { sessionPath } from '../../common/places'
import { sessionPanes } from './SessionPaneStore'

/** The key of the pane around a view, or null where nothing stands side by side. */
export const PaneKeyContext = createContext<string | null>(null)

/**
 * Leads the window on at once. The router's own way from within a pane, which has routes of its own, would draw the next view
 * between other things: what is typed meanwhile would go to the one that is left.
 */
export const WindowNavigateContext = createContext<NavigateFunction | null>(null)

const isInUse = (key: string | null) => key === null || sessionPanes().getSnapshot().inUseKey === key

/**
 * Answers whether the view's pane is the one that was used last. Views that listen to the whole window ask it first: a key
 * that nobody else takes is meant for this pane alone.
 */
export function usePaneInUse(): () => boolean {
  const key = useContext(PaneKeyContext)
  return () => isInUse(key)
}

/** Opens a session in the view's own pane. Who has gone on in another pane meanwhile stays there. */
export function useOpenHere(): (sessionId: string) => void {
  const key = useContext(PaneKeyContext)
  const ownNavigate = useNavigate()
  const navigate = useContext(WindowNavigateContext) ?? ownNavigate
  return (sessionId) => {
    if (key === null || isInUse(key)) void navigate(sessionPath(sessionId), { flushSync: true })
    else sessionPanes().replaceSession(key, sessionId)
  }
}

/** The main region of a view. Several side by side have one around all of them. */
export function PaneMain(props: ComponentProps<'main'>) {
  const isAlone = useContext(PaneKeyContext) === null
  return <main role={isAlone ? undefined : 'none'} {...props} />
}
