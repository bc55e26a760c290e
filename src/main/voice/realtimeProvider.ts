/*
 * Keeps speech as a row of parts, sends them to a recognition service over one line at a time and
 * joins their texts into one running text. Incoming sound only fills and ends parts; a single
 * sending loop drains them to whatever line stands, and news from the service is written back into
 * the part it belongs to. When a line is lost, unfinished parts are rewound and a new line is
 * opened. Sound may be appended before start resolves; flushAudio then waits for what is owed, and
 * stop ends the provider for good.
 */
import {
  type AsrEvent,
  type AsrProvider,
  type AudioTrace,
  VOICE_SAMPLE_RATE,
  type VoiceFailure,
} from '@marnu/maker-shared/voice/recognition'
import { steadyNow } from '../foundation/clock'
import type { Network } from '../foundation/network'
import type { Logger } from '../foundation/types'
import { joinWords } from './joinWords'
import {
  CATCH_UP,
  FIRST_PAUSE_MS,
  FLUSH_SILENT_MS,
  FLUSH_TIMEOUT_MS,
  LONGEST_PAUSE_MS,
  MAX_FRUITLESS_LINES,
  MAX_PART_LENGTH,
  MAX_WAITING_MS,
  MIN_SILENCE_MS,
  PAUSES,
  RECOVER_TIMEOUT_MS,
  SILENCE_KEPT_CHUNKS,
} from './limits'
import { createEar, resamplePcm16 } from './pcm'
import { type Line, openLine } from './services/line'
import { type AsrFailure, type AsrNews, type AsrProtocol, VoiceFailureError } from './services/types'

/** A stretch of sound between two pauses. Its sound is kept until its text is final, and said again on the next line. */
interface Part {
  readonly chunks: Uint8Array[]
  soundMs: number
  pauseMs: number
  hasVoice: boolean
  isEnded: boolean
  /** How much of it this line has. */
  sent: number
  /**
   * Holds for the present line only. It decides whether a finished text closes the part or is just
   * a piece of it.
   */
  isCommitted: boolean
  id?: string
  /** What the service itself has ended within the part, and what follows it. */
  settled: string
  open: string
  /** What stood there before the line was cut. It stays in sight until the new line has come as far. */
  before: string
  /**
   * An empty string is a final text too, so this is compared with undefined and not tested for
   * truth.
   */
  final?: string
}

interface RealtimeOptions {
  readonly protocol: AsrProtocol
  readonly network: Pick<Network, 'connect'>
  readonly log: Pick<Logger, 'info'>
}

const newPart = (): Part => ({
  ...{ chunks: [], soundMs: 0, pauseMs: 0, hasVoice: false, isEnded: false },
  ...{ sent: 0, isCommitted: false, settled: '', open: '', before: '' },
})

/**
 * Listens through one service, on as many lines as it takes. Each part of the sound has one text, that of the line on which
 * it was whole: so a line that is cut costs no word, and doubles none.
 */
export class RealtimeAsrWebSocketProvider implements AsrProvider {
  readonly #options: RealtimeOptions
  readonly #listeners = new Set<(event: AsrEvent) => void>()
  readonly #end = new AbortController()
  readonly #isVoiced = createEar()
  /**
   * Parts are never removed, as the running text is joined from all of them; final ones only give
   * up their sound.
   */
  readonly #parts: Part[] = [newPart()]
  #line: Line | undefined
  #failure: VoiceFailure | undefined
  #isSending = false
  #fruitless = 0
  /** When the service was last heard, or the line lost. */
  #movedAt = steadyNow()

  constructor(options: RealtimeOptions) {
    this.#options = options
  }

