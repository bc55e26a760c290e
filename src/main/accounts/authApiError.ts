/** An error of the account service, or of the sign-in logic in the same form. */
export class AuthApiError extends Error {
  readonly code: string
  /** The HTTP status, or 0 when no answer came. */
  readonly status: number
  constructor(code: string, status: number, message: string) {
    super(message)
    this.name = 'AuthApiError'
    this.code = code
    this.status = status
  }
}
