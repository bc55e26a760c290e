import type { AsrEvent, AsrProvider, AudioTrace, VoiceFailure } from '@marnu/maker-shared/voice/recognition'
import type { TidiedWords, VoiceInputSegment } from '@marnu/maker-shared/voice/runs'
import { steadyNow } from '../foundation/clock'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { ASR_STALL_WARN_AFTER_VOICED_MS, ASR_STALL_WARN_AFTER_WALL_MS } from './limits'
import { createEar } from './pcm'
import type { RunRefinement } from './refinement'
import { VoiceFailureError } from './services/types'
import { summarizeVoiceLatency, VoiceTimeline } from './timeline'

export interface VoiceRunCallbacks {
  /** What stands there so far. Each replaces the one before. */
  readonly onDraftChanged: (segment: VoiceInputSegment) => void
  readonly onLineChanged: (isUp: boolean) => void
  readonly onFull: () => void
  /** The run is over, and brings no more words. */
  readonly onError: (failure: VoiceFailure) => void
}

interface ControllerOptions {
  readonly runId: string
  readonly asr: AsrProvider
  readonly callbacks: VoiceRunCallbacks
  readonly log: Pick<Logger, 'info' | 'warn'>
  /** Has the text tidied, from the first pause on. Without it the text stays as it was heard. */
  readonly refinement?: Pick<RunRefinement, 'tidy' | 'keep' | 'cancel'> | undefined
}

const STALL_CHECK_MS = 1_000
/** Nobody has to hear of a cut that is over by then. */
const LINE_DOWN_MS = 1_000

/** One run: from the first sound to the last word. What was said stands in no log, only how long things took. */
export class VoiceInputController {
  readonly id: string
  readonly #options: ControllerOptions
  readonly #timeline = new VoiceTimeline()
  readonly #isVoiced = createEar()
  readonly #watchdog = setInterval(() => this.#checkAsrStall(), STALL_CHECK_MS).unref()
  #state: 'listening' | 'submitting' | 'done' | 'error' = 'listening'
  #latestTranscript = ''
  #isWhole = false
  #isLineUp = true
  #lineDown: NodeJS.Timeout | undefined
  #voicedMsSinceSignal = 0
  #lastSignalAt = steadyNow()
  #stopping: Promise<boolean> | undefined

  constructor(options: ControllerOptions) {
    this.#options = options
    this.id = options.runId
    const { asr } = options
    asr.onEvent((event) => this.#follow(event))
    asr.start().catch((error: unknown) => this.#fail(failureOf(error)))
  }

  get text(): string {
    return this.#latestTranscript
  }

  forwardAudio(chunk: Uint8Array, trace: AudioTrace): void {
    if (this.#state !== 'listening' && this.#state !== 'submitting') return
    this.#timeline.record('first_audio_chunk')
    if (this.#isVoiced(chunk)) this.#voicedMsSinceSignal += trace.durationMs
    this.#options.asr.appendAudio(chunk, trace)
  }

  /** Resolves when all that was said has been handed over; false when some of it never will be. */
  stop(): Promise<boolean> {
    this.#stopping ??= this.#submit()
    return this.#stopping
  }

  /** Resolves when all that was said is tidied, or stays as it is. */
  async whenTidied(): Promise<void> {
    if (this.#isWhole) await this.#options.refinement?.tidy(this.#latestTranscript)
  }

  /** What was heard so far is not tidied any more. */
  keepWords(words: TidiedWords): void {
    if (this.#latestTranscript.startsWith(words.heard)) this.#options.refinement?.keep(words)
  }

  cancel(): void {
    this.#options.refinement?.cancel()
    this.#isWhole = false
    if (this.#state === 'listening' || this.#state === 'submitting') this.#finish('done')
  }

  async #submit(): Promise<boolean> {
    if (this.#state !== 'listening') return this.#state === 'done'
    this.#state = 'submitting'
    try {
      await this.#options.asr.flushAudio()
    } catch (error) {
      this.#fail(failureOf(error))
    }
    if (this.#state !== 'submitting') return false
    this.#isWhole = this.#latestTranscript !== ''
    // The end is not to wait for it.
    void this.whenTidied()
    this.#timeline.record('submitted')
    this.#publish('submitted')
    this.#finish('done')
    return true
  }

  #follow(event: AsrEvent): void {
    switch (event.type) {
      case 'connected':
        this.#timeline.record('asr_connected')
        this.#noteLine(true)
        break
      case 'disconnected':
        this.#noteLine(false)
        break
      case 'full':
        this.#options.callbacks.onFull()
        break
      case 'error':
        this.#fail(event.failure)
        break
      default:
        this.#timeline.record(event.type === 'stable' ? 'stable_received' : 'first_partial')
        this.#noteText(event.text)
        // Everything is confirmed, so the speaker has paused.
        if (event.type === 'stable' && this.#state === 'listening') void this.#options.refinement?.tidy(event.text)
    }
  }

  #noteText(text: string): void {
    this.#lastSignalAt = steadyNow()
    this.#voicedMsSinceSignal = 0
    if (text === this.#latestTranscript) return
    this.#latestTranscript = text
    this.#publish('draft')
  }

  #noteLine(isUp: boolean): void {
    clearTimeout(this.#lineDown)
    const note = () => {
      if (isUp === this.#isLineUp) return
      this.#isLineUp = isUp
      this.#lastSignalAt = steadyNow()
      this.#options.callbacks.onLineChanged(isUp)
    }
    if (isUp) note()
    else this.#lineDown = setTimeout(note, LINE_DOWN_MS).unref()
  }

  #publish(status: VoiceInputSegment['status']): void {
    const text = this.#latestTranscript
    if (text) {
      const segment = { id: `draft-${this.id}`, source: 'mic', status, text, updatedAt: Date.now() } as const
      this.#options.callbacks.onDraftChanged(segment)
    }
  }

  /** What was understood is where it belongs already. */
  #fail(failure: VoiceFailure): void {
    if (this.#state === 'error' || this.#state === 'done') return
    this.#options.refinement?.cancel()
    this.#finish('error')
    this.#options.log.warn('a dictation has failed', { ...failure })
    this.#options.callbacks.onError(failure)
  }

  #finish(state: 'done' | 'error'): void {
    this.#state = state
    clearInterval(this.#watchdog)
    clearTimeout(this.#lineDown)
    this.#options.asr.stop()
    this.#options.log.info('a dictation is over', { state, ...summarizeVoiceLatency(this.#timeline) })
  }

  /** Tells the log, once, of a service that takes the sound and says nothing. */
  #checkAsrStall(): void {
    if (this.#state !== 'listening' || !this.#isLineUp) return
    const wallMs = steadyNow() - this.#lastSignalAt
    const voicedMs = Math.round(this.#voicedMsSinceSignal)
    if (voicedMs < ASR_STALL_WARN_AFTER_VOICED_MS || wallMs < ASR_STALL_WARN_AFTER_WALL_MS) return
    if (this.#timeline.record('asr_stall_warning')) {
      this.#options.log.warn('the speech service says nothing', { voicedMs, wallMs })
    }
  }
}

function failureOf(error: unknown): VoiceFailure {
  if (error instanceof VoiceFailureError) return error.failure
  return { reason: 'unreachable', detail: errorText(error).slice(0, 100) }
}
