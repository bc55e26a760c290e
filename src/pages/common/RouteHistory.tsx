import { createContext, type ReactNode, useContext, useEffect, useRef } from 'react'
import { useLocation } from 'react-router'

/** Where the user was last, per top-level section. One record for each owner, shared through the tree. */
export interface RouteHistory {
  lastMatchedKey: string
  readonly paths: Map<string, string>
  /** The place that was shown when the owner changed; it is not the new owner's. */
  readonly ignoredLocationKey?: string
}

export const chatSection = 'cc-agent'

const RouteHistoryContext = createContext<RouteHistory | undefined>(undefined)

interface ProviderProps {
  readonly ownerKey: string
  readonly currentLocationKey: () => string | undefined
  readonly children: ReactNode
}

export function RouteHistoryProvider({ ownerKey, currentLocationKey, children }: ProviderProps) {
  const held = useRef<{ readonly ownerKey: string; readonly history: RouteHistory } | undefined>(undefined)
  if (held.current?.ownerKey !== ownerKey) {
    const ignored = held.current ? { ignoredLocationKey: currentLocationKey() } : {}
    held.current = { ownerKey, history: { lastMatchedKey: chatSection, paths: new Map(), ...ignored } }
  }
  return <RouteHistoryContext value={held.current.history}>{children}</RouteHistoryContext>
}

export function useRouteHistory(): RouteHistory {
  const history = useContext(RouteHistoryContext)
  if (!history) throw new Error('outside of the router')
  return history
}

/** Remembers the place within a section, so that coming back to the section leads there. */
export function useRememberedSection(section: string): void {
  const history = useRouteHistory()
  const { key, pathname, search } = useLocation()
  useEffect(() => {
    if (key === history.ignoredLocationKey) return
    history.lastMatchedKey = section
    history.paths.set(section, pathname + search)
  }, [history, section, key, pathname, search])
}

/** The last place outside of the settings. */
export function lastPath(history: RouteHistory): string {
  return history.paths.get(history.lastMatchedKey) ?? `/${history.lastMatchedKey}`
}
