/** Codes of the line itself. A device that refuses a link adds its own. */
export type DeviceLinkErrorCode =
  | 'NOT_CONNECTED'
  | 'DEVICE_OFFLINE'
  | 'LINK_NOT_OPEN'
  | 'INVOKE_TIMEOUT'
  /** The other computer's app has begun anew meanwhile. */
  | 'PEER_RESET'
  | 'BACKPRESSURE'
  | 'PAYLOAD_TOO_LARGE'
  | 'BAD_REQUEST'
  | 'VERSION_MISMATCH'

export class DeviceLinkError extends Error {
  override readonly name = 'DeviceLinkError'
  readonly code: string
  /** The other device may have got the request, and done what it asks. */
  readonly inFlight: boolean
  constructor(code: DeviceLinkErrorCode | (string & {}), message: string, { inFlight = false } = {}) {
    super(message)
    this.code = code
    this.inFlight = inFlight
  }
}
