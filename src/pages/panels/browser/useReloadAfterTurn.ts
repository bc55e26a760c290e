import type { TurnChangeSetSummary } from '@marnu/maker-shared/channels'
import { useEffect, useRef } from 'react'
import { bridgeOf } from '../../host'

interface WatchedPage {
  readonly sessionId: string
  readonly tabId: string
  readonly url: string
  readonly reload: () => void
}

/** By tab: the changes that its page has been loaded with. */
const known = new Map<string, string>()

/** A page of the project that stands on this computer shows what the agent's turn has made of it, also if that was behind. */
export function useReloadAfterTurn({ sessionId, tabId, url, reload }: WatchedPage): void {
  const latest = useRef(reload)
  latest.current = reload
  const isLocal = isLocalPage(url)
  useEffect(() => {
    if (!isLocal) return
    let isCurrent = true
    const { turnChanges } = bridgeOf(sessionId)
    const take = (summary: TurnChangeSetSummary | undefined) => {
      const state = summary ? `${summary.id} ${summary.workspaceState}` : ''
      const before = known.get(tabId)
      known.set(tabId, state)
      if (before !== undefined && before !== state && summary?.fileCount) latest.current()
    }
    const stop = turnChanges.onUpdated((change) => change.sessionId === sessionId && take(change.summary))
    turnChanges.list(sessionId).then(
      (all) => isCurrent && take(all.at(-1)),
      () => {}, // then the next turn is the first
    )
    return () => {
      isCurrent = false
      stop()
    }
  }, [sessionId, tabId, isLocal])
}

function isLocalPage(address: string): boolean {
  const { protocol = '', hostname = '' } = URL.parse(address) ?? {}
  if (protocol === 'file:') return true
  return /^https?:$/.test(protocol) && /^(?:(?:.+\.)?localhost|127(?:\.\d+){3}|\[::1\]|0\.0\.0\.0)$/.test(hostname)
}
