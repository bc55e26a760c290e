import { useCallback, useContext, useEffect, useState } from 'react'
import { createPageLogger } from '../../../log'
import { sessionStore } from '../../../stores/sessions'
import { RecordContext } from '../../taskFocus/recordContext'
import type { ToolCall } from '../model/toolCalls'

const log = createPageLogger('renderer/timeline')

/** History brings no more than the beginning of what a tool has answered. The rest comes once somebody looks at it. */
export function useWholeResult({ result }: ToolCall): {
  readonly state: 'whole' | 'loading' | 'failed'
  readonly tryAgain: () => void
} {
  const recordId = useContext(RecordContext)
  const cutId = result?.fullLength ? result.clientId : undefined
  const [hasFailed, setFailed] = useState(false)
  const load = useCallback(() => {
    if (!cutId) return
    setFailed(false)
    sessionStore.complete(recordId, cutId).catch((failure: unknown) => {
      log.warn('a result could not be read', failure)
      setFailed(true)
    })
  }, [recordId, cutId])
  useEffect(load, [load])
  return { state: !cutId ? 'whole' : hasFailed ? 'failed' : 'loading', tryAgain: load }
}
