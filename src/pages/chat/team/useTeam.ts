import { useCallback } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'

const { orcaWorkflows } = hostBridge.localDb

/** The team of a session, also as agents and other windows change it. */
export function useTeam(sessionId: string) {
  const ask = useCallback(async () => {
    const [led, joined, workers] = await Promise.all([
      /** That the session leads. */
      orcaWorkflows.getByLead(sessionId),
      /** In which it works for another one. */
      orcaWorkflows.getByWorkerSession(sessionId),
      orcaWorkflows.listWorkersByLead(sessionId),
    ])
    return { led, joined, workers }
  }, [sessionId])
  const onChanged = useCallback(
    (listener: () => void) =>
      orcaWorkflows.onOrcaWorkerChanged(({ leadSessionId }) => {
        if (leadSessionId === sessionId) listener()
      }),
    [sessionId],
  )
  const { answer: team, ...rest } = useHostAnswer(ask, onChanged)
  return { team, ...rest }
}
