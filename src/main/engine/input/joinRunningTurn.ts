import type { InputRecords, LiveSession } from '../contracts'
import { SteerRefusedError } from '../types'
import { toAgentMessage } from './agentMessage'
import { noteAnswer } from './dispatch'
import type { AgentInputState, QueueEntry } from './state'

interface JoiningInput {
  readonly state: AgentInputState
  readonly entry: QueueEntry
  readonly session: LiveSession
  readonly records: Pick<InputRecords, 'persistSteeredInput'>
  readonly changed: () => void
  readonly stored: () => Promise<void>
  readonly isCurrent: () => boolean
}

/**
 * Gives a waiting input to the turn that runs. Resolves when the agent has read it and its row is written; fails when it
 * stays in the queue.
 */
export async function joinRunningTurn(input: JoiningInput): Promise<void> {
  const { state, entry, session, records, changed, stored, isCurrent } = input
  // From here on a crash can't tell whether the agent has the input. The stored queue must say so first.
  await stored().catch((error) => {
    throw new SteerRefusedError('The queue could not be stored', { cause: error })
  })
  if (!isCurrent() || state.queueAbortPending) throw new SteerRefusedError('The turn is being stopped')
  await session.steer(toAgentMessage(entry, []))
  const { activeTurn } = state
  if (activeTurn?.dispatchLifecycle === 'dispatched' && activeTurn.sessionInstanceId === session.instanceId) {
    activeTurn.steered = [...activeTurn.steered, entry]
    noteAnswer(session, session.getTurnGeneration(), () => {
      activeTurn.steered = activeTurn.steered.filter((other) => other !== entry)
      changed()
    })
  }
  try {
    await records.persistSteeredInput(state.sessionId, entry.item)
  } catch {
    // The next dispatch writes it, and tells the agent what it may know.
    state.undelivered.push(entry)
  }
}
