import type { JsonRecord } from '@marnu/maker-shared/records'
import type { VoiceFailure } from '@marnu/maker-shared/voice/recognition'

/** How one service is spoken with over a web socket. Sound goes there in parts, each ended by a commit of ours. */
export interface AsrProtocol {
  readonly url: string
  readonly headers: Readonly<Record<string, string>>
  /** What the service wants to hear. */
  readonly sampleRate: number
  /** Tells, once the line stands, what is to come. */
  readonly greeting?: JsonRecord
  append(pcm: Uint8Array): JsonRecord
  /** Ends a part. Its text becomes final soon. */
  commit(): JsonRecord
  /** Undefined for what needs no answer. */
  read(message: JsonRecord): AsrNews | undefined
}

/** A service that names the parts does so in all that it says of them. */
export type AsrNews =
  | { readonly kind: 'ready' }
  | { readonly kind: 'named'; readonly partId: string }
  /** More of a part, or all that is known of it. */
  | { readonly kind: 'more' | 'sofar' | 'final'; readonly text: string; readonly partId?: string }
  /** Some are no reason to end a line that stands. */
  | { readonly kind: 'failure'; readonly failure: AsrFailure; readonly isHarmless?: boolean }

export interface AsrFailure extends VoiceFailure {
  /** Another try can go better. */
  readonly isPassing?: boolean
}

/** Why nobody listens. Its text holds nothing that the service has said in words. */
export class VoiceFailureError extends Error {
  override readonly name = 'VoiceFailureError'
  readonly failure: AsrFailure
  constructor(failure: AsrFailure) {
    super([failure.reason, failure.detail].filter(Boolean).join(': '))
    this.failure = failure
  }
}

/** A service's own code for a failure. What else it says could repeat what was said to it. */
export const codeOf = (value: unknown): string | undefined =>
  typeof value === 'string' && /^[\w.-]{1,60}$/.test(value) ? value : undefined
