/*
 * Holds the dictionary's state in a settings file, together with the node id and clock that stamp
 * its changes. Local edits come in through `mutate`, which hands state and clock to a mutation and
 * stores what it returns; states of other computers come in through `mergeRemoteDictionaryState`,
 * which checks them before it merges. Both read the file anew, drop old tombstones and end in
 * `write`, which reports the change. Only a local edit calls `onLocalChange`, so a merge does not
 * start a broadcast by itself.
 */
import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { createHook } from '@marnu/maker-shared/hook'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf } from '@marnu/maker-shared/records'
import type { VoiceInputDictionaryEntry } from '@marnu/maker-shared/voice/dictionary/entries'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import { advanceHlc, type HlcClock, hlcWallMs, isNodeId } from './hybridClock'
import { MAX_CLOCK_LEAD_MS, MAX_STATE_FRAME_BYTES, TOMBSTONE_TTL_MS } from './limits'
import { materializeDictionary } from './materialize'
import { findMaxHlc, mergeDictionaryStates } from './mergeStates'
import { type DictionarySyncState, EMPTY_SYNC_STATE, VOICE_DICTIONARY_SYNC_VERSION } from './syncState'
import type { DictionaryMutation } from './termChanges'
import { gcTombstones } from './tombstones'
import { adoptDictionaryMaps, isValidSyncState, salvageSyncState } from './validState'

/**
 * Counts the layout of the file around the state. The state has a version of its own, and either
 * one being higher makes the file incompatible.
 */
const STORED_SYNC_DATA_VERSION = 1

interface DictionarySyncStoredData {
  readonly version: number
  /** Empty until the first change. */
  readonly nodeId: string
  readonly clock: Omit<HlcClock, 'nodeId'>
  readonly state: DictionarySyncState
  /** A newer version of the app has written it. */
  readonly incompatible: boolean
}

const DEFAULTS: DictionarySyncStoredData = {
  version: STORED_SYNC_DATA_VERSION,
  nodeId: '',
  clock: { wallMs: 0, counter: 0 },
  state: EMPTY_SYNC_STATE,
  incompatible: false,
}

export interface DictionaryStoreOptions {
  readonly filePath: string
  /** The list is another one now. */
  readonly onChanged: () => void
  readonly now?: () => number
}

export type DictionaryStore = ReturnType<typeof createDictionaryStore>

