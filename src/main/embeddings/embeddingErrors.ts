export type EmbeddingErrorCode =
  | 'SERVER_ERROR'
  | 'INVALID_MODEL'
  /** The key is refused. */
  | 'UNAUTHORIZED'
  /** What was sent can't be embedded. */
  | 'INVALID_INPUT'

export class EmbeddingError extends Error {
  override readonly name = 'EmbeddingError'
  constructor(
    message: string,
    readonly code: EmbeddingErrorCode,
  ) {
    super(message)
  }
}
