import { VOICE_SAMPLE_RATE } from '@marnu/maker-shared/voice/recognition'

/** Tells speech from noise, and one voice from another. */
export interface VoiceJudge {
  /** Keeps saying so through the short pauses of a sentence. */
  isSpeech(frame: Float32Array): boolean
  /** How much this sounds like the user: 1 is the same voice, 0 has nothing of it. */
  likeness(speech: Float32Array): number
}

const FRAME_SAMPLES = 512
const FRAME_BYTES = FRAME_SAMPLES * 2
const framesIn = (ms: number) => Math.round((ms * VOICE_SAMPLE_RATE) / 1000 / FRAME_SAMPLES)

/** So much of a word can be over before anybody knows that it is speech. */
const LEAD_FRAMES = framesIn(450)
/** A voice is known after so much speech. */
const WINDOW_FRAMES = framesIn(1_200)
/** Shorter speech tells nothing: it counts as that of whoever spoke last. */
const LEAST_FRAMES = framesIn(800)
/** The same voice is less alike where there is little to hear, or much is said in another tone. */
const DOUBT_BONUS = 0.1

/**
 * Lets only one voice through. What it says is held until that is known, and then follows as a whole. In place of other
 * voices there is silence of the same length, so that pauses stay where they were. In doubt the user has spoken.
 */
export class OwnVoiceGate {
  readonly #judge: VoiceJudge
  readonly #leastLikeness: number
  #rest = new Uint8Array(0)
  /** The last sound that was no speech. */
  #lead: Uint8Array[] = []
  /** Speech of which nobody knows yet whose it is. */
  #held: Uint8Array[] = []
  /** How much of what is held came before the speech. */
  #heldLead = 0
  #isOpen = false
  /** What has passed since the voice was last looked at. */
  #passed: Uint8Array[] = []
  #wasOwn = true
  #hasPassed = false
  #hasHeldBack = false

  constructor(judge: VoiceJudge, leastLikeness: number) {
    this.#judge = judge
    this.#leastLikeness = leastLikeness
  }

  /** Somebody has spoken, and none of it was the user. */
  get isAllHeldBack(): boolean {
    return this.#hasHeldBack && !this.#hasPassed
  }

  /** Answers what may go on, in the order in which it came. */
  take(sound: Uint8Array): readonly Uint8Array[] {
    const all = joinBytes([this.#rest, sound])
    const result: Uint8Array[] = []
    let place = 0
    for (; place + FRAME_BYTES <= all.length; place += FRAME_BYTES) {
      result.push(...this.#takeFrame(all.slice(place, place + FRAME_BYTES)))
    }
    this.#rest = all.slice(place)
    return result
  }

  /** What is left. */
  finish(): readonly Uint8Array[] {
    return [...this.#settle(), ...this.#lead.splice(0), this.#rest]
  }

  #takeFrame(frame: Uint8Array): readonly Uint8Array[] {
    if (!this.#judge.isSpeech(toFloats([frame]))) {
      const settled = this.#settle()
      this.#lead.push(frame)
      return [...settled, ...this.#lead.splice(0, this.#lead.length - LEAD_FRAMES)]
    }
    if (this.#isOpen) return this.#passOn(frame)
    this.#heldLead += this.#lead.length
    this.#held.push(...this.#lead.splice(0), frame)
    if (this.#held.length - this.#heldLead < WINDOW_FRAMES) return []
    if (this.#isOwn(this.#held.slice(this.#heldLead))) return this.#open()
    // The user may have begun in the second half.
    return this.#holdBack(this.#heldLead + Math.floor(WINDOW_FRAMES / 2))
  }

  /** Somebody else may go on in the same breath. */
  #passOn(frame: Uint8Array): readonly Uint8Array[] {
    this.#passed.push(frame)
    if (this.#passed.length >= WINDOW_FRAMES) this.#isOpen = this.#isOwn(this.#passed.splice(0), DOUBT_BONUS)
    return [frame]
  }

  /** The speech is over. */
  #settle(): readonly Uint8Array[] {
    this.#isOpen = false
    this.#passed = []
    if (!this.#held.length) return []
    const speech = this.#held.slice(this.#heldLead)
    const isOwn = speech.length < LEAST_FRAMES ? this.#wasOwn : this.#isOwn(speech, DOUBT_BONUS)
    const settled = isOwn ? this.#open() : this.#holdBack(this.#held.length)
    this.#isOpen = false
    return settled
  }

  #isOwn(speech: readonly Uint8Array[], bonus = 0): boolean {
    this.#wasOwn = this.#judge.likeness(toFloats(speech)) + bonus >= this.#leastLikeness
    return this.#wasOwn
  }

  #open(): readonly Uint8Array[] {
    this.#isOpen = true
    this.#hasPassed = true
    this.#heldLead = 0
    return this.#held.splice(0)
  }

  #holdBack(count: number): readonly Uint8Array[] {
    this.#hasHeldBack = true
    this.#heldLead = 0
    return this.#held.splice(0, count).map(({ length }) => new Uint8Array(length))
  }
}

export function joinBytes(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const all = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0))
  let place = 0
  for (const part of parts) {
    all.set(part, place)
    place += part.length
  }
  return all
}

/** Samples from -1 to 1. */
export function toFloats(pcm: readonly Uint8Array[]): Float32Array {
  const bytes = joinBytes(pcm)
  const samples = new DataView(bytes.buffer)
  return Float32Array.from({ length: Math.floor(bytes.length / 2) }, (_, at) => samples.getInt16(at * 2, true) / 32_768)
}
