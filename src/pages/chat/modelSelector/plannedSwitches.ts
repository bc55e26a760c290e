/*
 * Keeps for each session the agent switch that the host has planned, and lets views read and
 * change it. A view's hook calls need, which starts listening to the host once and fetches the
 * present intent; plan writes the wish first and then the host's answer. Fetched, pushed and
 * planned intents all pass through #set, so the one that arrives last stands.
 */
import type { AgentSwitchIntent } from '@marnu/maker-shared/channels'
import { useAskingAgain } from '../../common/computers'
import { bridgeOf, listenToSessions } from '../../host'
import { createPageLogger } from '../../log'
import { Store } from '../../ui/Store'
import { useStore } from '../../ui/useStore'

type Planned = Readonly<Record<string, AgentSwitchIntent | undefined>>

const log = createPageLogger('renderer/agent-switch')

/** Which sessions go on with another agent at their next message. */
class PlannedSwitchStore extends Store<Planned> {
  /**
   * Sessions whose fetch is under way or done; a failed one is taken out, so that a later need
   * asks again.
   */
  readonly #asked = new Set<string>()
  #isFollowing = false

  constructor() {
    super({})
  }

  /** Asks once for a session that a view shows; from then on the host tells of every change. */
  readonly need = (sessionId: string): void => {
    if (!this.#isFollowing) {
      listenToSessions(({ maker }) => maker.agentSwitch.onChanged(({ sessionId: id, intent }) => this.#set(id, intent)))
    }
    this.#isFollowing = true
    if (this.#asked.has(sessionId)) return
    this.#asked.add(sessionId)
    bridgeOf(sessionId)
      .maker.agentSwitch.get(sessionId)
      .then(
        (intent) => this.#set(sessionId, intent),
        (failure: unknown) => {
          this.#asked.delete(sessionId)
          log.warn('the planned agent of a session is not known', failure)
        },
      )
  }

  /** Shown at once; taken back when the host refuses. */
  readonly plan = async (sessionId: string, intent: AgentSwitchIntent | null): Promise<void> => {
    const before = this.getSnapshot()[sessionId] ?? null
    this.#set(sessionId, intent)
    try {
      // What the host returns replaces the wish, even where the two differ.
      this.#set(sessionId, await bridgeOf(sessionId).maker.agentSwitch.plan(sessionId, intent))
    } catch (failure) {
      this.#set(sessionId, before)
      throw failure
    }
  }

  #set(sessionId: string, intent: AgentSwitchIntent | null): void {
    // A null intent drops the key: with a and b planned, setting a to null leaves b alone, and
    // readers of a get undefined.
    const { [sessionId]: _, ...others } = this.getSnapshot()
    this.replace(intent ? { ...others, [sessionId]: intent } : others)
  }
}

export const plannedSwitches = new PlannedSwitchStore()

export function usePlannedSwitch(sessionId: string): AgentSwitchIntent | undefined {
  useAskingAgain(sessionId, plannedSwitches.need)
  return useStore(plannedSwitches, (planned) => planned[sessionId])
}
