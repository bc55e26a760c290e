import { type GhostCard, ghostCardId } from '@marnu/maker-shared/ghosts/cards'
import { bridgeOf, isOffered, listenToSessions } from '../host'
import { createPageLogger } from '../log'
import { Store } from '../ui/Store'
import { untilAtRest } from './sessions/untilAtRest'

/** The cards of plug-ins, by their ids. Those of a session are asked for once. */
class GhostCardStore extends Store<ReadonlyMap<string, GhostCard>> {
  readonly #loaded = new Set<string>()
  #rest: Promise<void> | undefined

  constructor() {
    super(new Map())
    // Lives as long as the page.
    listenToSessions(({ ghostCards }) =>
      ghostCards.onChanged((card) => this.replace(new Map(this.getSnapshot()).set(card.id, card))),
    )
  }

  readonly load = async (sessionId: string): Promise<void> => {
    if (this.#loaded.has(sessionId) || !isOffered(sessionId, (bridge) => bridge.ghostCards.list)) return
    this.#loaded.add(sessionId)
    // The host loads plug-ins to answer. The first view comes before that.
    this.#rest ??= untilAtRest()
    await this.#rest
    try {
      const cards = await bridgeOf(sessionId).ghostCards.list(sessionId)
      // What was told meanwhile is newer.
      if (cards.length) this.replace(new Map([...cards.map((card) => [card.id, card] as const), ...this.getSnapshot()]))
    } catch (failure) {
      this.#loaded.delete(sessionId)
      createPageLogger('renderer/plug-ins').warn('the cards of a session could not be read:', failure)
    }
  }
}

export const ghostCards = new GhostCardStore()

/** Those at these places of a session, in their order. */
export function cardsAt(
  cards: ReadonlyMap<string, GhostCard>,
  sessionId: string,
  placeIds: readonly (string | undefined)[],
): readonly GhostCard[] {
  if (!cards.size) return []
  return [...new Set(placeIds)].flatMap((id) => (id && cards.get(ghostCardId(sessionId, id))) || [])
}
