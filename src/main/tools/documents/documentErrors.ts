/**
 * Gives the failures of the document tools a fixed code and a hint beside the message, so that
 * `call` in index.ts can turn a thrown error into a result the agent can act on.
 */
export type DocsErrorCode =
  | 'NO_SESSION_CONTEXT'
  | 'FILE_EXISTS'
  | 'NOT_A_FILE'
  | 'FILE_TOO_LARGE'
  | 'PATH_NOT_ALLOWED'
  | 'ATOMIC_PUBLISH_UNSUPPORTED'
  | 'PLANNING'
  | 'PERMISSION_DENIED'

export const FILE_EXISTS_HINT =
  'If it is to be replaced, call again with overwrite: true. Else choose another name, with a date or a number perhaps.'

/** The hint tells the agent what to do next. */
export class DocsPathError extends Error {
  override readonly name = 'DocsPathError'
  readonly code: DocsErrorCode
  readonly hint: string
  constructor(code: DocsErrorCode, message: string, hint: string) {
    super(message)
    this.code = code
    this.hint = hint
  }
}
