import { lazy, Suspense, useEffect } from 'react'
import { ghostPages } from '../stores/ghostPages'
import { ghostUnread } from '../stores/ghostUnread'
import { useStore } from '../ui/useStore'

const GhostRequests = lazy(async () => ({ default: (await import('../panels/ghosts')).GhostRequests }))

/** What a window needs so that plug-ins can show something in it. */
export function GhostHost() {
  const isWanted = useStore(ghostPages, (pages) => pages !== undefined && pages.length > 0)
  useEffect(ghostPages.follow, [])
  useEffect(ghostUnread.follow, [])
  return (
    isWanted && (
      <Suspense>
        <GhostRequests />
      </Suspense>
    )
  )
}
