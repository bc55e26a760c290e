import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { PredictionCompletion } from '@marnu/maker-shared/channels'
import type { SessionState } from '../../../stores/sessions'
import { Store } from '../../../ui/Store'

type Predict = (completion: PredictionCompletion) => Promise<string | null>

/**
 * What the user may say next, by session. Only a turn that this page has seen at work and that came to a good end is worth
 * a question to the model, and only once.
 */
export class PromptPredictions extends Store<Readonly<Record<string, string>>> {
  readonly #predict: Predict
  readonly #running = new Set<string>()
  readonly #ended = new Set<string>()

  constructor(predict: Predict) {
    super({})
    this.#predict = predict
  }

  /** To be told of every change of what runs. */
  readonly trackRuns = (isRunning: (sessionId: string) => boolean, sessionIds: readonly string[]): void => {
    for (const id of [...this.#running].filter((known) => !isRunning(known))) {
      this.#running.delete(id)
      this.#ended.add(id)
    }
    for (const id of sessionIds.filter((one) => isRunning(one) && !this.#running.has(one))) {
      this.#running.add(id)
      this.#ended.delete(id)
      this.drop(id)
    }
  }

  /** Asks for a prediction when a turn has ended that nobody has asked about. */
  readonly judge = async (state: SessionState): Promise<void> => {
    const { sessionId, row } = state
    const revision = Date.parse(row?.turnEndedAt ?? '')
    // The end is stored a moment after the agent has told of it.
    if (!row || !this.#ended.has(sessionId) || !(revision >= Date.parse(row.turnStartedAt ?? ''))) return
    this.#ended.delete(sessionId)
    if (!isWorthAsking(state)) return
    const agentKind = fromStoredAgentKind(row.agentKind)
    const completion = { sessionId, agentKind, completionRevision: revision, workingDir: row.workingDir }
    const prompt = await this.#predict(completion).catch(() => null) // it was only an offer
    if (prompt && !this.#running.has(sessionId)) this.replace({ ...this.getSnapshot(), [sessionId]: prompt })
  }

  readonly drop = (sessionId: string): void => {
    const { [sessionId]: known, ...others } = this.getSnapshot()
    if (known !== undefined) this.replace(others)
  }
}

function isWorthAsking({ error, tasks, pendingQueue, queuePaused, continuation }: SessionState): boolean {
  const goesOn = continuation !== null || Object.keys(tasks).length > 0 || (pendingQueue.length > 0 && !queuePaused)
  return !error && !goesOn
}
