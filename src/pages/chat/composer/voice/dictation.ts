import { type SpokenSession, type TidiedWords, withTidied } from '@marnu/maker-shared/voice/runs'
import { EditorState, Selection } from '@tiptap/pm/state'
import { hostBridge } from '../../../host'
import { createPageLogger } from '../../../log'
import { composerDrafts, type SpokenWords } from '../../../stores/composerDrafts'
import { translate } from '../../../texts'
import { Store } from '../../../ui/Store'
import type { ComposerEditor } from '../editor/ComposerEditor'
import { fromStored, toStored } from '../editor/documentText'
import { describeVoiceFailure } from './describeVoiceFailure'
import { type Microphone, openMicrophone, prepareMicrophone } from './microphone'
import { spokenCorrections } from './spokenCorrections'
import { nothingHeard, settledWords, writeSpoken } from './spokenText'
import { stopRun, TIDYING_WAIT_MS, untilRelease, withSurroundings } from './surroundings'
import { followVoiceKeys } from './voiceKeys'

/** What a draft shows of the run that belongs to it. */
export interface Dictation {
  /** The microphone is open only while "listening" shows. While "tidying" does, all that was said stands there. */
  readonly phase: 'starting' | 'listening' | 'finishing' | 'tidying'
  /** The line is down: what is said waits. */
  readonly isWaiting: boolean
}

interface Run {
  readonly id: string
  draftId: string
  readonly microphone: Promise<Microphone | undefined>
  words: SpokenWords
  /** What stood there when the user has changed something in it. */
  kept?: TidiedWords
  /** What is to stand there, also while an input method has the text. */
  latest?: SpokenText
  /** An input method has it. */
  isHeldUp?: boolean
  /** Resolves when all that was said stands there; false when some of it is missing. */
  finished?: Promise<boolean>
  isFinished?: boolean
  /** Resolves when nothing changes it any more. */
  ended?: Promise<void>
}

interface SpokenText {
  readonly heard: string
  readonly tidied?: TidiedWords | undefined
  readonly isOver: boolean
}

/** The composer of a draft. */
interface Place {
  readonly editor: () => ComposerEditor | undefined
  /** Whose provider may read what is said there, as far as the host doesn't know it. */
  readonly session: () => SpokenSession | undefined
}

const log = createPageLogger('renderer/dictation')
const COMPOSING_MS = 100
const TIDYING_SHOWS_MS = 150

/** Who speaks, and into which drafts. A run goes on to its last word although its composer has gone. */
class DictationStore extends Store<ReadonlyMap<string, Dictation>> {
  readonly #runs = new Map<string, Run>()
  readonly #places = new Map<string, Place>()
  /** What runs of a former page have written into drafts in which somebody speaks again. */
  readonly #former = new Map<string, SpokenWords>()

