/*
 * Runs one review as an agent session and boils its events down to one answer or a
 * ReviewFailedError. The listener is in place before the prompt is sent; from then on texts are
 * collected until the turn ends or the session closes, while reads and searches are reported as
 * steps. The session is not closed here, so that is left to the caller.
 */
import { type AgentErrorData, isTerminalTurnEvent, type SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { ReviewFailure, ReviewStep } from '@marnu/maker-shared/channels'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { classifyToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import type { LiveSession, SessionHost, SessionHostCreateOptions } from '../../engine'
import { errorText } from '../../foundation/errorCode'

/** A session that can only read, whatever its permission mode says. */
export type ReviewerOptions = SessionHostCreateOptions & { readonly reviewMode: true }

/** A review without a result. */
export class ReviewFailedError extends Error {
  override readonly name = 'ReviewFailedError'
  /**
   * Tells the cases apart; the message may be empty.
   */
  readonly failure: ReviewFailure
  constructor(failure: ReviewFailure, message = '') {
    super(message)
    this.failure = failure
  }
}

/** Has the agent review, and answers what it says last. Whoever aborts closes the session, too. */
export async function askReviewer(...asked: Parameters<typeof ask>): Promise<string> {
  try {
    // The await matters: without it a rejection would pass by the catch below.
    return await ask(...asked)
  } catch (error) {
    // Keeps a precise code such as 'no-answer'; anything else, like a session that can't be
    // created, becomes 'agent-failed'.
    if (error instanceof ReviewFailedError) throw error
    throw new ReviewFailedError('agent-failed', errorText(error))
  }
}

async function ask(
  host: Pick<SessionHost, 'createSession'>,
  options: ReviewerOptions,
  prompt: string,
  onStep: (step: Omit<ReviewStep, 'runId' | 'sessionId'>) => void,
): Promise<string> {
  const session = await host.createSession(options)
  // Nobody sees this session: what it asks is refused at once.
  session.setInteractionListener(async (request) => refuse(request))
  // Listens before the prompt is sent, so that no early event is missed.
  const answer = readAnswer(session, (event) => {
    const step = event.type === 'tool_use' && stepOf(event.data.toolName, event.data.input)
    if (step) onStep(step)
  })
  await session.send({ type: 'user', content: prompt }).catch((error) => {
    answer.catch(() => {}) // the same failure
    throw error
  })
  return answer
}

function readAnswer(session: LiveSession, onEvent: (event: SessionEvent) => void): Promise<string> {
  const texts = new LastText()
  return new Promise((resolve, reject) => {
    const stopWatching = session.onStatusChange((status) => {
      // A session that closes in the middle of a turn may send no terminal event; without this the
      // promise would stay open.
      if (status === 'closed' || status === 'error') end(() => reject(new ReviewFailedError('agent-failed')))
    })
    const stopListening = session.onEvent((event) => {
      // Background work must neither add to the answer nor end it.
      if (event.turnScope === 'background') return
      onEvent(event)
      texts.note(event)
      if (!isTerminalTurnEvent(event)) return
      end(() => {
        if (event.type === 'error') {
          return reject(new ReviewFailedError('agent-failed', (event.data as AgentErrorData).message))
        }
        // A cancelled turn fails even when it has said something, since that text may be half a
        // review.
        const isCancelled = event.type === 'done' && event.data.status === 'cancelled'
        if (isCancelled) return reject(new ReviewFailedError('agent-failed'))
        return texts.last ? resolve(texts.last) : reject(new ReviewFailedError('no-answer'))
      })
    })
    const end = (settle: () => void) => {
      // Stops both watchers before settling, so a close that follows the answer changes nothing.
      stopWatching()
      stopListening()
      settle()
    }
  })
}

/** The last text with words in it. Agents send a text in pieces, as it grows, or whole. */
class LastText {
  #open = ''
  #closed = ''

  get last(): string {
    // A blank open text falls back to the last one that had words.
    return this.#open.trim() || this.#closed
  }

  note(event: SessionEvent): void {
    if (event.type !== 'text') {
      // A tool use ends a text: 'Looking.', a tool, then 'Done.' gives 'Done.', not both joined.
      if (event.type === 'tool_use') this.#close()
      return
    }
    const { text, isFinal, isFullText } = event.data
    this.#open = isFinal || isFullText ? text : this.#open + text
    if (isFinal) this.#close()
  }

  #close(): void {
    this.#closed = this.#open.trim() || this.#closed
    this.#open = ''
  }
}

function refuse(request: InteractionRequest): InteractionDecision {
  if (request.kind === 'ask_user_question') return { kind: request.kind, answers: {}, dismissed: true }
  return { kind: request.kind, behavior: 'deny' }
}

function stepOf(
  toolName: string,
  input: Readonly<Record<string, unknown>>,
): Omit<ReviewStep, 'runId' | 'sessionId'> | null {
  const call = classifyToolDescriptor(toolName, input)
  if (call.kind === 'file' && call.action === 'read') return { kind: 'read', target: call.filePath }
  // Other tools give null and are not reported.
  return call.kind === 'search' ? { kind: 'search', target: call.pattern.slice(0, 200) } : null
}
