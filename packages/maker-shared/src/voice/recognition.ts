import type { VoiceService } from './services'

/** What belongs to a piece of sound on its way from the microphone. */
export interface AudioTrace {
  /** When its last sample was heard, and when it became bytes; both in milliseconds of the page's clock. */
  readonly capturedAt: number
  readonly convertedAt: number
  readonly chunkIndex: number
  readonly sampleRate: number
  readonly durationMs: number
}

/** The sound that a page sends: 16-bit little-endian samples of one channel at this rate. */
export const VOICE_SAMPLE_RATE = 16_000

/** Texts are always all that was understood since the run began, so that whoever shows one can replace the last. */
export type AsrEvent =
  | { readonly type: 'connected'; readonly at: number }
  /** Its last words can still change. */
  | { readonly type: 'partial'; readonly text: string; readonly at: number }
  /** All that was understood is confirmed. */
  | { readonly type: 'stable'; readonly text: string; readonly at: number }
  /** The line is cut. What is said waits for the next one. */
  | { readonly type: 'disconnected'; readonly at: number }
  /** More can't wait. What has come so far goes on its way all the same. */
  | { readonly type: 'full'; readonly at: number }
  /** Nobody listens any more, and nobody will. */
  | { readonly type: 'error'; readonly failure: VoiceFailure; readonly at: number }

/** Turns the sound of one run into text, whatever service does the work. */
export interface AsrProvider {
  /** Resolves when the service listens. Sound can come before; it waits. Fails with a `VoiceFailureError`. */
  start(): Promise<void>
  /** Never blocks. */
  appendAudio(chunk: Uint8Array, trace: AudioTrace): void
  /** Resolves when all the sound so far is text; fails when the service won't tell any more. */
  flushAudio(): Promise<void>
  stop(): void
  onEvent(listener: (event: AsrEvent) => void): () => void
}

export const VOICE_FAILURE_REASONS = [
  'key',
  'quota',
  'address',
  'refused',
  'unreachable',
  'silent',
  'account',
  'noService',
] as const
export type VoiceFailureReason = (typeof VOICE_FAILURE_REASONS)[number]

export interface VoiceFailure {
  /** Whose it is. */
  readonly service?: VoiceService
  readonly reason: VoiceFailureReason
  /** The service's own code for it, such as "HTTP 400". Never what somebody has said. */
  readonly detail?: string
}