  readonly onEvent = (listener: (event: AsrEvent) => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /**
   * Tries until a line stands, a failure comes that won't pass, or the provider is stopped, which
   * rejects as 'unreachable'.
   */
  async start(): Promise<void> {
    for (let tries = 0; !this.#end.signal.aborted; tries++) {
      try {
        await this.#connect()
        return
      } catch (error) {
        if (!(error instanceof VoiceFailureError)) throw error
        if (!error.failure.isPassing) throw this.#fail(error.failure)
        this.#options.log.info('no line to the speech service yet', { reason: error.message })
        if (tries === 0) this.#emit({ type: 'disconnected', at: Date.now() })
        await this.#pause(tries)
      }
    }
    throw new VoiceFailureError({ reason: 'unreachable' })
  }

  appendAudio(chunk: Uint8Array, { durationMs }: Pick<AudioTrace, 'durationMs'>): void {
    if (this.#failure || this.#end.signal.aborted) return
    // Sound beyond the limit is dropped, and each dropped chunk is told, until texts become final
    // and make room.
    if (this.#waitingMs() > MAX_WAITING_MS) {
      this.#emit({ type: 'full', at: Date.now() })
      return
    }
    const part = this.#openPart()
    const isVoiced = this.#isVoiced(chunk)
    part.chunks.push(chunk)
    part.soundMs += durationMs
    part.pauseMs = isVoiced ? 0 : part.pauseMs + durationMs
    part.hasVoice ||= isVoiced
    // The last row that the part has reached counts: at 12 s it is the one from 10,000, so 400 ms
    // of silence end the part. From 45 s on no silence is needed.
    const [, pauseMs = 0] = PAUSES.findLast(([partMs]) => part.soundMs >= partMs) ?? []
    if (part.hasVoice && part.pauseMs >= pauseMs) this.#endPart(part)
    void this.#send()
  }

  async flushAudio(): Promise<void> {
    const last = this.#openPart()
    if (last.chunks.length) this.#endPart(last)
    void this.#send()
    // The wait is measured from here, not from news that came long before the flush.
    this.#movedAt = steadyNow()
    while (!this.#failure && !this.#end.signal.aborted) {
      const owed = this.#parts.filter((part) => part.isEnded && part.final === undefined)
      if (!owed.length) return
      const silentMs = steadyNow() - this.#movedAt
      const isUp = this.#line !== undefined
      // Parts without a voice may stay without a final text, but only once the line has all of
      // them and their end.
      if (isUp && silentMs > FLUSH_SILENT_MS && owed.every((part) => !part.hasVoice && part.isCommitted)) return
      if (silentMs > (isUp ? FLUSH_TIMEOUT_MS : RECOVER_TIMEOUT_MS)) {
        throw this.#fail({ reason: isUp ? 'silent' : 'unreachable' })
      }
      await sleep(20, this.#end.signal)
    }
    throw new VoiceFailureError(this.#failure ?? { reason: 'unreachable' })
  }

  stop(): void {
    this.#end.abort()
    this.#line = undefined
    this.#listeners.clear()
  }

  async #connect(): Promise<void> {
    const { protocol, network } = this.#options
    let isLost = false
    const line = await openLine(protocol, {
      network,
      signal: this.#end.signal,
      onNews: (news) => this.#hear(news),
      onLost: (failure) => {
        isLost = true
        this.#lose(failure)
      },
    })
    // A service can end a line in the same breath. What went there would be lost, and the next one is on its way.
    if (isLost) return
    this.#line = line
    this.#movedAt = steadyNow()
    this.#emit({ type: 'connected', at: Date.now() })
    void this.#send()
  }

  #lose(failure: AsrFailure): void {
    // Without a line the sending loop stops, so it can't move the counters that are reset below.
    this.#line = undefined
    this.#movedAt = steadyNow()
    for (const part of this.#parts) {
      if (part.final !== undefined) continue
      // Taken before the reset, since it is read from the fields that are about to be emptied.
      part.before = textOfPart(part)
      // Of 250 chunks sent, the first 150 go. With fewer than 100 the count is negative and splice
      // removes nothing.
      if (!part.hasVoice && !part.before) part.chunks.splice(0, part.sent - SILENCE_KEPT_CHUNKS)
      Object.assign(part, { sent: 0, isCommitted: false, id: undefined, settled: '', open: '' })
    }
    // The counter rises only for failures that pass; the seventh loss in a row without any text
    // ends the run.
    if (!failure.isPassing || ++this.#fruitless > MAX_FRUITLESS_LINES) return void this.#fail(failure)
    this.#options.log.info('the line to the speech service was cut', { ...failure, waitingMs: this.#waitingMs() })
    this.#emit({ type: 'disconnected', at: Date.now() })
    this.#pause(this.#fruitless - 1)
      .then(() => this.start())
      .catch(() => {}) // told as an event
  }

  /** Sends what this line doesn't have yet, in order. */
  async #send(): Promise<void> {
    // The running loop looks for the next chunk and the line anew each round, so it also finds
    // sound or a line that came while it slept. Nothing is awaited between its last look and the
    // reset of the flag, so no chunk is left behind.
    if (this.#isSending) return
    this.#isSending = true
    const { protocol } = this.#options
    let soundMs = 0
    for (let part = this.#nextToSend(); part && this.#line; part = this.#nextToSend()) {
      const chunk = part.chunks[part.sent]
      if (chunk) {
        part.sent++
        this.#line.send(protocol.append(resamplePcm16(chunk, VOICE_SAMPLE_RATE, protocol.sampleRate)))
        soundMs += durationOf(chunk)
      } else {
        // A part with no chunk left is only picked when it has ended, so its end is what remains
        // to be sent.
        part.isCommitted = true
        this.#line.send(protocol.commit())
      }
      if (soundMs < CATCH_UP.soundMs) continue
      soundMs = 0
      // While old sound is still going out, the silence of the service doesn't count against it.
      this.#movedAt = steadyNow()
      await sleep(CATCH_UP.everyMs, this.#end.signal)
    }
    this.#isSending = false
  }

  #nextToSend(): Part | undefined {
    // The first match wins, so a part is sent and ended before any sound of the next one goes out.
    return this.#parts.find(
      (part) => part.final === undefined && (part.sent < part.chunks.length || (part.isEnded && !part.isCommitted)),
    )
  }

  #hear(news: AsrNews): void {
    if (news.kind === 'ready' || news.kind === 'failure') return
    this.#movedAt = steadyNow()
    // Looked up before 'named' is sorted out, because the lookup itself gives the part its name.
    const part = this.#partOf(news.partId)
    if (!part || news.kind === 'named') return
    const said = news.text.slice(0, MAX_PART_LENGTH)
    if (news.kind === 'more') part.open = (part.open + said).slice(0, MAX_PART_LENGTH)
    else if (news.kind === 'sofar') part.open = said
    else {
      // Before the commit, an empty finished text falls back to what was heard so far; after it,
      // empty is taken as the answer.
      const text = joinWords([part.settled, said || (part.isCommitted ? '' : part.open)])
      part.open = ''
      if (part.isCommitted) {
        part.final = text
        part.chunks.length = 0
      } else {
        // The service has ended something by itself. The part goes on.
        part.settled = text
        // What the service says next may bear a new name and still belongs to this part.
        part.id = undefined
      }
    }
    if (news.text) this.#fruitless = 0
    // Stable means that no part shows text that could still change; parts without text don't
    // count.
    const isStable = this.#parts.every((one) => one.final !== undefined || !textOfPart(one))
    const text = joinWords(this.#parts.map(textOfPart))
    if (text) this.#emit({ type: isStable ? 'stable' : 'partial', text, at: Date.now() })
  }

  /** What is said without a name is about the first part that has none. */
  #partOf(id: string | undefined): Part | undefined {
    const open = this.#parts.filter((part) => part.final === undefined && part.sent > 0)
    if (id === undefined) return open.find((one) => one.id === undefined)
    // A known name finds its part; a new one goes to the first part without a name. If there is
    // none, the news is dropped.
    const part = open.find((one) => one.id === id) ?? open.find((one) => one.id === undefined)
    if (part) part.id = id
    return part
  }

  /**
   * Only the last part can be open, which keeps the parts in the order of speech.
   */
  #openPart(): Part {
    const last = this.#parts.at(-1)
    if (last && !last.isEnded) return last
    const next = newPart()
    this.#parts.push(next)
    return next
  }

