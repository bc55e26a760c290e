export type SshConfigErrorCode =
  | 'SSH_CONFIG_LIMIT'
  | 'SSH_CONFIG_SYNTAX'
  /** The file isn't one that Marnu has made. */
  | 'OWNERSHIP_REQUIRED'
  /** Somebody else has written the file since it was read. */
  | 'CONCURRENT_MODIFICATION'
  | 'WRITE_TOKEN_REQUIRED'
  | 'HOST_EXISTS'
  | 'HOST_NOT_FOUND'

export class SshConfigError extends Error {
  constructor(
    readonly code: SshConfigErrorCode,
    message: string,
    /** The file that it is about, where that isn't the one which was asked for. */
    readonly path?: string,
  ) {
    super(message)
    this.name = 'SshConfigError'
  }
}
