import {
  type AsrEvent,
  type AsrProvider,
  type AudioTrace,
  VOICE_SAMPLE_RATE,
  type VoiceFailure,
} from '@marnu/maker-shared/voice/recognition'
import type { VoiceService } from '@marnu/maker-shared/voice/services'
import { steadyNow } from '../foundation/clock'
import type { Network } from '../foundation/network'
import type { Logger } from '../foundation/types'
import {
  CATCH_UP,
  CONNECT_TIMEOUT_MS,
  FIRST_PAUSE_MS,
  FLUSH_SILENT_MS,
  FLUSH_TIMEOUT_MS,
  GIVE_WAY_AFTER_MS,
  HEDGE_DELAY_MS,
  LONGEST_PAUSE_MS,
  MAX_FRUITLESS_LINES,
  MAX_WAITING_MS,
  RECOVER_TIMEOUT_MS,
} from './limits'
import { resamplePcm16 } from './pcm'
import { type Line, openLine } from './services/line'
import { type AsrFailure, type AsrNews, type AsrProtocol, VoiceFailureError } from './services/types'
import { SpokenParts } from './spokenParts'

/** A service that may listen. */
export interface AsrCandidate {
  readonly service: VoiceService
  /** How its next line is spoken on. Fails with a `VoiceFailureError`. */
  readonly speak: (limitMs: number) => Promise<AsrProtocol>
}

interface FallbackOptions {
  /** The preferred one first. */
  readonly candidates: readonly AsrCandidate[]
  readonly network: Pick<Network, 'connect'>
  readonly log: Pick<Logger, 'info'>
  /** A service listens, or doesn't for this reason. */
  readonly onOutcome?: (service: VoiceService, failure: AsrFailure | undefined) => void
}

/** A candidate as this run has come to know it. */
interface Listener extends AsrCandidate {
  /** Why it doesn't listen. */
  failure: AsrFailure | undefined
}

interface OpenLine {
  readonly listener: Listener
  readonly protocol: AsrProtocol
  readonly line: Line
  /** Nothing more may be said on it. */
  isSpent: boolean
  hasWords: boolean
}

/**
 * Listens to one run, on as many lines as it takes. Whoever can't begin, dies or falls silent gives way to the next, which
 * gets all that has no final text.
 */
export class FallbackAsrProvider implements AsrProvider {
  readonly #options: FallbackOptions
  readonly #listeners = new Set<(event: AsrEvent) => void>()
  readonly #end = new AbortController()
  readonly #parts = new SpokenParts()
  readonly #candidates: readonly Listener[]
  /** Who is asked first now. */
  readonly #queue: Listener[]
  #open: OpenLine | undefined
  #failure: VoiceFailure | undefined
  #isSending = false
  #isFlushing = false
  #fruitless = 0
  /** When a service was last heard, or the line lost. */
  #movedAt = steadyNow()

  constructor(options: FallbackOptions) {
    if (!options.candidates.length) throw new Error('FallbackAsrProvider requires at least one ASR provider candidate.')
    this.#options = options
    this.#candidates = options.candidates.map(({ service, speak }) => ({ service, speak, failure: undefined }))
    this.#queue = [...this.#candidates]
  }

