import { VOICE_SAMPLE_RATE } from '@marnu/maker-shared/voice/recognition'
import { joinWords } from './joinWords'
import { MAX_PART_LENGTH, MIN_SILENCE_MS, PAUSES, SILENCE_KEPT_CHUNKS } from './limits'
import { createEar } from './pcm'
import type { PartNews } from './services/types'

/** A stretch of sound between two pauses. Its sound is kept until its text is final, and said again on the next line. */
interface Part {
  readonly chunks: Uint8Array[]
  soundMs: number
  pauseMs: number
  hasVoice: boolean
  isEnded: boolean
  /** How much of it this line has. */
  sent: number
  isCommitted: boolean
  id?: string
  /** What the service itself has ended within the part, and what follows it. */
  settled: string
  open: string
  /** What stood there before the line was cut. It stays in sight until the new line has come as far. */
  before: string
  final?: string
}

const newPart = (): Part => ({
  ...{ chunks: [], soundMs: 0, pauseMs: 0, hasVoice: false, isEnded: false },
  ...{ sent: 0, isCommitted: false, settled: '', open: '', before: '' },
})

/**
 * What was said in a run, as sound and as text. Each part has one text, that of the line on which it was whole: so a line
 * that is cut costs no word, and doubles none, whoever listens on the next one.
 */
export class SpokenParts {
  readonly #isVoiced = createEar()
  readonly #parts: Part[] = [newPart()]

  add(chunk: Uint8Array, durationMs: number): void {
    const part = this.#openPart()
    const isVoiced = this.#isVoiced(chunk)
    part.chunks.push(chunk)
    part.soundMs += durationMs
    part.pauseMs = isVoiced ? 0 : part.pauseMs + durationMs
    part.hasVoice ||= isVoiced
    const [, pauseMs = 0] = PAUSES.findLast(([partMs]) => part.soundMs >= partMs) ?? []
    if (part.hasVoice && part.pauseMs >= pauseMs) endPart(part)
  }

  end(): void {
    const last = this.#openPart()
    if (last.chunks.length) endPart(last)
  }

  /** What this line doesn't have yet, in order: some sound, or the end of a part. */
  takeNext(): Uint8Array | 'end' | undefined {
    const part = this.#parts.find(
      (one) => one.final === undefined && (one.sent < one.chunks.length || (one.isEnded && !one.isCommitted)),
    )
    const chunk = part?.chunks[part.sent]
    if (!part) return undefined
    if (chunk) part.sent++
    else part.isCommitted = true
    return chunk ?? 'end'
  }

  /** A new line gets all that isn't final. */
  beginLine(): void {
    for (const part of this.#parts) {
      if (part.final !== undefined) continue
      part.before = textOfPart(part)
      if (!part.hasVoice && !part.before) part.chunks.splice(0, part.sent - SILENCE_KEPT_CHUNKS)
      Object.assign(part, { sent: 0, isCommitted: false, id: undefined, settled: '', open: '' })
    }
  }

  hear(news: PartNews): void {
    const part = this.#partOf(news.partId)
    if (!part || news.kind === 'named') return
    const said = news.text.slice(0, MAX_PART_LENGTH)
    if (news.kind === 'more') part.open = (part.open + said).slice(0, MAX_PART_LENGTH)
    else if (news.kind === 'sofar') part.open = said
    else {
      const text = joinWords([part.settled, said || (part.isCommitted ? '' : part.open)])
      part.open = ''
      if (part.isCommitted && news.kind === 'final') {
        part.final = text
        part.chunks.length = 0
      } else {
        // The service has ended something by itself. The part goes on.
        part.settled = text.slice(0, MAX_PART_LENGTH)
        part.id = undefined
      }
    }
  }

  get text(): string {
    return joinWords(this.#parts.map(textOfPart))
  }

  get isStable(): boolean {
    return this.#parts.every((one) => one.final !== undefined || !textOfPart(one))
  }

  /** Somebody has said something that has no final text. */
  get hasVoice(): boolean {
    return this.#parts.some((part) => part.final === undefined && part.hasVoice)
  }

  /** What has ended and has no text yet. */
  get owed(): readonly Pick<Part, 'hasVoice' | 'isCommitted'>[] {
    return this.#parts.filter((part) => part.isEnded && part.final === undefined)
  }

  get waitingMs(): number {
    return this.#parts.reduce((sum, part) => sum + (part.final === undefined ? part.soundMs : 0), 0)
  }

  /** What is said without a name is about the first part that has none. */
  #partOf(id: string | undefined): Part | undefined {
    const open = this.#parts.filter((part) => part.final === undefined && part.sent > 0)
    if (id === undefined) return open.find((one) => one.id === undefined)
    const part = open.find((one) => one.id === id) ?? open.find((one) => one.id === undefined)
    if (part) part.id = id
    return part
  }

  #openPart(): Part {
    const last = this.#parts.at(-1)
    if (last && !last.isEnded) return last
    const next = newPart()
    this.#parts.push(next)
    return next
  }
}

function endPart(part: Part): void {
  const silenceMs = MIN_SILENCE_MS - part.pauseMs
  if (silenceMs > 0) part.chunks.push(new Uint8Array((Math.ceil(silenceMs) * VOICE_SAMPLE_RATE * 2) / 1000))
  part.isEnded = true
}

function textOfPart({ final, settled, open, before }: Part): string {
  if (final !== undefined) return final
  const now = joinWords([settled, open])
  return now.length < before.length ? before : now
}
