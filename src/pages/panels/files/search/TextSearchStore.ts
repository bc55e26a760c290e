/*
 * Runs one text search at a time over the bridge and publishes its progress as snapshots. A call
 * of search cancels the search before it, waits for a pause in the typing and then starts a new
 * one under a fresh id. Batches of matches arrive as events and are added to the state until an
 * event of another type ends the search. The id ties it together: an event with a different one is
 * ignored.
 */
import type { HostBridge, SearchEvent, SearchMatch, TextSearch } from '@marnu/maker-shared/channels'
import { Store } from '../../../ui/Store'

export type SearchChoices = Pick<TextSearch, 'matchCase' | 'wholeWord' | 'isRegex'>

export interface TextSearchState {
  readonly hasQuery: boolean
  readonly status: 'searching' | 'error' | 'truncated' | 'done'
  /** By file. */
  readonly matches: ReadonlyMap<string, readonly SearchMatch[]>
  /**
   * Counted batch by batch while the search runs, then replaced by the total of the last event.
   */
  readonly totalMatches: number
  readonly totalFiles: number
  readonly errorMessage: string | null
  readonly errorCode: string | null
}

type Bridge = Pick<HostBridge['fileBrowser'], 'search' | 'cancelSearch' | 'onSearchEvent'>

const nothing: TextSearchState = {
  hasQuery: false,
  status: 'done',
  matches: new Map(),
  totalMatches: 0,
  totalFiles: 0,
  errorMessage: null,
  errorCode: null,
}

/** Letters that follow each other this fast are one query. */
const PAUSE_MS = 200

/** The text search of this window. What is found for an older query is dropped. */
export class TextSearchStore extends Store<TextSearchState> {
  readonly #bridge: Bridge
  /**
   * Null while a search waits for its timer and after it has ended, so that no event is accepted
   * then.
   */
  #searchId: string | null = null
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(bridge: Bridge) {
    super(nothing)
    this.#bridge = bridge
    bridge.onSearchEvent(this.#onEvent)
  }

  readonly search = (workdir: string, query: string, choices: SearchChoices): void => {
    clearTimeout(this.#timer)
    if (this.#searchId) void this.#bridge.cancelSearch(this.#searchId).catch(() => {}) // it ends by itself
    // Clearing the id at once shuts out events that the cancelled search still sends.
    this.#searchId = null
    // The last results stay until there are others.
    this.replace(query ? { ...this.getSnapshot(), hasQuery: true, status: 'searching' } : nothing)
    if (!query) return
    this.#timer = setTimeout(() => this.#start(workdir, query, choices), PAUSE_MS)
  }

  #start(workdir: string, query: string, choices: SearchChoices) {
    const searchId = crypto.randomUUID()
    // Set before the call, because events are compared with it as soon as they come.
    this.#searchId = searchId
    // The old results have to go here, since the batches are added to whatever the state holds.
    this.replace({ ...nothing, hasQuery: true, status: 'searching' })
    // A rejected call takes the same way as an error event, so the failure of a search that was
    // replaced is dropped by its id.
    this.#bridge.search({ searchId, workdir, query, ...choices }).catch((failure: unknown) => {
      this.#onEvent({ searchId, type: 'error', message: failure instanceof Error ? failure.message : String(failure) })
    })
  }

  readonly #onEvent = (event: SearchEvent): void => {
    if (event.searchId !== this.#searchId) return
    const state = this.getSnapshot()
    if (event.type === 'matches') {
      const matches = new Map(state.matches)
      // A file can appear in several batches, so its new matches go behind those it has. The map
      // is a copy because earlier snapshots must not change.
      for (const match of event.matches) matches.set(match.relPath, [...(matches.get(match.relPath) ?? []), match])
      const totalMatches = state.totalMatches + event.matches.length
      this.replace({ ...state, matches, totalMatches, totalFiles: matches.size })
      return
    }
    // Whatever isn't a batch ends the search. After an error the matches found so far stay in the
    // state.
    this.#searchId = null
    if (event.type === 'error') {
      this.replace({ ...state, status: 'error', errorMessage: event.message, errorCode: event.code ?? null })
    } else {
      const { totalMatches, totalFiles } = event
      this.replace({ ...state, status: event.truncated ? 'truncated' : 'done', totalMatches, totalFiles })
    }
  }
}
