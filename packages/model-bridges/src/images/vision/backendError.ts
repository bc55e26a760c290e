/**
 * Carries a fixed code beside the message, so that callers can tell failures apart without parsing
 * text.
 */
export type VisionBackendErrorCode = 'unsupported-image' | 'unavailable' | 'unsupported-auth'

export class VisionBackendError extends Error {
  override readonly name = 'VisionBackendError'

  constructor(
    readonly code: VisionBackendErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}
