/*
 * Holds what an agent asks until there is a decision, and hands the asker a promise for it. A
 * request is stored first where it has a row of its own, then becomes an entry, and is then pushed
 * to its owner and told to the listeners. Answers, withdrawals, timeouts and the end of a session
 * meet in one step that removes the entry, stores the outcome and resolves the promise; windows
 * and listeners hear of it after that. The set of entries is the shared state: once an entry has
 * left it, a later answer finds nothing to settle.
 */
import type { Speaker } from '@marnu/maker-shared/authority'
import { type PendingInteraction, sessionChannels } from '@marnu/maker-shared/channels'
import { type InteractionDecision, type InteractionRequest, isForDesk } from '@marnu/maker-shared/interactions'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { createId } from '@paralleldrive/cuid2'
import type { Unsubscribe } from '../../../shell/types'
import { Listeners } from '../../foundation/listeners'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { PERMISSION_INTERACTION_TIMEOUT_MS } from '../limits'
import type { TurnPersister } from '../persister/turnPersister'
import type { AskedQuestion, SettledQuestion } from '../types'
import { decisionWithoutAnswer, parseDecision, storedDecision } from './decisions'

interface Entry extends PendingInteraction {
  readonly sessionId: string
  /**
   * Kept from the time of asking, so the decision is stored and pushed for the same owner, however
   * late it comes.
   */
  readonly owner: OwnerWork
  readonly resolve: (decision: InteractionDecision) => void
  /**
   * Set for permissions alone; clearing an undefined timer does nothing.
   */
  timeoutId?: NodeJS.Timeout
}

/** Everything that running turns have asked and nobody has answered yet. It outlives windows, not the turn. */
export class OpenRequests {
  readonly #persister: TurnPersister
  readonly #beforePush: (sessionId: string) => void
  /** In the order in which they were asked. */
  readonly #entries = new Set<Entry>()
  readonly #askedListeners: Listeners<[AskedQuestion]>
  readonly #settledListeners: Listeners<[SettledQuestion]>

  /** `beforePush` lets the windows know first what the turn said before it asked. */
  constructor(persister: TurnPersister, beforePush: (sessionId: string) => void, logger: Logger) {
    this.#persister = persister
    this.#beforePush = beforePush
    this.#askedListeners = new Listeners('question', logger)
    this.#settledListeners = new Listeners('settled question', logger)
  }

  /**
   * The row is stored before the entry exists, so the entry and the push both carry its id. The
   * promise's executor runs at once: when this returns, the request can already be found and
   * answered.
   */
  ask(sessionId: string, owner: OwnerWork, request: InteractionRequest): Promise<InteractionDecision> {
    const persistId = this.#storeRequest(sessionId, owner, request)
    if (request.kind === 'permission') {
      // Without a tool use id the request id stands in. #storeDecision falls back the same way, so
      // both notes name the same call.
      this.#persister.transcriptOf(sessionId, owner).noteAskedPermission(request.toolUseId ?? request.requestId)
    }
    return new Promise((resolve) => {
      const entry: Entry = { sessionId, owner, request, resolve, ...(persistId && { persistId }) }
      this.#entries.add(entry)
      // Questions, plans and the other kinds get no timer and stay open until they are answered,
      // dismissed or cleaned up.
      if (request.kind === 'permission') {
        entry.timeoutId = setTimeout(() => this.#dismiss(entry, 'timeout'), PERMISSION_INTERACTION_TIMEOUT_MS)
      }
      this.#beforePush(sessionId)
      const pushed = { sessionId, request, ...(persistId && { persistId }) }
      owner.push(sessionChannels.maker.onInteractionRequest, pushed)
      this.#askedListeners.call({ sessionId, request })
    })
  }

  onAsked(listener: (asked: AskedQuestion) => void): Unsubscribe {
    return this.#askedListeners.add(listener)
  }

  onSettled(listener: (settled: SettledQuestion) => void): Unsubscribe {
    return this.#settledListeners.add(listener)
  }

  /**
   * Somebody's answer. Only the user can allow something, and not where others could press the button; "device" is the user
   * at another computer of his. Whom the relay calls the user allows no more than `mayAllow` says.
   */
  resolve(
    speaker: Speaker | 'device',
    sessionId: string,
    requestId: string,
    answer: unknown,
    mayAllow: (request: InteractionRequest) => boolean = () => false,
  ): void {
    const entry = this.#find(sessionId, requestId)
    if (!entry) throwIpcError('NOT_FOUND', 'this request is no longer open')
    // A malformed answer throws here, before anything is settled, so the request stays open for
    // another try.
    const decision = parseDecision(entry.request, answer)
    const isHeardFromAfar =
      speaker === 'device' || speaker === 'chat' || (speaker === 'relay' && mayAllow(entry.request))
    // The speaker matters only for "allow". With the default `mayAllow`, a relay that allows gets
    // PERMISSION_DENIED and the entry stays open, while its "deny" goes through. Answers to
    // questions have no behavior and pass as well.
    const isHeard = speaker === 'user' || (isHeardFromAfar && !isForDesk(entry.request))
    if (!isHeard && 'behavior' in decision && decision.behavior === 'allow') {
      throwIpcError('PERMISSION_DENIED', 'only the user can allow this')
    }
    this.#settle(entry, decision)
    // The windows that did not answer close it, too.
    this.#tellSettled(entry, 'answered', decision)
  }

  list(sessionId: string): readonly PendingInteraction[] {
    return this.#of(sessionId).map(({ request, persistId }) => ({ request, ...(persistId && { persistId }) }))
  }

  /** The agent, or its session, has withdrawn the request. */
  dismiss(sessionId: string, requestId: string, reason: string, resolvedAs: 'allow' | 'deny' = 'deny'): void {
    // An unknown or already settled id is ignored, whereas `resolve` throws for it.
    const entry = this.#find(sessionId, requestId)
    if (entry) this.#dismiss(entry, reason, resolvedAs)
  }

  /** The session stops or ends: nobody waits for these answers any more. */
  cleanupForSession(sessionId: string, reason: 'session_aborted' | 'session_closed'): void {
    // This has to run before the persister forgets the session, since each dismissal still writes
    // its outcome there.
    for (const entry of this.#of(sessionId)) this.#dismiss(entry, reason)
  }

  /**
   * Stops the timers and drops the entries without storing or telling a decision; the promises
   * from `ask` are not resolved here.
   */
  dispose(): void {
    for (const entry of this.#entries) clearTimeout(entry.timeoutId)
    this.#entries.clear()
  }

  /**
   * A new array in the order of asking, so callers can settle entries while they walk through it.
   */
  #of(sessionId: string): Entry[] {
    return [...this.#entries].filter((entry) => entry.sessionId === sessionId)
  }

  #find(sessionId: string, requestId: string): Entry | undefined {
    return this.#of(sessionId).find(({ request }) => request.requestId === requestId)
  }

  /**
   * `resolvedAs` is a wish, not the outcome: a folder trust dismissed with "allow" still becomes a
   * "deny", and a question gets empty answers.
   */
  #dismiss(entry: Entry, reason: string, resolvedAs: 'allow' | 'deny' = 'deny'): void {
    const decision = decisionWithoutAnswer(entry.request, reason, resolvedAs)
    this.#settle(entry, decision, reason)
    this.#tellSettled(entry, reason, decision)
  }

  /**
   * Removal comes first, so nothing can settle the entry twice. The promise is resolved last: the
   * decision is handed to the persister, and plan mode left, before the agent goes on.
   */
  #settle(entry: Entry, decision: InteractionDecision, dismissedBy?: string): void {
    this.#entries.delete(entry)
    clearTimeout(entry.timeoutId)
    this.#storeDecision(entry, decision, dismissedBy)
    // The agent goes on to carry the plan out.
    const isPlanApproved = decision.kind === 'plan_review' && decision.behavior === 'allow'
    if (isPlanApproved) this.#persister.leavePlanMode(entry.sessionId, entry.owner)
    entry.resolve(decision)
  }

