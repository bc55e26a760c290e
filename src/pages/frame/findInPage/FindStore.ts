import type { FoundMessage, HostBridge } from '@marnu/maker-shared/channels'
import { LatestQuestion } from '../../stores/LatestQuestion'
import { addressOf } from '../../stores/sessions/subagents'
import { Store } from '../../ui/Store'

/** One place of the text: the so manieth within its message. */
export interface FoundPlace {
  readonly clientId: string
  readonly place: number
}

export interface FindState {
  /** The conversation that is looked through; null while nobody looks for anything. */
  readonly recordId: string | null
  /** What the places are for; empty before the first answer. */
  readonly query: string
  readonly places: readonly FoundPlace[]
  /** The one that the reader is at. */
  readonly index: number
  readonly failure?: unknown
}

type Find = HostBridge['localDb']['conversations']['find']

const closed: FindState = { recordId: null, query: '', places: [], index: -1 }

/** Looks through one conversation at a time, also through what the page has not loaded. */
export class FindStore extends Store<FindState> {
  readonly #question: LatestQuestion<{ readonly recordId: string; readonly query: string }>
  readonly #messagesInSight: () => ReadonlySet<string>
  /** What the reader saw before they typed: more letters lead on from there, and not from where fewer have led. */
  #start: ReadonlySet<string> = new Set()

  constructor(find: Find, messagesInSight: () => ReadonlySet<string>) {
    super(closed)
    this.#messagesInSight = messagesInSight
    this.#question = new LatestQuestion(async ({ recordId, query }) => {
      const { sessionId, parentToolUseId } = addressOf(recordId)
      const answer = await find(sessionId, { query, ...(parentToolUseId && { parentToolUseId }) }).then(
        (messages) => ({ messages, failure: undefined }),
        (failure: unknown) => ({ messages: [], failure }),
      )
      if (this.getSnapshot().recordId === recordId && this.#question.latest) {
        this.#show(query, answer.messages, answer.failure)
      }
    })
  }

  readonly open = (recordId: string): void => {
    if (this.getSnapshot().recordId === recordId) return
    this.#start = this.#messagesInSight()
    this.replace({ ...closed, recordId })
  }

  readonly close = (): void => {
    void this.#question.put(null)
    this.replace(closed)
  }

  /** Resolves once the places are those of what was typed last. */
  readonly search = (query: string): Promise<void> => {
    const { recordId } = this.getSnapshot()
    if (recordId === null) return Promise.resolve()
    if (!query.trim()) this.replace({ ...closed, recordId })
    const { latest } = this.#question
    const isSame = latest?.query === query && latest.recordId === recordId
    return this.#question.put(isSame ? latest : query.trim() ? { recordId, query } : null)
  }

  /** The conversation has gone on: its reader stays at the same place. */
  readonly refresh = (): void => {
    const { latest } = this.#question
    if (latest) void this.#question.put({ ...latest })
  }

  /** To the next place, or the one before; from the last to the first. */
  readonly step = (by: 1 | -1): void => {
    const state = this.getSnapshot()
    const { length } = state.places
    const index = (state.index + by + length) % length
    const place = state.places[index]
    if (!place) return
    this.#start = new Set([place.clientId])
    this.replace({ ...state, index })
  }

  #show(query: string, messages: readonly FoundMessage[], failure: unknown): void {
    const before = this.getSnapshot()
    const places = messages.flatMap(({ clientId, count }) =>
      Array.from({ length: count }, (_, place) => ({ clientId, place })),
    )
    const present = before.query === query ? before.places[before.index] : undefined
    const same = places.findIndex((one) => one.clientId === present?.clientId && one.place === present.place)
    const inSight = places.findIndex(({ clientId }) => this.#start.has(clientId))
    const index = [same, inSight].find((found) => found >= 0) ?? places.length - 1
    this.replace({ recordId: before.recordId, query, places, index, ...(failure !== undefined && { failure }) })
  }
}