  constructor() {
    super(new Map())
    const { voiceInput } = hostBridge
    voiceInput.onNews((news) => {
      const run = this.#runs.get(news.runId)
      if (!run) return
      const { draftId } = run
      if (news.kind === 'text') this.#write(run, { heard: news.segment.text })
      else if (news.kind === 'tidied') this.#write(run, { tidied: news.words })
      else if (news.kind === 'line') this.#show(draftId, { isWaiting: !news.isUp })
      else if (news.kind === 'failed') this.#fail(run, describeVoiceFailure(news.failure))
      else if (news.kind === 'othersOnly') this.#explain(draftId, translate('voice.othersOnly'))
      else {
        this.#explain(draftId, translate('voice.full'))
        void this.finish(draftId)
      }
    })
    // Who speaks while a session is made goes on in its composer.
    composerDrafts.onMoved((from, to) => {
      const shown = this.getSnapshot().get(from)
      spokenCorrections.move(from, to)
      for (const run of this.#runsOf(from)) {
        run.draftId = to
        voiceInput.moveToDraft(run.id, to)
        composerDrafts.setComposerDraft(to, { ...composerDrafts.get(to), spoken: run.words }, { silent: true })
      }
      if (!shown) return
      this.#forget(from)
      this.#show(to, shown)
    })
    voiceInput.onWordsLeft(() => void this.#takeLeftWords())
    void this.#takeLeftWords()
    voiceInput.onPowerStateChange(({ reason }) => {
      if (this.#runs.size) log.info('the microphone is let go', { reason })
      this.#finishAll()
    })
    followVoiceKeys({
      isSpeaking: () => [...this.#runs.values()].some(({ finished }) => !finished),
      begin: (claimId) => this.#startInFront(claimId),
      finish: () => this.#finishAll(),
    })
  }

  /** Of several composers it is the one in use, or else the latest. */
  #startInFront(claimId?: string): void {
    const all = [...this.#places].map(([draftId, place]) => ({ draftId, editor: place.editor() }))
    const { draftId, editor } = all.find((one) => one.editor?.hasFocus()) ?? all.at(-1) ?? {}
    if (draftId === undefined) return
    if (claimId !== undefined && this.#speakerOf(draftId)) hostBridge.voiceInput.shortcut.claim(claimId)
    else this.start(draftId, claimId)
    editor?.focus()
  }

  /** The composer of a draft is there until the answer is called. With it goes the microphone. */
  readonly attach = (draftId: string, place: Place): (() => void) => {
    this.#places.set(draftId, place)
    prepareMicrophone().catch((failure: unknown) => log.warn('the microphone is not prepared', failure))
    return () => {
      if (this.#places.get(draftId) === place) this.#places.delete(draftId)
      void this.finish(draftId)
    }
  }

  readonly start = (draftId: string, claimId?: string): void => {
    if (this.#speakerOf(draftId)) return
    const place = this.#places.get(draftId)
    const session = place?.session()
    this.#finishAll()
    spokenCorrections.learn(draftId, session)
    const id = crypto.randomUUID()
    const run: Run = { id, draftId, words: nothingHeard(id), microphone: this.#open(id) }
    this.#runs.set(id, run)
    const { problem: _, spoken, ...draft } = composerDrafts.get(draftId)
    if (spoken) this.#former.set(spoken.runId, spoken)
    composerDrafts.setComposerDraft(draftId, { ...draft, spoken: run.words })
    this.#show(draftId, { phase: 'starting', isWaiting: false })
    const around = place?.editor()?.surroundings ?? { before: '', after: '' }
    hostBridge.voiceInput.start(id, draftId, { ...around, session }, claimId).then(
      (hasBegun) => {
        // The small window has taken it, since this page was slow.
        if (!hasBegun) void this.#finish(run)
      },
      (failure: unknown) => {
        log.error('a dictation did not begin', failure)
        this.#fail(run, describeVoiceFailure({ reason: 'noService' }))
      },
    )
  }

  /** Lets the microphone go. Answers, once the last word stands there, whether none is missing; undefined if nobody spoke. */
  readonly finish = (draftId: string): Promise<boolean> | undefined => {
    const run = this.#speakerOf(draftId)
    return run && this.#finish(run)
  }

  /** For who sends the draft: the tidied text is worth a moment, and no more. False when words are missing. */
  readonly finishToSend = async (draftId: string): Promise<boolean> => {
    const session = this.#places.get(draftId)?.session()
    if ((await this.finish(draftId)) === false) return false
    const runs = this.#runsOf(draftId)
    if (runs.length) {
      const ended = Promise.all(runs.map((run) => run.ended))
      await Promise.race([ended, new Promise((resolve) => setTimeout(resolve, TIDYING_WAIT_MS))])
      for (const { id } of this.#runsOf(draftId)) void hostBridge.voiceInput.cancel(id)
      await ended
    }
    spokenCorrections.learn(draftId, session)
    return true
  }

  /** The last words are not worth the wait. */
  readonly giveUp = (draftId: string): void => {
    const run = this.#speakerOf(draftId)
    if (run) void hostBridge.voiceInput.cancel(run.id)
  }

  async #open(runId: string): Promise<Microphone | undefined> {
    try {
      const { microphoneDeviceId, playInteractionSound } = await hostBridge.voiceInput.getSettings()
      const microphone = await openMicrophone({
        deviceId: microphoneDeviceId,
        onChunk: ({ pcm16k, trace }) => {
          hostBridge.voiceInput.sendAudio(runId, pcm16k, trace)
          const run = trace.chunkIndex === 0 ? this.#runs.get(runId) : undefined
          if (run && !run.finished) this.#show(run.draftId, { phase: 'listening' })
        },
        onLost: () => {
          const run = this.#runs.get(runId)
          if (!run || run.finished) return
          this.#explain(run.draftId, translate('voice.microphoneLost'))
          void this.finish(run.draftId)
        },
      })
      void untilRelease(runId).then(() => {
        const run = this.#runs.get(runId)
        if (run) void this.finish(run.draftId)
      })
      return withSurroundings(microphone, runId, playInteractionSound)
    } catch (failure) {
      log.warn('the microphone did not open', failure)
      const run = this.#runs.get(runId)
      const isForbidden = (failure as Error).name === 'NotAllowedError'
      if (run) this.#fail(run, translate(isForbidden ? 'voice.microphoneForbidden' : 'voice.microphoneMissing'))
      return undefined
    }
  }

  #finish(run: Run): Promise<boolean> {
    run.finished ??= this.#stop(run)
    run.ended ??= run.finished.then((isWhole) => this.#end(run, isWhole))
    return run.finished
  }

  async #stop(run: Run): Promise<boolean> {
    this.#show(run.draftId, { phase: 'finishing' })
    await (await run.microphone)?.close()
    const isWhole = await stopRun(run.id)
    run.isFinished = true
    return isWhole
  }

  async #end(run: Run, isWhole: boolean): Promise<void> {
    if (isWhole) {
      // Who doesn't want it tidied has the answer before anybody could read the words.
      const showing = setTimeout(() => {
        if (!this.#speakerOf(run.draftId)) this.#show(run.draftId, { phase: 'tidying' })
      }, TIDYING_SHOWS_MS)
      await hostBridge.voiceInput
        .whenTidied(run.id)
        .catch((failure: unknown) => log.warn('a dictation stays as it was heard', failure))
      clearTimeout(showing)
    }
    await this.#close(run)
  }

  #fail(run: Run, problem: string): void {
    this.#explain(run.draftId, problem)
    void this.#finish(run)
  }

  async #close(run: Run): Promise<void> {
    // Nothing changes them any more, whatever became of the others.
    if (run.latest?.heard && !run.latest.isOver) this.#write(run, { isOver: true })
    while (run.isHeldUp) await new Promise((resolve) => setTimeout(resolve, COMPOSING_MS))
    this.#runs.delete(run.id)
    if (run.latest?.heard) spokenCorrections.note(run.draftId, run.latest.heard, run.words.heard)
    // Somebody may speak there again by now.
    if (this.#runsOf(run.draftId).length) return
    const { spoken: _, ...draft } = composerDrafts.get(run.draftId)
    composerDrafts.setComposerDraft(run.draftId, draft, { silent: true })
    this.#forget(run.draftId)
  }

  #forget(draftId: string): void {
    const next = new Map(this.getSnapshot())
    next.delete(draftId)
    this.replace(next)
  }

  #write(run: Run, change: Partial<SpokenText>): void {
    const latest = { heard: '', isOver: false, ...run.latest, ...change }
    run.latest = latest
    const editor = this.#places.get(run.draftId)?.editor()
    run.isHeldUp = false
    if (!editor) {
      const doc = fromStored(composerDrafts.get(run.draftId).text)
      let state = EditorState.create({ doc, selection: Selection.atEnd(doc) })
      this.#speak(run, latest, (_, write) => {
        state = state.apply(write(state))
        return true
      })
      composerDrafts.updateDraftText(run.draftId, toStored(state.doc))
    } else if (!this.#speak(run, latest, editor.speak)) {
      run.isHeldUp = true
      setTimeout(() => run.latest === latest && this.#write(run, {}), COMPOSING_MS)
      return
    }
    const speaker = this.#speakerOf(run.draftId)
    if (speaker && speaker !== run) return
    const draft = composerDrafts.get(run.draftId)
    composerDrafts.setComposerDraft(run.draftId, { ...draft, spoken: run.words }, { silent: editor !== undefined })
  }

  /** At the end, whoever undoes the tidied text has what was heard. */
  #speak(run: Run, { heard, tidied, isOver }: SpokenText, speak: ComposerEditor['speak']): boolean {
    let isTidied = false
    const write = (state: EditorState, text: string, isLast: boolean) => {
      const { tr, words } = writeSpoken(state, run.words, text, isLast)
      run.words = { ...run.words, ...words }
      return tr
    }
    const isWritten = speak(run.id, (state) => {
      const settled = settledWords(state, run.words)
      this.#keep(run, settled)
      if (tidied && withTidied(heard, tidied).startsWith(settled)) run.words = { ...run.words, tidied }
      const text = withTidied(heard, run.words.tidied)
      const plain = withTidied(heard, run.kept)
      isTidied = isOver && plain !== text && plain.startsWith(settled)
      return write(state, isTidied ? plain : text, isOver && !isTidied)
    })
    if (!isWritten || !isTidied) return isWritten
    return speak(`${run.id} tidied`, (state) => write(state, withTidied(heard, run.words.tidied), true))
  }

  /** What the user has changed is tidied no more, nor is what stands before it. */
  #keep(run: Run, settled: string): void {
    if (settled.length <= (run.kept?.text.length ?? 0)) return
    const { heard = '', text = '' } = run.words.tidied ?? {}
    const isWithin = settled.length <= text.length
    run.kept = isWithin ? { heard, text } : { heard: heard + settled.slice(text.length), text: settled }
    hostBridge.voiceInput.keepWords(run.id, { heard: run.kept.heard.trimEnd(), text: run.kept.text.trimEnd() })
  }

