import type { LruMap } from '@marnu/maker-shared/boundedMap'
import type { PreviewRequest } from '@marnu/maker-shared/channels'
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { useEffect, useState } from 'react'
import { createPageLogger } from '../../../log'

const log = createPageLogger('renderer/review')

/** What names the versions that a preview compares. */
export type PreviewPlace = Pick<PreviewRequest, 'sessionId' | 'commitOid' | 'branchBaseRef'>

type Preview<Answer> = { readonly answer: Answer } | 'reading' | 'failed'

/** Asks once for each version of a file; what was shown before comes back at once. */
export function usePreview<Answer>(
  known: LruMap<string, Answer>,
  place: PreviewPlace,
  diff: ReviewFileDiff,
  read: (request: PreviewRequest) => Promise<Answer>,
): Preview<Answer> {
  const { id, source, path, oldPath, status, index, version } = diff
  const key = JSON.stringify([place, id, version, status, index])
  const [failedKey, setFailedKey] = useState<string | null>(null)
  const [, setReadKey] = useState<string | null>(null)
  const answer = known.get(key)
  const isKnown = answer !== undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key holds all that the request is made of.
  useEffect(() => {
    if (isKnown) return
    let isCurrent = true
    read({ ...place, diff: { id, source, path, oldPath, status, index } }).then(
      (found) => {
        known.set(key, found)
        if (isCurrent) setReadKey(key)
      },
      (failure: unknown) => {
        log.warn('no preview', failure)
        if (isCurrent) setFailedKey(key)
      },
    )
    return () => {
      isCurrent = false
    }
  }, [key, isKnown])
  if (answer !== undefined) return { answer }
  return failedKey === key ? 'failed' : 'reading'
}
