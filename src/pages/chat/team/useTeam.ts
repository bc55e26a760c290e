import { useCallback } from 'react'
import { onReturnOf } from '../../common/computers'
import { useHostAnswer } from '../../common/useHostAnswer'
import { bridgeOf, sessionPlaces } from '../../host'

/** The team of a session, also as agents and other windows change it. */
export function useTeam(sessionId: string) {
  const { orcaWorkflows } = bridgeOf(sessionId).localDb
  const ask = useCallback(async () => {
    const [led, joined, workers] = await Promise.all([
      /** That the session leads. */
      orcaWorkflows.getByLead(sessionId),
      /** In which it works for another one. */
      orcaWorkflows.getByWorkerSession(sessionId),
      orcaWorkflows.listWorkersByLead(sessionId),
    ])
    // The rows ask there for what the workers do and cost.
    for (const { computer, sessionId: id } of workers) if (computer) sessionPlaces.claim(computer.deviceId, id)
    return { led, joined, workers }
  }, [orcaWorkflows, sessionId])
  const onChanged = useCallback(
    (listener: () => void) => {
      const stopListening = orcaWorkflows.onOrcaWorkerChanged(({ leadSessionId }) => {
        if (leadSessionId === sessionId) listener()
      })
      const stopWaiting = onReturnOf(sessionId, listener)
      return () => {
        stopListening()
        stopWaiting()
      }
    },
    [orcaWorkflows, sessionId],
  )
  const { answer: team, ...rest } = useHostAnswer(ask, onChanged)
  return { team, ...rest }
}
