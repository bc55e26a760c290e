/*
 * Does the work inside the helper: it turns orders into answers, either learning a profile from
 * clips or filtering sound through an `OwnVoiceGate`. A 'listen' order loads the models and sets
 * up the gate, which the 'sound' and 'finish' orders after it share. Learning and filtering use
 * the same embeddings, so that a stretch of speech can be compared with the stored profile.
 */
import { createRequire } from 'node:module'
import { VOICE_SAMPLE_RATE } from '@marnu/maker-shared/voice/recognition'
import { OwnVoiceGate, toFloats, type VoiceJudge } from './gate'

/** Where the models lie. */
export interface VoiceModels {
  /** Finds speech. */
  readonly vad: string
  /** Tells voices apart. */
  readonly embedding: string
}

/**
 * 'learn' stands alone. For filtering, 'listen' comes first, then any number of 'sound' orders,
 * then 'finish'.
 */
export type SpeakerOrder =
  | { readonly kind: 'learn'; readonly models: VoiceModels; readonly clips: readonly Uint8Array[] }
  | {
      readonly kind: 'listen'
      readonly models: VoiceModels
      readonly profile: readonly number[]
      readonly leastLikeness: number
    }
  | { readonly kind: 'sound'; readonly pcm: Uint8Array }
  | { readonly kind: 'finish' }

export type SpeakerAnswer =
  /** Null: too little was said. */
  | { readonly kind: 'learned'; readonly profile: readonly number[] | null }
  | { readonly kind: 'sound'; readonly pcm: readonly Uint8Array[] }
  | { readonly kind: 'finished'; readonly isAllHeldBack: boolean }

/** What is used of the package, which brings no types. */
interface SherpaOnnx {
  readonly Vad: new (
    config: object,
    bufferSeconds: number,
  ) => {
    acceptWaveform(samples: Float32Array): void
    isDetected(): boolean
    isEmpty(): boolean
    pop(): void
    reset(): void
  }
  readonly SpeakerEmbeddingExtractor: new (
    config: object,
  ) => {
    createStream(): {
      acceptWaveform(sound: { readonly samples: Float32Array; readonly sampleRate: number }): void
      inputFinished(): void
    }
    compute(stream: object, isExternal: boolean): Float32Array
  }
}

/**
 * The detector's window has this length, and the gate cuts its frames to the same 512 samples.
 * They have to change together.
 */
const FRAME_SAMPLES = 512
/** Of speech, in each sample of a voice. */
const LEAST_SAMPLE_MS = 1_500

/** Works on one voice: learns it, or lets only it through. */
export function createSpeakerWork(answer: (answer: SpeakerAnswer) => void): (order: SpeakerOrder) => void {
  let gate: OwnVoiceGate | undefined
  return (order) => {
    switch (order.kind) {
      case 'learn':
        answer({ kind: 'learned', profile: learn(order.models, order.clips) })
        break
      case 'listen': {
        const { isSpeech, embed } = loadModels(order.models)
        const likeness = (speech: Float32Array) => likenessOf(embed(speech), order.profile)
        gate = new OwnVoiceGate({ isSpeech, likeness } satisfies VoiceJudge, order.leastLikeness)
        break
      }
      case 'sound': {
        // Before a 'listen' order there is no gate, and the sound goes back as it came.
        const pcm = gate?.take(order.pcm) ?? [order.pcm]
        // The gate gives nothing while it holds speech or has no full frame yet. That sound
        // follows in a later answer.
        if (pcm.length) answer({ kind: 'sound', pcm })
        break
      }
      case 'finish':
        // The rest has to go out before 'finished', after which the receiver ignores all sound.
        // `isAllHeldBack` is also read only after `gate.finish()`, since speech still held is
        // judged there.
        answer({ kind: 'sound', pcm: gate?.finish() ?? [] })
        answer({ kind: 'finished', isAllHeldBack: gate?.isAllHeldBack ?? false })
    }
  }
}

function learn(models: VoiceModels, clips: readonly Uint8Array[]): readonly number[] | null {
  const embeddings: Float32Array[] = []
  const { isSpeech, embed, forget } = loadModels(models)
  for (const clip of clips) {
    forget()
    const samples = toFloats([clip])
    const speech: number[] = []
    for (let at = 0; at + FRAME_SAMPLES <= samples.length; at += FRAME_SAMPLES) {
      const frame = samples.subarray(at, at + FRAME_SAMPLES)
      if (isSpeech(frame)) speech.push(...frame)
    }
    // At 16,000 samples a second this asks for 24,000, which takes 47 frames of speech. One clip
    // with less ends the learning for all.
    if (speech.length < (LEAST_SAMPLE_MS * VOICE_SAMPLE_RATE) / 1000) return null
    // Brought to length 1, each clip weighs the same in the sum.
    embeddings.push(unit(embed(Float32Array.from(speech))))
  }
  const [first = new Float32Array(0)] = embeddings
  // The sum isn't divided, as only its direction matters to `likenessOf`: [1, 0] and [0, 1] give
  // [1, 1], which is about 0.71 like either. The spread makes a plain array, which stays an array
  // in JSON.
  return [...first.map((_, place) => embeddings.reduce((sum, one) => sum + (one[place] ?? 0), 0))]
}

function loadModels({ vad: vadFile, embedding }: VoiceModels) {
  const sherpa = createRequire(import.meta.url)('sherpa-onnx-node') as SherpaOnnx
  const sileroVad = { model: vadFile, threshold: 0.5, minSilenceDuration: 0.5, minSpeechDuration: 0.1 }
  const shared = { numThreads: 1, debug: false, provider: 'cpu' }
  const vad = new sherpa.Vad(
    { sileroVad: { ...sileroVad, windowSize: FRAME_SAMPLES }, sampleRate: VOICE_SAMPLE_RATE, ...shared },
    30,
  )
  const extractor = new sherpa.SpeakerEmbeddingExtractor({ model: embedding, ...shared })
  return {
    isSpeech(frame: Float32Array): boolean {
      vad.acceptWaveform(frame)
      // Only the present state is asked for, so finished stretches of speech are dropped instead
      // of piling up in the detector.
      while (!vad.isEmpty()) vad.pop()
      return vad.isDetected()
    },
    /** What comes next has nothing to do with what was heard before. */
    forget: () => vad.reset(),
    embed(samples: Float32Array): Float32Array {
      const stream = extractor.createStream()
      stream.acceptWaveform({ samples, sampleRate: VOICE_SAMPLE_RATE })
      stream.inputFinished()
      return extractor.compute(stream, false)
    },
  }
}

/** The cosine of the angle between them. */
function likenessOf(one: ArrayLike<number>, other: ArrayLike<number>): number {
  const dot = (a: ArrayLike<number>, b: ArrayLike<number>) =>
    Array.from(a).reduce((sum, value, place) => sum + value * (b[place] ?? 0), 0)
  // The lengths cancel out: [3, 4] and [4, 3] give 24 / 25 = 0.96. If one is all zeros, the
  // divisor becomes 1 and the result 0 rather than NaN.
  return dot(one, other) / (Math.sqrt(dot(one, one) * dot(other, other)) || 1)
}

/**
 * [3, 4] has length 5 and becomes [0.6, 0.8]. A vector of zeros stays as it is.
 */
function unit(vector: Float32Array): Float32Array {
  const length = Math.hypot(...vector) || 1
  return vector.map((value) => value / length)
}