  #tellSettled({ sessionId, owner, request }: Entry, reason: string, decision: InteractionDecision): void {
    // A question's decision has no behavior, so the reason decides: "answered" is told as "allow",
    // "session_closed" as "deny".
    const resolvedAs = 'behavior' in decision ? decision.behavior : reason === 'answered' ? 'allow' : 'deny'
    const { requestId } = request
    owner.push(sessionChannels.maker.onInteractionDismissed, { sessionId, requestId, reason, resolvedAs })
    this.#settledListeners.call({ sessionId, request, decision, reason })
  }

  /** Questions and plans are messages of their own; all else belongs to the call that it is for. */
  #storeRequest(sessionId: string, owner: OwnerWork, request: InteractionRequest): string | undefined {
    if (request.kind !== 'plan_review' && request.kind !== 'ask_user_question') return undefined
    // A plan without text gets no row and no id, so #storeDecision later has nothing to update.
    if (request.kind === 'plan_review' && !request.plan) return undefined
    const { requestId } = request
    const content =
      request.kind === 'plan_review'
        ? { requestId, plan: request.plan, planFilePath: request.planFilePath, status: 'pending', feedback: null }
        : { requestId, questions: request.questions, status: 'pending', answers: null }
    const clientId = createId()
    this.#persister
      .transcriptOf(sessionId, owner)
      .persistInteraction(clientId, roleOf(request), JSON.stringify(content))
    return clientId
  }

  #storeDecision(entry: Entry, decision: InteractionDecision, dismissedBy: string | undefined): void {
    const { sessionId, owner, request, persistId } = entry
    if (request.kind === 'permission' && decision.kind === 'permission') {
      const { toolUseId = request.requestId, toolName, input } = request
      const transcript = this.#persister.transcriptOf(sessionId, owner)
      // Noted for both outcomes, ahead of the early return for "allow".
      transcript.notePermission(toolUseId, decision.behavior === 'allow')
      // What was allowed shows in what the tool did.
      if (decision.behavior === 'allow') return
      // The refused tool may have no row yet, and the patch below needs one to go into.
      transcript.ensureToolRow(toolUseId, toolName, input)
      const reason = dismissedBy ?? decision.reason
      // A timeout gives { behavior: 'deny', reason: 'timeout' }; a user's "deny" without a reason
      // leaves the field out.
      const permissionDecision = { behavior: decision.behavior, ...(reason && { reason }) }
      this.#persister.patchToolMeta(sessionId, toolUseId, { permissionDecision })
    } else if (persistId) {
      // Secret answers are masked in this change only; the promise still gets them as typed.
      const change = storedDecision(request, decision)
      // Merged over the stored content, so an approved plan keeps its text and request id while
      // status goes from "pending" to "approved".
      this.#persister.updateContent(sessionId, persistId, roleOf(request), (content) =>
        JSON.stringify({ ...parseJsonRecord(content), ...change }),
      )
    }
  }
}

/**
 * Storing and updating a row both take the role from here, so they agree. Only plans and questions
 * get this far.
 */
function roleOf({ kind }: InteractionRequest): 'plan_review' | 'ask_user' {
  return kind === 'plan_review' ? 'plan_review' : 'ask_user'
}