  /** What was said in a page that has gone belongs into its draft all the same. */
  async #takeLeftWords(): Promise<void> {
    const left = await hostBridge.voiceInput.takeLeftWords().catch((failure: unknown) => {
      log.warn('what was said in a former page is not known', failure)
      return []
    })
    for (const { runId, draftId, text, isWritten, failure } of left) {
      const { spoken } = composerDrafts.get(draftId)
      const known = this.#former.get(runId) ?? (spoken?.runId === runId ? spoken : undefined)
      // It can be sent by now.
      if (isWritten && !known) continue
      const words = known ?? nothingHeard(runId)
      const run: Run = { id: runId, draftId, words, microphone: Promise.resolve(undefined) }
      this.#runs.set(runId, run)
      if (text) this.#write(run, { heard: text, isOver: true })
      await this.#close(run)
      if (failure) this.#explain(draftId, describeVoiceFailure(failure))
    }
  }

  #finishAll(): void {
    for (const run of this.#runs.values()) void this.#finish(run)
  }

  #runsOf(draftId: string): readonly Run[] {
    return [...this.#runs.values()].filter((run) => run.draftId === draftId)
  }

  /** Whose last word is still to come. What is only tidied keeps nobody from speaking on. */
  #speakerOf(draftId: string): Run | undefined {
    return this.#runsOf(draftId).find((run) => !run.isFinished)
  }

  #explain(draftId: string, problem: string): void {
    composerDrafts.setComposerDraft(draftId, { ...composerDrafts.get(draftId), problem })
  }

  #show(draftId: string, change: Partial<Dictation>): void {
    const shown = this.getSnapshot().get(draftId) ?? { phase: 'starting', isWaiting: false }
    this.replace(new Map(this.getSnapshot()).set(draftId, { ...shown, ...change }))
  }
}

export const dictation = new DictationStore()
