/**
 * "PROTOCOL_ERROR": what the service sent, or what is to be sent, breaks a rule. "BAD_RESPONSE": an answer lacks something
 * or is too long. "REFUSED": the service says no, and nothing was done. "LOGIN_EXPIRED": it wants a new login first.
 */
export type WechatIlinkErrorCode = 'PROTOCOL_ERROR' | 'BAD_RESPONSE' | 'HTTP_ERROR' | 'REFUSED' | 'LOGIN_EXPIRED'

export class WechatIlinkError extends Error {
  override readonly name = 'WechatIlinkError'
  readonly code: WechatIlinkErrorCode
  /** The same request may succeed later. */
  readonly retryable: boolean

  constructor(code: WechatIlinkErrorCode, message: string, retryable = false, options?: ErrorOptions) {
    super(message, options)
    this.code = code
    this.retryable = retryable
  }
}
