import { LruMap } from '@marnu/maker-shared/boundedMap'
import { useEffect, useRef, useState } from 'react'
import type { ReviewSource } from '../../common/openReview'
import { bridgeOf } from '../../host'
import { createPageLogger } from '../../log'
import { useSession } from '../../stores/sessions'
import { useStore } from '../../ui/useStore'
import { REFRESH_PAUSE_MS } from './limits'
import { reviewPreferences } from './preferences'
import { ReviewStore } from './ReviewStore'

const { warn } = createPageLogger('renderer/review')

/** What was looked at last, for whoever comes back to a session. */
const lastSources = new LruMap<string, ReviewSource>(50)

/** The review of a session while its panel is open. It follows what the agent and the user do to the files. */
export function useReviewStore(sessionId: string): ReviewStore {
  const ignoreWhitespace = useStore(reviewPreferences, (preferences) => preferences.ignoreWhitespace)
  const [store] = useState(() => {
    const source = lastSources.get(sessionId) ?? { kind: 'working-tree' }
    return new ReviewStore(sessionId, source, ignoreWhitespace, { bridge: bridgeOf(sessionId), warn })
  })
  const source = useStore(store, (state) => state.source)
  useEffect(() => void lastSources.set(sessionId, source), [sessionId, source])
  useEffect(() => {
    void store.read()
    return store.dispose
  }, [store])
  useEffect(() => {
    if (store.getSnapshot().ignoreWhitespace !== ignoreWhitespace) store.setIgnoreWhitespace(ignoreWhitespace)
  }, [store, ignoreWhitespace])

  // Each step of the agent is a message; many come shortly one after the other.
  const progress = useSession(sessionId, ({ messages, status }) => `${messages.length} ${status.isRunning}`)
  const seenProgress = useRef(progress)
  useEffect(() => {
    if (seenProgress.current === progress) return
    const timer = setTimeout(() => {
      seenProgress.current = progress
      if (!document.hidden) store.refresh()
    }, REFRESH_PAUSE_MS)
    return () => clearTimeout(timer)
  }, [store, progress])

  useEffect(() => {
    const listeners = new AbortController()
    // The user may have worked in another program.
    window.addEventListener('focus', store.refresh, { signal: listeners.signal })
    const stops = [
      bridgeOf(sessionId).turnChanges.onUpdated((update) => update.sessionId === sessionId && store.refresh()),
      // Others may work in the same folder.
      bridgeOf(sessionId).savepoints.onReturned(() => store.refresh()),
    ]
    return () => {
      listeners.abort()
      for (const stop of stops) stop()
    }
  }, [store, sessionId])
  return store
}
