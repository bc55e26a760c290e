/*
 * Waits for a session to get ready and sorts a failure into one of two error types, which is
 * thrown once the session's close has finished.
 */
import { AgentNotAuthenticatedError, type AgentSessionHandle, AgentStartupStoppedError } from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import { untilAborted } from '../../foundation/untilAborted'

/** A session that can't begin, or whose start was stopped, is closed again. */
export async function prepareSession(
  session: Pick<AgentSessionHandle, 'close'> & { prepare(): Promise<void> },
  signal: AbortSignal | undefined,
): Promise<void> {
  try {
    await untilAborted(session.prepare(), signal)
  } catch (error) {
    await session.close({ reason: 'start-failed' })
    // Passed on as it is, so that a caller can still tell a missing sign-in from other failures,
    // which keep theirs as the cause.
    if (error instanceof AgentNotAuthenticatedError) throw error
    throw new AgentStartupStoppedError(errorText(error), { cause: error })
  }
}
