export type SessionErrorCode =
  /** A turn runs, begins or is being stopped: try again later. */
  | 'SESSION_RUNNING'
  /** This live session is over: ask the host for a new one. */
  | 'SESSION_NOT_ACTIVE'
  /** The agent ended before it took the input. */
  | 'agent_process_ended'

export class SessionError extends Error {
  override readonly name = 'SessionError'
  constructor(
    readonly code: SessionErrorCode,
    message: string,
  ) {
    super(message)
  }
}

export function sessionRunning(detail = 'a turn of this session is still running'): SessionError {
  return new SessionError('SESSION_RUNNING', `SESSION_RUNNING: ${detail}`)
}
