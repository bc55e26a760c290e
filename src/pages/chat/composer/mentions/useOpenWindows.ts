import type { AtContextCatalog } from '@marnu/maker-shared/channels'
import { useEffect, useMemo, useState } from 'react'
import { bridgeOf } from '../../../host'
import type { MentionMatch } from '../fileMatches'
import { createWindowFinder } from './windowMatches'

const NOTHING: AtContextCatalog = { browserTabs: [], desktopWindows: [] }
const MOST = 50

/** Finds open pages and windows, as they are when the menu opens. */
export function useOpenWindows(sessionId: string, workingDir: string): (query: string) => MentionMatch[] {
  const [catalog, setCatalog] = useState(NOTHING)
  useEffect(() => {
    let isCurrent = true
    bridgeOf(sessionId)
      .maker.atContext({ sessionId, workingDir, limit: MOST })
      .then(
        (found) => isCurrent && setCatalog(found),
        // All else can still be named.
        () => undefined,
      )
    return () => {
      isCurrent = false
    }
  }, [sessionId, workingDir])
  return useMemo(() => createWindowFinder(catalog), [catalog])
}
