import type { JsonRecord } from '@marnu/maker-shared/records'
import type { VoiceFailure } from '@marnu/maker-shared/voice/recognition'

/** Most services speak in records, some in frames of their own. */
export type AsrMessage = JsonRecord | Uint8Array

/** How one service is spoken with over one web socket. Sound goes there in parts, each ended by a commit of ours. */
export interface AsrProtocol {
  readonly url: string
  readonly headers: Readonly<Record<string, string>>
  /** What the service wants to hear. */
  readonly sampleRate: number
  /** Tells, once the line stands, what is to come. */
  readonly greeting?: AsrMessage
  /** It listens from then on, and doesn't say so. */
  readonly isReadyAtOnce?: boolean
  /** It knows no parts: the end of one is the end of its line. */
  readonly hasOnePart?: boolean
  /** The header by which the service names the line to its own people. */
  readonly lineIdHeader?: string
  /** Undefined while the service wants more at once. */
  append(pcm: Uint8Array): AsrMessage | undefined
  /** Ends a part. Its text becomes final soon. */
  commit(): AsrMessage
  /** What a frame of its own says. */
  unpack?(frame: Uint8Array): JsonRecord | undefined
  /** Undefined for what needs no answer. */
  read(message: JsonRecord): AsrNews | undefined
}

/** A service that names the parts does so in all that it says of them. */
export type AsrNews =
  | { readonly kind: 'ready' }
  | PartNews
  /** Some are no reason to end a line that stands. */
  | { readonly kind: 'failure'; readonly failure: AsrFailure; readonly isHarmless?: boolean }

export type PartNews =
  | { readonly kind: 'named'; readonly partId: string }
  /** More of a part, all that is known of it, a beginning that won't change while the part goes on, or the whole. */
  | {
      readonly kind: 'more' | 'sofar' | 'settled' | 'final'
      readonly text: string
      readonly partId?: string
    }

export interface AsrFailure extends VoiceFailure {
  /** Another try can go better. */
  readonly isPassing?: boolean
}

/** Why nobody listens. Its text holds nothing that the service has said in words. */
export class VoiceFailureError extends Error {
  override readonly name = 'VoiceFailureError'
  readonly failure: AsrFailure
  constructor(failure: AsrFailure) {
    super([failure.service, failure.reason, failure.detail].filter(Boolean).join(': '))
    this.failure = failure
  }
}

/** A service's own code for a failure. What else it says could repeat what was said to it. */
export const codeOf = (value: unknown): string | undefined =>
  typeof value === 'string' && /^[\w.-]{1,60}$/.test(value) ? value : undefined

export const toBase64 = (pcm: Uint8Array): string =>
  Buffer.from(pcm.buffer, pcm.byteOffset, pcm.byteLength).toString('base64')
