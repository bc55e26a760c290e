/** Whether only the user's own voice can count. */
export interface SpeakerFilterStatus {
  /** Of the models by which voices are told apart. */
  readonly models: 'missing' | 'downloading' | 'ready'
  /** In bytes. */
  readonly downloaded: number
  readonly size: number
  /** The last download has failed. */
  readonly hasFailed: boolean
  /** The user's voice is known. */
  readonly isLearned: boolean
}

export type EnrollmentResult = { readonly ok: true } | { readonly ok: false; readonly reason: 'tooLittle' | 'failed' }

export const VOICE_SPEAKER_ENROLLMENT_CLIP_COUNT = 3
/** Ten seconds. */
export const MAX_CLIP_BYTES = 320_000
