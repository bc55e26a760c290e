import type { VoiceFailure } from '@marnu/maker-shared/voice/recognition'
import { EditorState, Selection } from '@tiptap/pm/state'
import { hostBridge } from '../../../host'
import { createPageLogger } from '../../../log'
import { composerDrafts, type SpokenWords } from '../../../stores/composerDrafts'
import { translate } from '../../../texts'
import { Store } from '../../../ui/Store'
import type { ComposerEditor } from '../editor/ComposerEditor'
import { fromStored, toStored } from '../editor/documentText'
import { type Microphone, openMicrophone, prepareMicrophone } from './microphone'
import { nothingHeard, writeSpoken } from './spokenText'

/** What a draft shows of the run that belongs to it. */
export interface Dictation {
  /** The microphone is open only while "listening" shows. */
  readonly phase: 'starting' | 'listening' | 'finishing'
  /** The line is down: what is said waits. */
  readonly isWaiting: boolean
}

interface Run {
  readonly id: string
  draftId: string
  readonly microphone: Promise<Microphone | undefined>
  words: SpokenWords
  /** What is to stand there, also while an input method has the text. */
  latest?: { readonly text: string; readonly isOver: boolean }
  /** An input method has it. */
  isHeldUp?: boolean
  ended?: Promise<boolean>
}

type FindEditor = () => ComposerEditor | undefined

const log = createPageLogger('renderer/dictation')
const COMPOSING_MS = 100

/** Who speaks, and into which drafts. A run goes on to its last word although its composer has gone. */
class DictationStore extends Store<ReadonlyMap<string, Dictation>> {
  readonly #runs = new Map<string, Run>()
  readonly #editors = new Map<string, FindEditor>()
  /** What runs of a former page have written into drafts in which somebody speaks again. */
  readonly #former = new Map<string, SpokenWords>()