  readonly onEvent = (listener: (event: AsrEvent) => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  async start(): Promise<void> {
    for (let tries = 0; !this.#end.signal.aborted; ) {
      const able = this.#able()
      const [next] = able
      if (!next) throw this.#fail(this.#whyNobody())
      try {
        // Who is slow gives way at first. Once all have had their turn, each gets the time that it takes.
        return await this.#connect(next, tries < able.length - 1 ? HEDGE_DELAY_MS : CONNECT_TIMEOUT_MS)
      } catch (error) {
        if (!(error instanceof VoiceFailureError)) throw error
        if (this.#end.signal.aborted) break
        this.#putLast(next, error.failure)
        if (tries === 0) this.#emit({ type: 'disconnected', at: Date.now() })
        if (error.failure.isPassing && ++tries % able.length === 0) await this.#pause(tries / able.length - 1)
      }
    }
    throw new VoiceFailureError({ reason: 'unreachable' })
  }

  appendAudio(chunk: Uint8Array, { durationMs }: Pick<AudioTrace, 'durationMs'>): void {
    if (this.#failure || this.#end.signal.aborted) return
    if (this.#parts.waitingMs > MAX_WAITING_MS) {
      this.#emit({ type: 'full', at: Date.now() })
      return
    }
    this.#parts.add(chunk, durationMs)
    this.#giveWayWhenSilent()
    void this.#send()
  }

  async flushAudio(): Promise<void> {
    this.#isFlushing = true
    this.#parts.end()
    void this.#send()
    this.#movedAt = steadyNow()
    while (!this.#failure && !this.#end.signal.aborted) {
      const { owed } = this.#parts
      if (!owed.length) return
      this.#giveWayWhenSilent()
      const silentMs = steadyNow() - this.#movedAt
      const listener = this.#open?.listener
      if (listener && silentMs > FLUSH_SILENT_MS && owed.every((part) => !part.hasVoice && part.isCommitted)) return
      if (silentMs > (listener ? FLUSH_TIMEOUT_MS : RECOVER_TIMEOUT_MS)) {
        throw this.#fail(listener ? { reason: 'silent', service: listener.service } : this.#whyNobody())
      }
      await sleep(20, this.#end.signal)
    }
    throw new VoiceFailureError(this.#failure ?? { reason: 'unreachable' })
  }

  stop(): void {
    this.#end.abort()
    this.#open = undefined
    this.#listeners.clear()
  }

  async #connect(listener: Listener, limitMs: number): Promise<void> {
    const { network, log, onOutcome } = this.#options
    const protocol = await listener.speak(limitMs)
    let isLost = false
    const line = await openLine(protocol, {
      ...{ network, log, limitMs, signal: this.#end.signal },
      onNews: (news) => this.#hear(news),
      onLost: (failure) => {
        isLost = true
        this.#lose(listener, failure)
      },
    })
    // A service can end a line in the same breath. What went there would be lost, and the next one is on its way.
    if (isLost) return
    listener.failure = undefined
    onOutcome?.(listener.service, undefined)
    this.#parts.beginLine()
    this.#open = { listener, protocol, line, isSpent: false, hasWords: false }
    this.#movedAt = steadyNow()
    this.#emit({ type: 'connected', at: Date.now() })
    void this.#send()
  }

  #lose(listener: Listener, failure: AsrFailure): void {
    const hasWords = this.#open?.hasWords
    this.#open = undefined
    this.#movedAt = steadyNow()
    const { hasVoice } = this.#parts
    // One that has understood something is worth another line, and some services hang up on who says nothing.
    if (!failure.isPassing || (hasVoice && !hasWords)) this.#putLast(listener, failure)
    this.#fruitless = hasVoice ? this.#fruitless + 1 : Math.min(this.#fruitless + 1, MAX_FRUITLESS_LINES / 2)
    if (!this.#able().length || this.#fruitless > MAX_FRUITLESS_LINES) return void this.#fail(this.#whyNobody())
    this.#emit({ type: 'disconnected', at: Date.now() })
    this.#pause(this.#fruitless - 1).then(() => this.#restart())
  }

  #restart(): void {
    this.start().catch(() => this.#fail({ reason: 'unreachable' }))
  }

  /** Who takes what was spoken and says nothing of it gives way, if somebody else is left. */
  #giveWayWhenSilent(): void {
    const open = this.#open
    if (!open || steadyNow() - this.#movedAt <= GIVE_WAY_AFTER_MS || this.#able().length < 2) return
    if (!this.#parts.owed.some((part) => part.hasVoice && part.isCommitted)) return
    open.line.close()
    this.#lose(open.listener, { reason: 'silent' })
  }

  /** Sends what this line doesn't have yet, in order. */
  async #send(): Promise<void> {
    if (this.#isSending) return
    this.#isSending = true
    let soundMs = 0
    for (let open = this.#open; open && !open.isSpent; open = this.#open) {
      const { protocol, line } = open
      const next = this.#parts.takeNext()
      if (!next) break
      if (next === 'end') {
        open.isSpent = protocol.hasOnePart === true
        line.send(protocol.commit())
      } else {
        const message = protocol.append(resamplePcm16(next, VOICE_SAMPLE_RATE, protocol.sampleRate))
        if (message) line.send(message)
        soundMs += (next.length * 1000) / (VOICE_SAMPLE_RATE * 2)
      }
      if (soundMs < CATCH_UP.soundMs) continue
      soundMs = 0
      this.#movedAt = steadyNow()
      await sleep(CATCH_UP.everyMs, this.#end.signal)
    }
    this.#isSending = false
  }

  #hear(news: AsrNews): void {
    const open = this.#open
    if (!open || news.kind === 'ready' || news.kind === 'failure') return
    this.#movedAt = steadyNow()
    this.#parts.hear(news)
    if (news.kind === 'named') return
    if (news.text) {
      this.#fruitless = 0
      open.hasWords = true
    }
    const { text, isStable } = this.#parts
    if (text) this.#emit({ type: isStable ? 'stable' : 'partial', text, at: Date.now() })
    if (!open.isSpent || news.kind !== 'final') return
    open.line.close()
    this.#open = undefined
    if (!this.#isFlushing || this.#parts.owed.length) this.#restart()
  }

  /** In the order in which they are asked. */
  #able(): readonly Listener[] {
    return this.#queue.filter(({ failure }) => !failure || failure.isPassing)
  }

  #putLast(listener: Listener, failure: AsrFailure): void {
    const { service } = listener
    this.#options.log.info('a speech service does not listen', { service, ...failure })
    this.#options.onOutcome?.(service, failure)
    listener.failure = failure
    this.#queue.push(...this.#queue.splice(this.#queue.indexOf(listener), 1))
  }

  /** What the user can do something about comes first, then what became of the one that was chosen. */
  #whyNobody(): VoiceFailure {
    const failed = this.#candidates.filter(({ failure }) => failure)
    const told = failed.find(({ failure }) => !failure?.isPassing) ?? failed[0]
    return { reason: 'unreachable', ...told?.failure, ...(told && { service: told.service }) }
  }

  #fail({ reason, detail, service }: VoiceFailure): VoiceFailureError {
    const failure = { reason, ...(detail ? { detail } : {}), ...(service ? { service } : {}) }
    if (!this.#failure) {
      this.#failure = failure
      this.#emit({ type: 'error', failure, at: Date.now() })
    }
    return new VoiceFailureError(failure)
  }

  #pause(tries: number): Promise<void> {
    return sleep(Math.min(LONGEST_PAUSE_MS, FIRST_PAUSE_MS * 2 ** Math.min(tries, 10)), this.#end.signal)
  }

  #emit(event: AsrEvent): void {
    for (const listener of [...this.#listeners]) listener(event)
  }
}

/** Ends early with the signal. */
function sleep(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', done)
      resolve()
    }
    const timer = setTimeout(done, signal.aborted ? 0 : ms)
    signal.addEventListener('abort', done, { once: true })
  })
}