/** Keeps the dictionary of one data owner, and merges it with those of the owner's other computers. */
export function createDictionaryStore({ filePath, onChanged, now = Date.now }: DictionaryStoreOptions) {
  const log = createLogger('voice-input')
  // `normalize` uses `whole`, which is declared further down, so it must not run before this
  // function has got there.
  const file = createOverrideSettingsFile<DictionarySyncStoredData>({
    ...{ filePath: () => filePath, log, defaults: DEFAULTS, normalize: (value) => normalizeStoredData(value, whole) },
    ...{ label: 'voice dictionary', logLoadedValue: false, logReadErrorDetails: false },
  })
  const onLocalChange = createHook<() => void>(() => {})
  /** Those that were looked at before, and need no second look. */
  const whole = new WeakSet<object>([EMPTY_SYNC_STATE])
  // The list is built once for each state object and found again by identity. Callers share the
  // array, so they have to copy it before they sort or change it.
  let shown: { readonly of: DictionarySyncState; readonly entries: readonly VoiceInputDictionaryEntry[] } | undefined

  function read(): DictionarySyncStoredData {
    file.invalidateIfChanged()
    return file.read()
  }

  function write(state: DictionarySyncState, { nodeId, wallMs, counter }: HlcClock): void {
    // Comes before the write, so that this very object, when it reaches `normalizeStoredData`, is
    // kept as it is and not salvaged.
    whole.add(state)
    try {
      file.writePatch({ nodeId, clock: { wallMs, counter }, state })
    } catch (error) {
      log.warn('voice dictionary write failed', { error: errorText(error) })
      // Goes on to the caller, so that a failed write reaches neither `onChanged` nor
      // `onLocalChange`.
      throw error
    }
    onChanged()
  }

  // A new node id lasts only if the change is written. A mutation that changes nothing leaves the
  // file without one, and the next call draws another.
  const clockOf = ({ nodeId, clock }: DictionarySyncStoredData): HlcClock => ({
    nodeId: nodeId || randomUUID(),
    ...clock,
  })

  return {
    /** Supplied by whoever tells the owner's other computers. */
    onLocalChange,
    isIncompatible: () => read().incompatible,
    getState: () => read().state,
    entries(): readonly VoiceInputDictionaryEntry[] {
      const { state } = read()
      if (shown?.of !== state) shown = { of: state, entries: materializeDictionary(state) }
      return shown.entries
    },
    /** Answers whether anything has changed. What fails has changed nothing. */
    mutate(mutation: DictionaryMutation): boolean {
      const stored = read()
      // A write would replace the newer state with the part of it that was understood here.
      if (stored.incompatible) {
        throwIpcError(
          'PRECONDITION_FAILED',
          'dictionary sync state was written by a newer client; upgrade to edit the dictionary',
        )
      }
      const { state, clock, changed } = mutation(stored.state, clockOf(stored))
      if (!changed) return false
      write(gcTombstones(state, { nowMs: now(), ttlMs: TOMBSTONE_TTL_MS }), clock)
      onLocalChange.call()
      return true
    },
    /** Takes over what another computer knows; false when there was nothing new. Fails for what is no such state. */
    mergeRemoteDictionaryState(value: unknown): boolean {
      const stored = read()
      // The size comes first, so that nothing huge is walked through by the checks and the merge.
      if (!fitsFrame(value)) throw new Error('it is too large')
      if (stored.incompatible || !isValidSyncState(value)) throw new Error('it is no state that can be merged')
      const remote = adoptDictionaryMaps(value)
      const latest = findMaxHlc(remote)
      // Merging moves our clock up to the latest stamp, so one from the far future would push all
      // our later stamps there too.
      if (latest && hlcWallMs(latest) > now() + MAX_CLOCK_LEAD_MS) throw new Error('it comes from a time far ahead')
      const merged = gcTombstones(mergeDictionaryStates(stored.state, remote), {
        nowMs: now(),
        ttlMs: TOMBSTONE_TTL_MS,
      })
      // Compares contents, since a merge makes new objects even when it brings nothing. The false
      // is what lets an exchange end.
      if (isDeepStrictEqual(merged, stored.state)) return false
      // Two states that fit alone can be too large together, such as 2 MB each with different
      // words. Nothing is written then.
      if (!fitsFrame(merged)) throw new Error('both are too much for one')
      // The clock moves past what was seen, so that the next local change is stamped later than
      // all that was merged.
      write(merged, advanceHlc(clockOf(stored), latest))
      return true
    },
  }
}

/**
 * Measures bytes, not characters: 'Å' counts as two.
 */
const fitsFrame = (state: unknown) => Buffer.byteLength(JSON.stringify(state)) <= MAX_STATE_FRAME_BYTES

function normalizeStoredData(value: unknown, whole: WeakSet<object>): DictionarySyncStoredData {
  const { version, nodeId, clock, state } = recordOf(value)
  const [time, given] = [recordOf(clock), recordOf(state)]
  const isNewer = (found: unknown, known: number) => typeof found === 'number' && found > known
  // Anything but a safe integer becomes 0, and so does a negative number: 1.5 and -3 both give 0.
  const count = (found: unknown) => (Number.isSafeInteger(found) ? Math.max(0, found as number) : 0)
  const kept = whole.has(given) ? (given as unknown as DictionarySyncState) : salvageSyncState(given)
  const stored = { nodeId: isNodeId(nodeId) ? nodeId : '', wallMs: count(time.wallMs), counter: count(time.counter) }
  // Ahead of all that is kept, even where the clock was lost.
  const { wallMs, counter } = advanceHlc(stored, findMaxHlc(kept))
  // The version is the one known here, whatever was found; that the file was newer is told by
  // `incompatible` alone.
  return {
    version: STORED_SYNC_DATA_VERSION,
    nodeId: stored.nodeId,
    clock: { wallMs, counter },
    state: kept,
    incompatible: isNewer(version, STORED_SYNC_DATA_VERSION) || isNewer(given.version, VOICE_DICTIONARY_SYNC_VERSION),
  }
}