  constructor() {
    super(new Map())
    const { voiceInput } = hostBridge
    voiceInput.onNews((news) => {
      const run = this.#runs.get(news.runId)
      if (!run) return
      const { draftId } = run
      if (news.kind === 'text') {
        this.#write(run, { text: news.segment.text, isOver: news.segment.status === 'submitted' })
      } else if (news.kind === 'line') this.#show(draftId, { isWaiting: !news.isUp })
      else if (news.kind === 'failed') this.#fail(run, describeVoiceFailure(news.failure))
      else {
        this.#explain(draftId, translate('voice.full'))
        void this.finish(draftId)
      }
    })
    // Who speaks while a session is made goes on in its composer.
    composerDrafts.onMoved((from, to) => {
      const run = this.#runOf(from)
      const shown = this.getSnapshot().get(from)
      if (!run || !shown) return
      run.draftId = to
      voiceInput.moveToDraft(run.id, to)
      composerDrafts.setComposerDraft(to, { ...composerDrafts.get(to), spoken: run.words }, { silent: true })
      this.#forget(from)
      this.#show(to, shown)
    })
    voiceInput.onWordsLeft(() => void this.#takeLeftWords())
    void this.#takeLeftWords()
    voiceInput.onPowerStateChange(({ reason }) => {
      if (this.#runs.size) log.info('the microphone is let go', { reason })
      this.#finishAll()
    })
  }

  /** The composer of a draft is there until the answer is called. With it goes the microphone. */
  readonly attach = (draftId: string, editor: FindEditor): (() => void) => {
    this.#editors.set(draftId, editor)
    prepareMicrophone().catch((failure: unknown) => log.warn('the microphone is not prepared', failure))
    return () => {
      if (this.#editors.get(draftId) === editor) this.#editors.delete(draftId)
      void this.finish(draftId)
    }
  }

  readonly start = (draftId: string): void => {
    if (this.#runOf(draftId)) return
    this.#finishAll()
    const id = crypto.randomUUID()
    const run: Run = { id, draftId, words: nothingHeard(id), microphone: this.#open(id) }
    this.#runs.set(id, run)
    const { problem: _, spoken, ...draft } = composerDrafts.get(draftId)
    if (spoken) this.#former.set(spoken.runId, spoken)
    composerDrafts.setComposerDraft(draftId, { ...draft, spoken: run.words })
    this.#show(draftId, { phase: 'starting', isWaiting: false })
    hostBridge.voiceInput.start(id, draftId).catch((failure: unknown) => {
      log.error('a dictation did not begin', failure)
      this.#fail(run, describeVoiceFailure({ reason: 'noService' }))
    })
  }

  /** Lets the microphone go. Answers, once the last word stands there, whether none is missing; undefined if nobody spoke. */
  readonly finish = (draftId: string): Promise<boolean> | undefined => {
    const run = this.#runOf(draftId)
    if (!run) return undefined
    run.ended ??= this.#end(run)
    return run.ended
  }

  /** The last words are not worth the wait. */
  readonly giveUp = (draftId: string): void => {
    const run = this.#runOf(draftId)
    if (run) void hostBridge.voiceInput.cancel(run.id)
  }

  async #open(runId: string): Promise<Microphone | undefined> {
    try {
      const { microphoneDeviceId } = await hostBridge.voiceInput.getSettings()
      return await openMicrophone({
        deviceId: microphoneDeviceId,
        onChunk: ({ pcm16k, trace }) => {
          hostBridge.voiceInput.sendAudio(runId, pcm16k, trace)
          const run = trace.chunkIndex === 0 ? this.#runs.get(runId) : undefined
          if (run && !run.ended) this.#show(run.draftId, { phase: 'listening' })
        },
        onLost: () => {
          const run = this.#runs.get(runId)
          if (!run || run.ended) return
          this.#explain(run.draftId, translate('voice.microphoneLost'))
          void this.finish(run.draftId)
        },
      })
    } catch (failure) {
      log.warn('the microphone did not open', failure)
      const run = this.#runs.get(runId)
      const isForbidden = (failure as Error).name === 'NotAllowedError'
      if (run) this.#fail(run, translate(isForbidden ? 'voice.microphoneForbidden' : 'voice.microphoneMissing'))
      return undefined
    }
  }

  async #end(run: Run): Promise<boolean> {
    this.#show(run.draftId, { phase: 'finishing' })
    await (await run.microphone)?.close()
    const isWhole = await hostBridge.voiceInput.stop(run.id).catch((failure: unknown) => {
      log.error('the last words did not come', failure)
      return false
    })
    await this.#close(run)
    return isWhole
  }

  #fail(run: Run, problem: string): void {
    this.#explain(run.draftId, problem)
    run.ended ??= this.#end(run)
  }

  async #close(run: Run): Promise<void> {
    // Nothing changes them any more, whatever became of the others.
    const { text, isOver } = run.latest ?? { text: run.words.heard, isOver: false }
    if (text && !isOver) this.#write(run, { text, isOver: true })
    while (run.isHeldUp) await new Promise((resolve) => setTimeout(resolve, COMPOSING_MS))
    this.#runs.delete(run.id)
    // Somebody may speak there again by now.
    if (this.#runOf(run.draftId)) return
    const { spoken: _, ...draft } = composerDrafts.get(run.draftId)
    composerDrafts.setComposerDraft(run.draftId, draft, { silent: true })
    this.#forget(run.draftId)
  }

  #forget(draftId: string): void {
    const next = new Map(this.getSnapshot())
    next.delete(draftId)
    this.replace(next)
  }

  #write(run: Run, latest: NonNullable<Run['latest']>): void {
    const { text, isOver } = latest
    run.latest = latest
    const change = (state: EditorState) => {
      const { tr, words } = writeSpoken(state, run.words, text, isOver)
      run.words = words
      return tr
    }
    const editor = this.#editors.get(run.draftId)?.()
    run.isHeldUp = false
    if (!editor) {
      const doc = fromStored(composerDrafts.get(run.draftId).text)
      const { doc: next } = change(EditorState.create({ doc, selection: Selection.atEnd(doc) }))
      composerDrafts.updateDraftText(run.draftId, toStored(next))
    } else if (!editor.speak(run.id, change)) {
      run.isHeldUp = true
      setTimeout(() => run.latest === latest && this.#write(run, latest), COMPOSING_MS)
      return
    }
    const draft = composerDrafts.get(run.draftId)
    composerDrafts.setComposerDraft(run.draftId, { ...draft, spoken: run.words }, { silent: editor !== undefined })
  }

  /** What was said in a page that has gone belongs into its draft all the same. */
  async #takeLeftWords(): Promise<void> {
    const left = await hostBridge.voiceInput.takeLeftWords().catch((failure: unknown) => {
      log.warn('what was said in a former page is not known', failure)
      return []
    })
    for (const { runId, draftId, text, failure } of left) {
      const { spoken } = composerDrafts.get(draftId)
      const words = this.#former.get(runId) ?? (spoken?.runId === runId ? spoken : nothingHeard(runId))
      const run: Run = { id: runId, draftId, words, microphone: Promise.resolve(undefined) }
      this.#runs.set(runId, run)
      if (text) this.#write(run, { text, isOver: true })
      await this.#close(run)
      if (failure) this.#explain(draftId, describeVoiceFailure(failure))
    }
  }

  #finishAll(): void {
    for (const { draftId } of this.#runs.values()) void this.finish(draftId)
  }

  #runOf(draftId: string): Run | undefined {
    return [...this.#runs.values()].find((run) => run.draftId === draftId)
  }

  #explain(draftId: string, problem: string): void {
    composerDrafts.setComposerDraft(draftId, { ...composerDrafts.get(draftId), problem })
  }

  #show(draftId: string, change: Partial<Dictation>): void {
    const shown = this.getSnapshot().get(draftId) ?? { phase: 'starting', isWaiting: false }
    this.replace(new Map(this.getSnapshot()).set(draftId, { ...shown, ...change }))
  }
}

export const describeVoiceFailure = ({ reason, detail = '', service }: VoiceFailure): string =>
  translate(`voice.failure.${reason}`, {
    detail,
    service: translate(service ? `voice.settings.names.${service}` : 'voice.settings.service'),
  })

export const dictation = new DictationStore()
