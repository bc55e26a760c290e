/*
 * Keeps one chosen agent for each session in memory and serves the reading and making of that
 * choice through the router. A choice comes in as untyped data, is parsed, checked against the
 * session's stored route and the host's available agents, and then waits in the map until it is
 * settled, replaced or withdrawn. Whoever carries it out reads it from here and settles it
 * afterwards. Each change is pushed to the owner on the same channel that carries failures.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { type AgentSwitchChange, type AgentSwitchIntent, agentSwitchChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Unsubscribe } from '../../../shell/types'
import { requireBoolean, requireEnum, requireObject, requireString } from '../../foundation/arguments'
import type { OwnerWork } from '../../foundation/ownerWork'
import { readRoute } from './switchRoute'
import type { AgentSwitchOptions } from './types'

const { agentSwitch } = agentSwitchChannels.maker

/** Which agent takes each session over with its next message, for as long as the app runs. */
export class PlannedSwitches {
  readonly #options: Pick<AgentSwitchOptions, 'captureOwner' | 'host' | 'coordinator'>
  readonly #intents = new Map<string, AgentSwitchIntent>()
  readonly #stopServing: Unsubscribe

  constructor(options: Pick<AgentSwitchOptions, 'captureOwner' | 'host' | 'coordinator' | 'router'>) {
    this.#options = options
    const { get, plan } = agentSwitch
    this.#stopServing = options.router.serve(
      { get, plan },
      {
        get: (_, id) => this.get(requireString(id, 'sessionId')) ?? null,
        plan: (_, id, value) => this.plan(requireString(id, 'sessionId'), value === null ? null : parseIntent(value)),
      },
    )
  }

  get(sessionId: string): AgentSwitchIntent | undefined {
    return this.#intents.get(sessionId)
  }

  /** It has happened, or will not. A newer choice stays. */
  settle(owner: OwnerWork, sessionId: string, intent: AgentSwitchIntent): void {
    // Compared as an object, not by its fields: parsing makes a new object for each request, so a
    // choice made again during a switch survives even when its values are equal.
    if (this.#intents.get(sessionId) !== intent) return
    this.#intents.delete(sessionId)
    owner.push(agentSwitch.onChanged, { sessionId, intent: null })
  }

  tellFailure(owner: OwnerWork, sessionId: string, failure: AgentSwitchChange['failure'] & {}): void {
    // The choice that stands is sent along, so the news of a failure does not wipe out one made
    // since.
    owner.push(agentSwitch.onChanged, { sessionId, intent: this.get(sessionId) ?? null, failure })
  }

  async plan(sessionId: string, intent: AgentSwitchIntent | null): Promise<AgentSwitchIntent | null> {
    const { captureOwner, host, coordinator } = this.#options
    const owner = captureOwner()
    const session = (await readRoute(owner, sessionId)) ?? throwIpcError('NOT_FOUND', 'Session 不存在')
    // Both refusals apply to a real choice. Null passes them, so a plan can be withdrawn even when
    // its agent has become unavailable.
    if (intent && session.isElsewhere) {
      throwIpcError('UNSUPPORTED_CAPABILITY', 'the agent of this session works on another computer')
    }
    if (intent && !host.listAvailableAgents().includes(intent.targetAgentKind)) {
      throwIpcError('UNSUPPORTED_CAPABILITY', `the agent "${intent.targetAgentKind}" is not available`)
    }
    // Choosing the agent that already runs the session withdraws the plan: with codex on the route
    // and codex chosen, this is null and the entry goes, together with the model and effort that
    // came with it.
    const next = intent?.targetAgentKind === session.route.agentKind ? null : intent
    if (next) this.#intents.set(sessionId, next)
    else this.#intents.delete(sessionId)
    if (next) coordinator.noteModelChosen(sessionId)
    owner.push(agentSwitch.onChanged, { sessionId, intent: next })
    return next
  }

  dispose(): void {
    this.#stopServing()
    this.#intents.clear()
  }
}

function parseIntent(value: unknown): AgentSwitchIntent {
  const { targetAgentKind, model, providerId, effort, fastMode } = requireObject(value, 'intent')
  // Missing, null and empty all become null, so later code has one form of "not chosen" to check.
  const textOrNull = (field: unknown, name: string) =>
    field === null || field === undefined || field === '' ? null : requireString(field, name, { maxLength: 512 })
  return {
    targetAgentKind: requireEnum(targetAgentKind, AGENT_KINDS, 'targetAgentKind'),
    model: requireString(model, 'model', { maxLength: 512 }),
    providerId: textOrNull(providerId, 'providerId'),
    effort: textOrNull(effort, 'effort'),
    fastMode: fastMode !== undefined && requireBoolean(fastMode, 'fastMode'),
  }
}
