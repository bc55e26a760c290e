/*
 * Keeps the state of the import page: the list of past sessions, the progress of a running import
 * and the outcome of the last one. The list is read on mount and again whenever the host reports
 * that no import is running any more. Progress comes from the host's events, so an import begun in
 * another window shows up here too. Starting an import fills in a first progress itself and then
 * waits for the result.
 */
import type {
  PastSessionImportRequest,
  PastSessionImportResult,
  PastSessionProgress,
  PastSessionScan,
} from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'

const { pastSessions } = hostBridge

export interface PastSessionsView {
  readonly scan: PastSessionScan | undefined
  readonly isReading: boolean
  /** Why there is no list. */
  readonly failure: string | undefined
  /** Of the import that runs, whichever window began it. */
  readonly progress: PastSessionProgress | null
  /** Of the last import from here. */
  readonly result: PastSessionImportResult | undefined
  read(): Promise<void>
  start(request: PastSessionImportRequest): Promise<void>
  stop(): void
}

export function usePastSessions(): PastSessionsView {
  const [scan, setScan] = useState<PastSessionScan>()
  const [isReading, setReading] = useState(true)
  const [failure, setFailure] = useState<string>()
  const [progress, setProgress] = useState<PastSessionProgress | null>(null)
  const [result, setResult] = useState<PastSessionImportResult>()

  const read = useCallback(async () => {
    setReading(true)
    try {
      // The list is replaced only after all parts have arrived; when one fails, the former list
      // stays beside the failure.
      setScan(await readAll())
      setFailure(undefined)
    } catch (error) {
      setFailure(describeFailure(error))
    }
    setReading(false)
  }, [])

  useEffect(() => {
    void read()
    // Asks once for an import that was already running before this hook listened. A failure here
    // is ignored, since later events bring the progress anyway.
    pastSessions.readProgress().then(setProgress, () => {})
    return pastSessions.onProgress((next) => {
      setProgress(next)
      // Null means the import has ended, and what can be imported has changed with it.
      if (!next) void read()
    })
  }, [read])

  return {
    scan,
    isReading,
    failure,
    progress,
    result,
    read,
    async start(request) {
      setResult(undefined)
      // Shows the import at once, before the host has sent its first event.
      setProgress({ total: request.keys.length, done: 0, title: '', part: 0 })
      try {
        setResult(await pastSessions.importSessions(request))
      } catch (error) {
        // On success the host's closing null clears the progress; after a rejection it is cleared
        // here, so that the page does not stay at a running import.
        setProgress(null)
        setFailure(describeFailure(error))
      }
    },
    stop: () => void pastSessions.cancelImport(),
  }
}

async function readAll(): Promise<PastSessionScan> {
  const first = await pastSessions.scan(0)
  const candidates = [...first.candidates]
  // Each answer names where the next part starts, and null ends the loop. If the first says 50,
  // `scan(50)` follows, and so on. The fields besides the candidates are those of the first
  // answer.
  for (let { next } = first; next !== null; ) {
    const part = await pastSessions.scan(next)
    candidates.push(...part.candidates)
    next = part.next
  }
  return { ...first, candidates }
}
