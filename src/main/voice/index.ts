/*
 * Wires dictation together for the main process. Sound from a page's microphone enters through the
 * served handlers, passes the own-voice filter if there is one, and goes to a controller that
 * listens through the fallback provider; text, failures and tidied words travel back as news to
 * the same window. The map of runs is the shared state: a run enters it when it begins and leaves
 * it through a single function that also cleans up. A run whose page disappears is heard to its
 * end, and its words wait in memory. The same setup serves speaking into other programs, the
 * dictionary and recordings from linked phones.
 */
import { voiceInputChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf } from '@marnu/maker-shared/records'
import { ELSEWHERE_DRAFT } from '@marnu/maker-shared/voice/elsewhere'
import { type AudioTrace, VOICE_SAMPLE_RATE, type VoiceFailure } from '@marnu/maker-shared/voice/recognition'
import {
  type LeftWords,
  type SpokenPlace,
  type TidiedWords,
  type VoiceRunNews,
  withTidied,
} from '@marnu/maker-shared/voice/runs'
import type { VoiceService } from '@marnu/maker-shared/voice/services'
import type { Dictation } from '@marnu/maker-shared/voice/usage'
import type { AppWindow, ShellPower } from '../../shell/types'
import { requireObject, requireString } from '../foundation/arguments'
import type { Network } from '../foundation/network'
import { assertTrustedAppRendererEvent, type Caller, type Router, requireLinkedDevice } from '../foundation/router'
import { createStops } from '../foundation/stops'
import type { Logger } from '../foundation/types'
import type { RequestText } from '../providers'
import { type ChosenServiceOptions, createChosenService } from './chosenService'
import { VoiceInputController } from './controller'
import { createVoiceDictionary } from './dictionary'
import { createDictionaryExchange, type DictionaryTransport } from './dictionary/exchange'
import { createElsewhere, type ElsewhereOptions } from './elsewhere'
import { FallbackAsrProvider } from './fallbackProvider'
import { createRemoteTranscription, type TranscriptionOptions } from './fileTranscription'
import { createDictionaryLearning } from './learning'
import { MAX_CHUNK_BYTES } from './limits'
import { createRefinement } from './refinement'
import { readPlace } from './spokenPlace'
import type { FilteredSound, OwnVoice, ReadDraft, RecordingSurroundings } from './types'

export { delaySleep } from './delaySleep'
export { createOverlayPlace } from './elsewhere/savedPlace'
export type { ReadDraft } from './types'

export interface VoiceInputOptions extends ChosenServiceOptions {
  readonly router: Pick<Router, 'serve' | 'push' | 'pushTo'>
  readonly network: Pick<Network, 'connect' | 'fetch'>
  readonly recordings: TranscriptionOptions['recordings']
  readonly power: Pick<ShellPower, 'on'>
  /** Has the computer wait before it sleeps, until the answer is called. */
  readonly delaySleep: () => () => void
  /** Where the dictionary of the data owner lies. */
  readonly dictionaryFile: string
  /** The way to the other computers of the account, which share the dictionary. */
  readonly otherComputers?: DictionaryTransport | undefined
  /** What is done with the sound of other programs. */
  readonly surroundings?: RecordingSurroundings
  /** Has only the user's own voice count. */
  readonly ownVoice?: OwnVoice
  /** A recording is over. */
  readonly onRecorded?: (dictation: Dictation) => void
  /** Speaking into other programs. */
  readonly elsewhere: Omit<ElsewhereOptions, 'settings' | 'router' | 'composing' | 'log'>
  readonly log: Pick<Logger, 'info' | 'warn' | 'error'>
  /** The small models that tidy what was heard, and learn from what is corrected in it. */
  readonly requestText?: RequestText
  readonly readDraft?: ReadDraft
}

/** So long a page may take to close the microphone before the computer sleeps. */
const RELEASE_MS = 1_000

