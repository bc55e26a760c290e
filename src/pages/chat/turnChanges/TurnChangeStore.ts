import type { TurnChangeSetSummary } from '@marnu/maker-shared/channels'
import type { SessionBridge } from '../../host'
import { Store } from '../../ui/Store'

/** The change sets of each turn, by the client id of the message that began it. */
export type ChangesByTurn = ReadonlyMap<string, readonly TurnChangeSetSummary[]>

type Bridge = Pick<SessionBridge, 'turnChanges'>

interface Deps {
  readonly bridgeOf: (sessionId: string) => Bridge
  readonly listenToSessions: (listen: (bridge: Bridge) => () => void) => void
  readonly onFailure: (failure: unknown) => void
}

/** What the turns of the open sessions have changed. */
export class TurnChangeStore extends Store<ChangesByTurn> {
  readonly #deps: Deps
  readonly #loaded = new Set<string>()

  constructor(deps: Deps) {
    super(new Map())
    this.#deps = deps
    deps.listenToSessions(({ turnChanges }) => turnChanges.onUpdated(({ summary }) => this.#put([summary])))
  }

  /** Reads what was stored before this page was there. Later changes come by themselves. */
  readonly load = async (sessionId: string): Promise<void> => {
    if (this.#loaded.has(sessionId)) return
    this.#loaded.add(sessionId)
    try {
      const before = this.#byId()
      const stored = await this.#deps.bridgeOf(sessionId).turnChanges.list(sessionId)
      // What came meanwhile is newer than the list.
      const now = this.#byId()
      this.#put(stored.filter(({ id }) => now.get(id) === before.get(id)))
    } catch (failure) {
      this.#loaded.delete(sessionId)
      this.#deps.onFailure(failure)
    }
  }

  #byId(): ReadonlyMap<string, TurnChangeSetSummary> {
    return new Map([...this.getSnapshot().values()].flat().map((summary) => [summary.id, summary]))
  }

  #put(changed: readonly TurnChangeSetSummary[]): void {
    if (changed.length === 0) return
    const next = new Map(this.getSnapshot())
    for (const summary of changed) {
      const others = next.get(summary.anchorClientId)?.filter(({ id }) => id !== summary.id) ?? []
      next.set(
        summary.anchorClientId,
        [...others, summary].sort((a, b) => a.createdAt - b.createdAt),
      )
    }
    this.replace(next)
  }
}
