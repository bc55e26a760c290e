/*
 * Decides before each turn whether the session's model has a smaller context window than the one
 * last noted for it, and starts the conversation anew when its tokens no longer fit. beforeTurn
 * compares the windows and ends the live process; #rebuild then writes the handoff, stores a
 * marker and drops the old SDK session. The noted windows live in memory alone, so a session that
 * nobody has noted since the app started has a current window of zero and is left as it is.
 */
import { randomUUID } from 'node:crypto'
import { toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { sessionChannels } from '@marnu/maker-shared/channels'
import { assessModelSwitchContext } from '@marnu/maker-shared/contextUse'
import { createId } from '@paralleldrive/cuid2'
import type { OwnerWork } from '../../foundation/ownerWork'
import { BoundedMap } from '../persister/boundedMap'
import { storeMessage } from '../persister/storeMessage'
import type { Handoffs } from './handoffs'
import { KNOWN_MODELS, MODEL_WINDOW_SWITCH_FORCE_REBUILD_PCT } from './limits'
import { readRoute, type SessionRoute } from './route'
import { findSwitchTime } from './switchRows'
import type { AgentSwitchOptions } from './types'

/** A window of zero is one that nobody knows. */
export function shouldRebuildForModelWindowSwitch(change: {
  readonly currentContextWindow: number
  readonly targetContextWindow: number
  readonly contextTokens: number
}): boolean {
  const { currentContextWindow, targetContextWindow, contextTokens } = change
  // Zero on either side ends here: an unknown target fails the first half, and an unknown current
  // window can't be larger than the target. From 200000 to 100000 the tokens are weighed; from
  // 100000 to 200000, or from 0 to 100000, the answer is false at once.
  if (!(targetContextWindow > 0 && targetContextWindow < currentContextWindow)) return false
  return !fitsWindow(contextTokens, targetContextWindow)
}

/**
 * The rebuild limit goes in as the auto-compact threshold, so the level is judged against it. Any
 * level other than the two named below counts as fitting.
 */
export function fitsWindow(contextTokens: number, targetContextWindow: number): boolean {
  const autoCompactThresholdPct = MODEL_WINDOW_SWITCH_FORCE_REBUILD_PCT
  const { level } = assessModelSwitchContext({ contextTokens, targetContextWindow, autoCompactThresholdPct })
  return level !== 'danger' && level !== 'overflow'
}

/**
 * A model with a smaller context can't read a conversation that has outgrown it, not even to summarize it. Its agent begins
 * a new one there and is told what came before.
 */
export class WindowRebuild {
  readonly #options: Pick<AgentSwitchOptions, 'host' | 'contextWindowOf'>
  readonly #handoffs: Handoffs
  /** The context of the model on which each session ran last. */
  readonly #windows = new BoundedMap<number>(KNOWN_MODELS)

  constructor(options: Pick<AgentSwitchOptions, 'host' | 'contextWindowOf'>, handoffs: Handoffs) {
    this.#options = options
    this.#handoffs = handoffs
  }

  /** Another agent has the session, in a conversation that fits its model. */
  noteWindow(sessionId: string, contextWindow: number): void {
    this.#windows.set(sessionId, contextWindow)
  }

  async beforeTurn(owner: OwnerWork, sessionId: string, inputClientId: string): Promise<void> {
    const { host, contextWindowOf } = this.#options
    const session = await readRoute(owner, sessionId)
    if (!session || session.isElsewhere) return
    const { agentKind, model, providerId, contextTokens } = session.route
    const currentContextWindow = this.#windows.get(sessionId) ?? 0
    const targetContextWindow = contextWindowOf(agentKind, model, providerId) ?? 0
    // Has to come after the old window was read above, or both values would be equal and no change
    // would ever be seen.
    this.noteWindow(sessionId, targetContextWindow)
    if (!shouldRebuildForModelWindowSwitch({ currentContextWindow, targetContextWindow, contextTokens })) return
    const live = await host.findUsableSession(sessionId)
    // That is worth more than the room; the agent tries to make some by itself.
    if (live?.isTurnRunning() || live?.hasBackgroundTask()) return
    await host.closeSession(sessionId)
    // Read again because the session can change while it closes: the SDK session id found now is
    // the one that the transaction gets as expected.
    const route = (await readRoute(owner, sessionId))?.route
    if (route) await this.#rebuild(owner, sessionId, { route, contextWindow: targetContextWindow, inputClientId })
  }

  async #rebuild(
    owner: OwnerWork,
    sessionId: string,
    change: { readonly route: SessionRoute; readonly contextWindow: number; readonly inputClientId: string },
  ): Promise<void> {
    const { route, contextWindow, inputClientId } = change
    const { agentKind, model, providerId, sdkSessionId: expectedSdkSessionId } = route
    const createdAt = await findSwitchTime(owner, sessionId, inputClientId)
    // The agent stays the same and only its conversation is new, so both kinds are equal. The
    // stretch ends at the time that the marker gets too.
    const stretch = { from: agentKind, to: agentKind, contextWindow, after: -1, until: createdAt }
    const handoff = await this.#handoffs.write(owner, sessionId, stretch)
    // Goes into the transaction as expectedClearedAt, beside the expected SDK session id: the
    // state from which this rebuild was prepared.
    const cleared = await owner.db.queryOne<{ at: number | null }>(
      'SELECT cleared_at AS at FROM sessions WHERE id = ?',
      [sessionId],
    )
    const marker = {
      reason: 'model-window-switch',
      sourceAgentKind: toStoredAgentKind(agentKind),
      sourceModel: model,
      sourceProviderId: providerId,
      handoff,
    }
    await owner.db.tx('context.rebuild', {
      sessionId,
      markerId: randomUUID(),
      markerClientId: createId(),
      markerContent: JSON.stringify(marker),
      markerCreatedAt: createdAt,
      updatedAt: Date.now(),
      expectedClearedAt: cleared?.at ?? null,
      replacementRoute: { expectedSdkSessionId },
    })
    // Comes after the transaction, so a failed one throws first and nobody is told of a change
    // that wasn't stored.
    owner.push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch: { sdkSessionId: null } })
    const content = JSON.stringify({ trigger: 'model-window-switch' })
    // Shares its time with the marker but has a client id of its own.
    await storeMessage(owner, { sessionId, clientId: createId(), role: 'compact_boundary', content, createdAt })
  }
}
