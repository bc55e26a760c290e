/*
 * Carries out a planned switch just before an input goes to its agent, and follows it until the
 * new agent has answered. A switch closes the running session, draws a line with the account of
 * what was said, writes the new route and remembers the old one. The first answer makes the switch
 * final; a failure to take the input either starts a new conversation with the same agent or gives
 * the session back. Turns, accounts and repairs of one session pass through one queue, so a turn
 * does not overtake a repair that was queued earlier.
 */
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { fitsWindow } from '@marnu/maker-shared/contextUse'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { createId } from '@paralleldrive/cuid2'
import { isAnswer } from '../../engine'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { ContextRollover } from '../contextRollover'
import { storeMessage } from '../persister/storeMessage'
import { askToEndBackgroundWork } from './backgroundWork'
import { type AgentSwitchBoundary, formatAgentSwitchBoundary } from './boundary'
import { Handoffs, isOpen } from './handoffs'
import { AGENT_NAMES } from './knownAgentNames'
import { fitPermissionMode } from './permissionMode'
import type { PlannedSwitches } from './plannedSwitches'
import { readRoute, type SessionRoute, writeRoute } from './switchRoute'
import { findLatestAccount, findOwnConversation, findSwitchTime, removeLine } from './switchRows'
import type { AgentSwitchOptions } from './types'

/** A switch whose new agent has not answered yet. */
interface FreshSwitch {
  /**
   * Kept from the time of the switch, so that taking it back writes to the same owner's data.
   */
  readonly owner: OwnerWork
  readonly before: SessionRoute
  readonly after: SessionRoute
  /**
   * Null when no line was drawn, and then there is none to remove.
   */
  readonly boundaryClientId: string | null
}

/** These pass by themselves, or the user wanted them: they say nothing about the new agent. */
const NO_FAULT_OF_THE_AGENT = ['cancelled', 'SESSION_RUNNING', 'CREDENTIAL_SWITCH_BUSY', 'WORKDIR_MISSING']

/** Carries planned switches out, and takes one back whose agent does not start. */
export class SwitchRun {
  readonly #options: AgentSwitchOptions
  readonly #planned: PlannedSwitches
  readonly #handoffs: Handoffs
  readonly #rollover: ContextRollover
  readonly #logger: Logger
  readonly #fresh = new Map<string, FreshSwitch>()
  readonly #inOrder = createKeyedQueue()

  constructor(options: AgentSwitchOptions, planned: PlannedSwitches, logger: Logger) {
    this.#options = options
    this.#planned = planned
    this.#handoffs = new Handoffs(options)
    this.#rollover = new ContextRollover(options, this.#handoffs)
    this.#logger = logger
  }

  beforeTurn(sessionId: string, input: QueuedAgentInput): Promise<void> {
    // A switch that is being taken back comes first.
    return this.#inOrder(sessionId, async () => {
      const owner = this.#options.captureOwner()
      // Without a plan the turn belongs to the rollover; a turn with a plan does not ask it.
      if (!this.#planned.get(sessionId)) return this.#rollover.beforeTurn(owner, sessionId, input)
      const { clientId } = input
      if (await this.#mayEndWork(owner, sessionId, clientId)) await this.#switch(owner, sessionId, clientId)
    })
  }

  tellBeforeInput(sessionId: string): Promise<string | null> {
    const owner = this.#options.captureOwner()
    return this.#inOrder(sessionId, () => this.#handoffs.tell(owner, sessionId))
  }

  noteEvent(sessionId: string, event: SessionEvent): void {
    const { captureOwner } = this.#options
    // The agent has lost its record, so the account just sent was too short. It is dropped at
    // once, or the next answer would mark it as heard, and the row is rewritten to tell everything
    // with a later input.
    if (event.type === 'error' && event.data.reason === 'conversation_restarted') {
      const owner = captureOwner()
      this.#handoffs.takeTold(sessionId)
      this.#inBackground(sessionId, () => this.#handoffs.tellAll(owner, sessionId))
    } else if (isAnswer(event)) {
      // From the first answer on, a failed input no longer gives the session back.
      this.#fresh.delete(sessionId)
      // Taken out at once, so that further answers to the same input find nothing to record.
      const answered = this.#handoffs.takeTold(sessionId)
      const owner = answered && captureOwner()
      if (owner) this.#inBackground(sessionId, () => this.#handoffs.noteAnswered(owner, sessionId, answered))
    }
  }

