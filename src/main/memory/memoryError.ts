/**
 * Gives each refusal of the memory a code to branch on beside a text to show. The message joins
 * both, as in "memory:not-found …", while callers such as translateStoreError read them
 * separately.
 */
export type MemoryErrorCode =
  | 'not-ready'
  | 'not-found'
  | 'already-exists'
  | 'version-conflict'
  | 'invalid-type'
  | 'invalid-slug'
  | 'invalid-frontmatter'
  | 'invalid-filename'
  | 'path-traversal'
  | 'title-too-long'
  | 'description-too-long'
  | 'description-has-newline'
  | 'shard-too-large'
  | 'too-many-shards'
  | 'io-error'

export class MemoryError extends Error {
  override readonly name = 'MemoryError'
  readonly code: MemoryErrorCode
  /** Without the code. */
  readonly text: string

  constructor(code: MemoryErrorCode, text: string, cause?: unknown) {
    super(`memory:${code} ${text}`, { cause })
    this.code = code
    this.text = text
  }
}