/**
 * What is known of one recording from its beginning until it is removed from the map. The optional
 * flags mark stages that can overlap: a run may be ending when its page goes, and the code that
 * waits in between looks at them again.
 */
interface Run {
  readonly controller: VoiceInputController
  readonly window: AppWindow
  draftId: string
  failure?: VoiceFailure
  /** Its page has gone: what comes now waits for another one. */
  isLeft?: boolean
  /** It has all that was said. */
  isWritten?: boolean
  tidied?: TidiedWords
  /** The last words are on their way. */
  isEnding?: boolean
  readonly unwatch: () => void
  /** The microphone is closed. */
  readonly allowSleep: () => void
  /**
   * Resolves to the function that brings the other sound back, so restoring waits until the muting
   * has been done.
   */
  surroundings?: Promise<() => Promise<void>>
  readonly filter: FilteredSound | undefined
  /** The first who has listened. */
  service?: VoiceService
  /**
   * Counts all sound that was accepted, including what the own-voice filter holds back later.
   */
  soundMs: number
  /** Says that the microphone has to be closed. */
  readonly release: () => void
  readonly released: Promise<void>
}

/** Speaking instead of typing: from the sound of a page's microphone to the words of its draft. */
export function createVoiceInput(options: VoiceInputOptions) {
  const { router, network, power, delaySleep, surroundings, ownVoice, onRecorded, log } = options
  const { voiceInput: channels } = voiceInputChannels
  const chosen = createChosenService(options)
  const stops = createStops(log)
  const dictionary = createVoiceDictionary({
    filePath: options.dictionaryFile,
    onChanged: () => router.push(channels.dictionary.onChanged, undefined),
  })
  const exchange =
    options.otherComputers &&
    createDictionaryExchange({
      ...{ store: dictionary.store, transport: options.otherComputers, log },
      isShared: () => options.settings.read().dictionarySyncEnabled,
    })
  if (exchange) stops.add(exchange.dispose)
  const { requestText, readDraft } = options
  // Without a way to ask small models this stays undefined, and so do refinement and learning;
  // dictation then works with the words as they were heard.
  const asking = requestText && { requestText, readDraft, dictionary, log, preferences: options.settings.read }
  const refinement = asking && createRefinement(asking)
  const ended = new AbortController()
  const learning = asking && createDictionaryLearning({ ...asking, signal: ended.signal })
  const transcribeRecording = createRemoteTranscription({
    ...{ fetch: network.fetch, recordings: options.recordings, log },
    transcriber: chosen.fileTranscriber,
  })
  const runs = new Map<string, Run>()
  // Kept in memory only, until a page takes them.
  const left: LeftWords[] = []
  /** When all is again as it was before the last recording. */
  let restored = Promise.resolve()

  // The window that is being dictated into right now. Runs for other programs, runs without a page
  // and runs that are ending don't count.
  const composing = () =>
    [...runs.values()].find(({ draftId, isLeft, isEnding }) => draftId !== ELSEWHERE_DRAFT && !isLeft && !isEnding)
      ?.window
  const elsewhere = createElsewhere({ ...options, ...options.elsewhere, composing })
  stops.add(elsewhere.dispose)

  const tell = ({ window }: Run, news: VoiceRunNews) => router.pushTo(window, channels.onNews, news)

  function begin(window: AppWindow, runId: string, draftId: string, place: SpokenPlace | undefined): void {
    // Only runs still in the map are compared. A second one under the same id would replace the
    // first, which could then no longer be ended.
    if (runs.has(runId)) throwIpcError('ALREADY_EXISTS', 'this run has begun already')
    const candidates = chosen.candidates()
    if (!candidates.length) {
      // No run is made here, so nothing has to be cleaned up and no dictation is reported; the
      // page learns of it by news alone.
      router.pushTo(window, channels.onNews, { kind: 'failed', runId, failure: { reason: 'noService' } })
      return
    }
    // What is said now belongs here alone.
    for (const other of runs.values()) {
      if (other.isEnding || other.isLeft) continue
      if (other.draftId === ELSEWHERE_DRAFT) elsewhere.letGo()
      // This only resolves the promise that the page awaits through untilRelease. The other run
      // stays in the map and still takes sound until its page stops it.
      other.release()
    }
    const controller = new VoiceInputController({
      runId,
      log,
      asr: new FallbackAsrProvider({
        ...{ candidates, network, log },
        // The callbacks here use a run that is declared further down. That works as long as they
        // are called after this function has gone through; the provider reports its first outcome
        // only after waiting for a candidate.
        onOutcome(service, failure) {
          if (!failure) run.service ??= service
          chosen.noteOutcome(service, failure)
        },
      }),
      refinement: refinement?.begin({
        // Read anew at every call, because the run may move to another draft while it goes on.
        draftId: () => run.draftId,
        place,
        onTidied(words) {
          run.tidied = words
          if (!run.isLeft) tell(run, { kind: 'tidied', runId, words })
        },
      }),
      callbacks: {
        onDraftChanged: (segment) => run.isLeft || tell(run, { kind: 'text', runId, segment }),
        onLineChanged: (isUp) => tell(run, { kind: 'line', runId, isUp }),
        onFull: () => tell(run, { kind: 'full', runId }),
        // The failure is noted before the run ends, so that the dictation is reported as failed.
        // If the page has gone, the run isn't ended here: the code that handles the leaving does
        // so and hands the failure on with the words.
        onError(failure) {
          run.failure = failure
          if (run.isLeft) return
          tell(run, { kind: 'failed', runId, failure })
          end(runId)
        },
      },
    })
    const watch = createStops(log)
    // A window that is ready again has another page.
    for (const event of ['closed', 'ready'] as const) watch.add(window.on(event, () => void leave(run)))
    // What passes the filter gets a new trace with zeros for its times and index; only its
    // duration is real, as it follows from the length.
    const filter = ownVoice?.open((sound) => controller.forwardAudio(sound, readTrace(undefined, sound)))
    let release = () => {}
    // A promise runs its executor at once, so the real function has replaced the empty one before
    // the run is built.
    const released = new Promise<void>((resolve) => {
      release = resolve
    })
    const run: Run = {
      ...{ release, released },
      ...{ controller, window, draftId, filter, unwatch: watch.dispose, allowSleep: delaySleep() },
      soundMs: 0,
    }
    // Who begins in another composer has stopped speaking in the first one.
    if (draftId !== ELSEWHERE_DRAFT) for (const other of runs.values()) other.release()
    runs.set(runId, run)
  }

  function end(runId: string): void {
    const run = runs.get(runId)
    if (!run) return
    // Taken out first, so that another call for the same id returns above. The clean-up and the
    // report of the dictation therefore happen once per run.
    runs.delete(runId)
    run.unwatch()
    noteClosed(run)
    run.filter?.dispose()
    const { failure, soundMs: durationMs } = run
    // A failure outweighs text: a run that broke off after ten words still counts as failed.
    const outcome = failure ? 'failed' : run.controller.text ? 'success' : 'no_speech'
    onRecorded?.({ provider: run.service ?? '', durationMs, outcome, at: Date.now() })
    run.controller.cancel()
  }

  /** Its page has all that was said, and gets it once more when it is tidied. */
  async function finish(run: Run): Promise<void> {
    const { controller } = run
    await controller.whenTidied()
    // The page may have gone during the wait. The words are then handed over by the code for
    // leaving, which also ends the run.
    if (run.isLeft) return
    if (controller.text) refinement?.remember(run.draftId, withTidied(controller.text, run.tidied))
    end(controller.id)
  }

  /** The microphone is closed, or its page has gone. */
  function noteClosed(run: Run): void {
    // This function runs several times for one run, for example on stop and again when it ends.
    // Allowing sleep and releasing must therefore bear being repeated, while the restoring is
    // taken out of the run so that it happens once.
    run.allowSleep()
    run.release()
    const { surroundings } = run
    run.surroundings = undefined
    // Chained to the earlier restoring, so whoever waits for this promise also waits for
    // recordings before this one.
    if (surroundings) restored = Promise.all([restored, surroundings.then((restore) => restore())]).then(() => {})
  }

  /** What was said is still heard to its end, and waits for a page that writes it down. */
  async function leave(run: Run): Promise<void> {
    if (run.isLeft) return
    run.isLeft = true
    noteClosed(run)
    const { controller, draftId } = run
    // The filter finishes before the controller stops, so that sound it passes on at the last
    // moment is still heard.
    await run.filter?.finish()
    await controller.stop()
    end(controller.id)
    if (draftId === ELSEWHERE_DRAFT) return elsewhere.keep(controller.text)
    const failure = run.failure && { failure: run.failure }
    const isWritten = run.isWritten && { isWritten: true as const }
    // The text is read after the run was ended, so cancelling a controller must leave its text in
    // place. The mark for written words tells the next page that the former one had already been
    // given everything.
    left.push({ runId: controller.id, draftId, text: controller.text, ...isWritten, ...failure })
    router.push(channels.onWordsLeft, undefined)
  }

  // A run is found only for the window that began it. Other callers and ended runs get undefined,
  // which the handlers treat as nothing to do, since a page can easily be late.
  const runOf = (caller: Caller, runId: unknown): Run | undefined => {
    const run = runs.get(requireString(runId, 'runId'))
    return caller.kind === 'window' && run?.window === caller.window ? run : undefined
  }

  const letGo = (reason: 'system_suspend' | 'screen_locked') => () => {
    elsewhere.letGo()
    router.push(channels.onPowerStateChange, { reason })
    for (const run of runs.values()) {
      // The page is asked first. A second later the run counts as closed whether it answered or
      // not, so a page that hangs can't hold up the sleep. The timer doesn't keep the process
      // alive.
      run.release()
      // Its page may be out of reach until the computer wakes up.
      setTimeout(() => noteClosed(run), RELEASE_MS).unref()
    }
  }
  stops.add(
    power.on('suspend', letGo('system_suspend')),
    power.on('lock-screen', letGo('screen_locked')),
    router.serve(voiceInputChannels, {
      voiceInput: {
        getSettings: chosen.settings,
        ...elsewhere.handlers,
        changePreferences(_caller, change) {
          // Read before the change, because only the step from off to on is announced to the other
          // computers. Saving again while sharing is on sends nothing.
          const wasShared = options.settings.read().dictionarySyncEnabled
          const settings = chosen.changePreferences(change)
          if (settings.dictionarySyncEnabled && !wasShared) {
            void exchange?.broadcastToAllPeers('sharing-begins', { requestReply: true })
          }
          elsewhere.refresh()
          return settings
        },
        chooseService(_caller, choice, replaced) {
          const settings = chosen.choose(choice, replaced)
          elsewhere.refresh()
          return settings
        },
        arrangeServices(_caller, order) {
          const settings = chosen.arrange(order)
          elsewhere.refresh()
          return settings
        },
        testConnection: (_caller, choice) => chosen.test(choice),
        dictionary: {
          ...dictionary.requests,
          async receiveState(caller, frame) {
            const { deviceId } = requireLinkedDevice(caller)
            await exchange?.handleIncomingDictionaryState(deviceId, frame)
          },
        },
        transcribeRecording(caller, recording) {
          requireLinkedDevice(caller)
          return transcribeRecording(recording)
        },
        start(caller, runId, draftId, place, claimId) {
          assertTrustedAppRendererEvent(caller)
          // A start without a claim comes from a page's own composer. A claim that isn't granted
          // answers false before any run is made.
          if (claimId !== undefined && !elsewhere.claim(caller.window, claimId)) return false
          begin(
            caller.window,
            requireString(runId, 'runId', { maxLength: 100 }),
            requireString(draftId, 'draftId', { maxLength: 200 }),
            readPlace(place),
          )
          return true
        },
        sendAudio(caller, runId, chunk, trace) {
          const run = runOf(caller, runId)
          // Pieces for an unknown run, and empty or oversized ones, are dropped without an error.
          if (!run || !(chunk instanceof Uint8Array) || !chunk.length || chunk.length > MAX_CHUNK_BYTES) return
          const read = readTrace(trace, chunk)
          run.soundMs += read.durationMs
          if (run.filter) run.filter.take(chunk)
          else run.controller.forwardAudio(chunk, read)
        },
        moveToDraft(caller, runId, draftId) {
          const run = runOf(caller, runId)
          if (run) run.draftId = requireString(draftId, 'draftId', { maxLength: 200 })
        },
        keepWords(caller, runId, words) {
          const { heard, text } = requireObject(words, 'words')
          const read = (value: unknown) => requireString(value, 'words', { allowEmpty: true })
          runOf(caller, runId)?.controller.keepWords({ heard: read(heard), text: read(text) })
        },
        getTidyingProblem: () => refinement?.problem() ?? null,
        untilRelease: async (caller, runId) => runOf(caller, runId)?.released,
        async muteOthers(caller, runId) {
          const run = runOf(caller, runId)
          if (!run || !surroundings || !options.settings.read().muteSystemAudio) return
          // A second call joins the muting already under way, so there is one restoring for it.
          run.surroundings ??= surroundings.begin()
          await run.surroundings
        },
        async microphoneClosed(caller, runId) {
          const run = runOf(caller, runId)
          if (run) noteClosed(run)
          // Awaited even if the run is unknown, and read after the closing above may have
          // prolonged it. The page gets its answer when the other sound is back.
          await restored
        },
        async stop(caller, runId) {
          const run = runOf(caller, runId)
          if (!run) return false
          noteClosed(run)
          // Set before the first wait, so that a run begun meanwhile doesn't ask this one to let
          // go, and its window no longer counts as composing.
          run.isEnding = true
          if (await run.filter?.finish()) tell(run, { kind: 'othersOnly', runId: run.controller.id })
          const isWhole = await run.controller.stop()
          run.isWritten = isWhole
          // Not awaited: the page gets its answer without waiting for the tidying. The run stays
          // in the map until then, so that whenTidied still finds it.
          if (!run.isLeft) void finish(run)
          return isWhole
        },
        async whenTidied(caller, runId) {
          await runOf(caller, runId)?.controller.whenTidied()
        },
        cancel(caller, runId) {
          const run = runOf(caller, runId)
          // A window that has loaded another page is still the same window. Without this check it
          // could throw away words that are being kept for a page.
          if (run && !run.isLeft) end(run.controller.id)
        },
        // Hands out the list and empties it in one step, so no two pages receive the same words.
        takeLeftWords: () => left.splice(0),
        learnFromCorrection: async (_caller, correction) => (await learning?.learn(correction)) ?? [],
      },
    }),
  )

  return {
    async dispose(): Promise<void> {
      ended.abort()
      stops.dispose()
      // Ending the runs may add to what has to be restored, so the wait for it comes last.
      for (const runId of [...runs.keys()]) end(runId)
      await restored
    },
  }
}

/** How long a piece lasts is told by its length. */
function readTrace(value: unknown, chunk: Uint8Array): AudioTrace {
  const trace = recordOf(value)
  // Whatever isn't a finite number, such as NaN or a string, becomes 0. The duration is never
  // taken from the page: two bytes make a sample, so at a rate of 16,000 a piece of 3,200 bytes
  // would last 100 ms.
  const number = (given: unknown) => (typeof given === 'number' && Number.isFinite(given) ? given : 0)
  return {
    capturedAt: number(trace.capturedAt),
    convertedAt: number(trace.convertedAt),
    chunkIndex: number(trace.chunkIndex),
    sampleRate: VOICE_SAMPLE_RATE,
    durationMs: (chunk.length * 1000) / (VOICE_SAMPLE_RATE * 2),
  }
}
