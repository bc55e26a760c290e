import { useEffect } from 'react'
import { promptPrediction } from '../../../common/promptPrediction'
import { bridgeOf } from '../../../host'
import { sessionStore, useSession } from '../../../stores/sessions'
import { sessionActivity } from '../../../stores/sessions/sessionActivity'
import { useStore } from '../../../ui/useStore'
import { PromptPredictions } from './PromptPredictions'

const predictions = new PromptPredictions((completion) =>
  bridgeOf(completion.sessionId).maker.predictPrompt(completion),
)

const followRuns = () => {
  const phases = sessionActivity.getSnapshot()
  const isRunning = (id: string) => phases[id] === 'running' || phases[id] === 'needs-interaction'
  predictions.trackRuns(isRunning, Object.keys(phases))
}
sessionActivity.subscribe(followRuns)
followRuns()

/** What the user may say next in a session that rests, unless the user wants no such thing. */
export function usePredictedPrompt(sessionId: string): string | undefined {
  const isEnabled = useStore(promptPrediction)
  const isRunning = useSession(sessionId, ({ status }) => status.isRunning)
  const turnEndedAt = useSession(sessionId, ({ row }) => row?.turnEndedAt)
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked anew when a turn has ended and when that was stored.
  useEffect(() => {
    if (isEnabled && !isRunning) void predictions.judge(sessionStore.getSnapshot(sessionId))
  }, [sessionId, isEnabled, isRunning, turnEndedAt])
  const prompt = useStore(predictions, (known) => known[sessionId])
  return isEnabled && !isRunning ? prompt : undefined
}