  noteUndispatched(sessionId: string, reason: string): void {
    const fresh = this.#fresh.get(sessionId)
    // The fresh switch stays on record here, so a later failure that does count can still undo it.
    if (!fresh || NO_FAULT_OF_THE_AGENT.includes(reason)) return
    const { owner, boundaryClientId, after } = fresh
    this.#fresh.delete(sessionId)
    // An earlier conversation that can't be opened gets one more chance as a new one. The id is
    // cleared in the record, so a second REHYDRATE_FAILED fails this check and gives the session
    // back.
    if (reason === 'REHYDRATE_FAILED' && boundaryClientId && after.sdkSessionId) {
      this.#fresh.set(sessionId, { ...fresh, after: { ...after, sdkSessionId: null } })
      this.#inBackground(sessionId, () => this.#handoffs.beginAnew(owner, sessionId))
    } else this.#inBackground(sessionId, () => this.#giveBack(sessionId, fresh))
  }

  /**
   * Nobody waits for this work, so a failure ends in the log instead of an unhandled rejection.
   */
  #inBackground(sessionId: string, work: () => Promise<void>): void {
    this.#inOrder(sessionId, work).catch((error) => {
      this.#logger.warn('a switch of the agent was not recorded', { sessionId, error })
    })
  }

  /** False when the user wants the earlier agent to go on, or has stopped the input. */
  async #mayEndWork(owner: OwnerWork, sessionId: string, inputClientId: string): Promise<boolean> {
    const live = await this.#options.host.findUsableSession(sessionId)
    // Thrown before anything is closed or settled: the plan stays for a later try.
    if (live?.isTurnRunning()) {
      throw Object.assign(new Error('The agent has begun to work again.'), { code: 'SESSION_RUNNING' })
    }
    // Read after the wait, since the user may have withdrawn the choice meanwhile. True is right
    // even then, because the switch looks once more and does nothing without a plan.
    const intent = this.#planned.get(sessionId)
    if (!intent || !live?.hasBackgroundTask()) return true
    const { text } = this.#options
    const names = { from: AGENT_NAMES[live.agentKind], to: AGENT_NAMES[intent.targetAgentKind] }
    const answer = await askToEndBackgroundWork(this.#options, {
      sessionId,
      inputClientId,
      question: text('composer.agentSwitch.backgroundWork', names),
      end: text('composer.agentSwitch.endWork', names),
      keep: text('composer.agentSwitch.keepWork', names),
    })
    // Just this answer drops the plan. Any other that is not "end" leaves it waiting for the next
    // input.
    if (answer === 'keep') this.#planned.settle(owner, sessionId, intent)
    return answer === 'end'
  }

  async #switch(owner: OwnerWork, sessionId: string, inputClientId: string): Promise<void> {
    const { host, contextWindowOf } = this.#options
    // The question about background work can stay open for long, so the choice is read anew.
    const intent = this.#planned.get(sessionId)
    if (!intent) return
    const to = intent.targetAgentKind
    // Its last words belong to the row before another agent's do.
    await host.closeSession(sessionId)
    // Has to follow the close: this is the route that a failed switch restores, and it should hold
    // what the earlier agent's session wrote last.
    const before = (await readRoute(owner, sessionId))?.route
    if (!before) return
    const { model, providerId, effort, fastMode } = intent
    // Zero stands for a window that is not known.
    const contextWindow = contextWindowOf(to, model, providerId) ?? 0
    const left = await findOwnConversation(owner, sessionId, to)
    // An own conversation too large for the chosen model's window is not resumed; the agent then
    // begins a new one and is told everything.
    const own = left && fitsWindow(left.contextTokens, contextWindow) ? left : null
    const after: SessionRoute = {
      agentKind: to,
      model,
      providerId,
      effort,
      fastMode,
      permissionMode: fitPermissionMode(before.permissionMode, host.getCapabilities(to)),
      sdkSessionId: own?.sdkSessionId ?? null,
      contextTokens: own?.contextTokens ?? 0,
      contextWindow,
    }
    // The line comes before the route. If the app ends between the two, the route still names the
    // earlier agent, and the account is not told because its receiver does not match.
    const boundaryClientId = await this.#drawLine(owner, sessionId, { before, after, inputClientId, own })
    try {
      await writeRoute(owner, sessionId, after)
    } catch (error) {
      // The plan is not settled yet at this point, so after a failed write the next input tries
      // the switch again.
      if (boundaryClientId) await removeLine(owner, sessionId, boundaryClientId)
      throw error
    }
    this.#rollover.noteWindow(sessionId, contextWindow)
    // Replaces an unanswered earlier switch: after one from A to B and then one from B to C, a
    // failure leads back to B.
    this.#fresh.set(sessionId, { owner, before, after, boundaryClientId })
    this.#planned.settle(owner, sessionId, intent)
    this.#logger.info('another agent goes on with the session', { sessionId, from: before.agentKind, to })
  }

  /** Null when nothing was said yet: then there is nothing to hand over, and no line to draw. */
  async #drawLine(
    owner: OwnerWork,
    sessionId: string,
    change: {
      readonly before: SessionRoute
      readonly after: SessionRoute
      readonly inputClientId: string
      readonly own: { readonly leftAt: number } | null
    },
  ): Promise<string | null> {
    const { before, after, inputClientId, own } = change
    const createdAt = await findSwitchTime(owner, sessionId, inputClientId)
    // An agent that left at 100 hears what came after 100 up to the line. Without an own
    // conversation the start is -1, which takes in everything since the last clearing.
    const handoff = await this.#handoffs.write(owner, sessionId, {
      from: before.agentKind,
      to: after.agentKind,
      contextWindow: after.contextWindow,
      after: own?.leftAt ?? -1,
      until: createdAt,
    })
    // A resumed conversation gets its line even when nothing was missed, because the line records
    // which conversation was to be resumed and so lets its loss be noticed.
    if (!handoff && !own) return null
    // Must be read before the new line is stored, which would otherwise be the latest itself.
    const latest = await findLatestAccount(owner, sessionId)
    // Who was never told what came before has no conversation worth going on with.
    const isInformed = !latest || !isOpen(latest) || latest.account.handoff === null
    const boundary: AgentSwitchBoundary = {
      fromAgentKind: before.agentKind,
      toAgentKind: after.agentKind,
      fromModel: before.model,
      toModel: after.model,
      fromProviderId: before.providerId,
      toProviderId: after.providerId,
      fromSdkSessionId: isInformed ? before.sdkSessionId : null,
      fromContextTokens: before.contextTokens,
      resumedSdkSessionId: after.sdkSessionId,
      handoff,
      consumed: false,
    }
    const clientId = createId()
    const content = formatAgentSwitchBoundary(boundary)
    await storeMessage(owner, { sessionId, clientId, role: 'agent_switch', content, createdAt })
    return clientId
  }

  /**
   * Closes the new agent's session first, then restores the whole earlier route, its conversation
   * id included, so the earlier agent goes on where it was. The line goes after that, and the user
   * hears of the failure once both are done. The plan was settled by the switch and does not come
   * back.
   */
  async #giveBack(sessionId: string, { owner, before, after, boundaryClientId }: FreshSwitch): Promise<void> {
    await this.#options.host.closeSession(sessionId)
    await writeRoute(owner, sessionId, before)
    if (boundaryClientId) await removeLine(owner, sessionId, boundaryClientId)
    this.#planned.tellFailure(owner, sessionId, { agentKind: after.agentKind, staysWith: before.agentKind })
  }
}