  #endPart(part: Part): void {
    // A part that ends after 100 ms of pause gets 200 ms of silence added, one that ends in the
    // middle of a word the full 300.
    const silenceMs = MIN_SILENCE_MS - part.pauseMs
    if (silenceMs > 0) part.chunks.push(new Uint8Array((Math.ceil(silenceMs) * VOICE_SAMPLE_RATE * 2) / 1000))
    part.isEnded = true
  }

  #waitingMs(): number {
    return this.#parts.reduce((sum, part) => sum + (part.final === undefined ? part.soundMs : 0), 0)
  }

  #fail({ reason, detail }: VoiceFailure): VoiceFailureError {
    const failure = { reason, ...(detail ? { detail } : {}) }
    // The first failure stays and is told once; later ones are only returned to be thrown.
    if (!this.#failure) {
      this.#failure = failure
      this.#emit({ type: 'error', failure, at: Date.now() })
    }
    return new VoiceFailureError(failure)
  }

  #pause(tries: number): Promise<void> {
    // The pauses are 200, 400, 800, 1,600 and 3,200 ms, then 5,000 each time.
    return sleep(Math.min(LONGEST_PAUSE_MS, FIRST_PAUSE_MS * 2 ** Math.min(tries, 10)), this.#end.signal)
  }

  #emit(event: AsrEvent): void {
    // Goes through a copy, so a listener may remove itself or others while the event is being
    // told.
    for (const listener of [...this.#listeners]) listener(event)
  }
}

function textOfPart({ final, settled, open, before }: Part): string {
  if (final !== undefined) return final
  const now = joinWords([settled, open])
  // If 'one two' stood before the cut and the new line has only 'one', 'one two' stays in sight. A
  // final text wins even when it is shorter.
  return now.length < before.length ? before : now
}

const durationOf = (chunk: Uint8Array) => (chunk.length * 1000) / (VOICE_SAMPLE_RATE * 2)

/** Ends early with the signal. */
function sleep(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', done)
      resolve()
    }
    // A signal that has already ended sends no more events, so the timer has to end the sleep at
    // once. It resolves either way, and callers check the signal themselves.
    const timer = setTimeout(done, signal.aborted ? 0 : ms)
    signal.addEventListener('abort', done, { once: true })
  })
}
