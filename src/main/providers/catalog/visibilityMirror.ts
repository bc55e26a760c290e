/*
 * Keeps the last model visibility received in memory and lets callers wait for the first one. The
 * closure shares two things, the mirror and the list of waiters: storing a mirror wakes the
 * waiters, while a pending call takes the mirror away, after which snapshots fail or come back
 * empty and new waiters queue again.
 */
import { isDeepStrictEqual } from 'node:util'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { modelVisibilityOverrides, type VisibilityMirror } from '@marnu/model-providers/modelVisibility'
import type { ModelVisibilityStore } from './types'

/** A copy of what only the pages store, for requests that the host answers. */
export function createVisibilityMirror(): ModelVisibilityStore {
  let mirror: VisibilityMirror | undefined
  let waiting: (() => void)[] = []
  return {
    setModelVisibilityMirror(value, { pending = false, fallback = true, followCatalogKeys = [] } = {}) {
      if (pending) {
        const wasReady = mirror !== undefined
        mirror = undefined
        return wasReady
      }
      const entries = typeof value === 'object' && value !== null ? Object.entries(value) : []
      // Entries with an empty key or a non-boolean value are dropped: { a: true, b: 1 } keeps a.
      const next: VisibilityMirror = {
        overrides: Object.fromEntries(entries.filter(([key, shown]) => key && typeof shown === 'boolean')),
        strict: !fallback,
        followCatalogKeys: fallback ? [] : [...followCatalogKeys],
      }
      // The first mirror always gets past this, even an empty one, because it is compared with
      // undefined; so waiters are woken.
      if (isDeepStrictEqual(next, mirror)) return false
      mirror = next
      const woken = waiting
      waiting = []
      for (const wake of woken) wake()
      return true
    },
    getModelVisibilityMirrorSnapshot(providers, lenient = false) {
      if (mirror) return modelVisibilityOverrides(mirror, providers)
      if (lenient) return {}
      return throwIpcError('MODEL_VISIBILITY_NOT_READY', 'the pages have not sent the model visibility yet')
    },
    whenModelVisibilityReady: (signal) =>
      new Promise((resolve, reject) => {
        if (mirror) return resolve()
        if (signal?.aborted) return reject(signal.reason)
        const stop = () => {
          waiting = waiting.filter((other) => other !== wake)
          reject(signal?.reason)
        }
        const wake = () => {
          // Without this, a long-lived signal would collect one listener for each finished wait.
          signal?.removeEventListener('abort', stop)
          resolve()
        }
        waiting.push(wake)
        signal?.addEventListener('abort', stop, { once: true })
      }),
  }
}
