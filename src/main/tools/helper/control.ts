/*
 * Registers two tools with which an agent reaches into the running turn of another session: one
 * adds a message, the other stops the turn. Both refuse the caller's own session and pass the work
 * to the given operations, whose failures become error payloads. Stopping has one more step, since
 * the user must agree unless the target is a worker of the caller's active team.
 */
import * as z from 'zod'
import { createToolConsent, errorPayload, okPayload } from '../framework'
import type { HelperOperations, HelperRegistry } from './types'

/** How an agent acts on the sessions of others. */
export function addControlTools(registry: HelperRegistry, operations: HelperOperations): void {
  const { captureOwner, isWorking, steer, stopTurn } = operations
  const askToStop = createToolConsent(operations)

  registry.register({
    name: 'steer_session',
    category: 'control',
    description:
      'Puts a word into the turn that runs in another session of this computer. It reaches the agent at the next safe moment, without waiting for the end of the turn. A session that is not working, or whose agent takes no messages while it works, refuses it. Where that session may do more than you, your message waits for the end of the turn, and what comes of it may do no more than you.',
    inputShape: { session_id: z.string().min(1), message: z.string().min(1) },
    handler: async ({ session_id, message }, caller) => {
      const { sessionId } = caller
      // The message needs a sender, so a call without a session can't go on. After this check
      // sessionId is a string, which is why it is passed again below.
      if (!sessionId) {
        // Agents read it in these words.
        return errorPayload('NO_SESSION_CONTEXT', '当前 MCP 调用没有绑定 session，无法记录插话来源。')
      }
      if (session_id === sessionId) return errorPayload('INVALID_ARGS', 'That is the session that you work in.')
      const answer = await steer({ ...caller, sessionId }, session_id, message)
      // A message that must wait is still a success. It then comes back with steered false, and
      // the agent can tell that the running turn did not get it.
      return answer.ok
        ? okPayload({ session_id, queued_message_id: answer.queuedMessageId, steered: !answer.waits })
        : errorPayload(answer.errorCode, answer.message)
    },
  })

  registry.register({
    name: 'stop_session_turn',
    category: 'control',
    description:
      'Stops the turn that runs in another session of this computer, gently: the tools that run come to their end first. The session itself stays as it is. Unless it is a worker of yours, the user is asked first.',
    inputShape: { session_id: z.string().min(1) },
    handler: async ({ session_id }, caller) => {
      const { sessionId } = caller
      if (session_id === sessionId) return errorPayload('INVALID_ARGS', 'That is the session that you work in.')
      // Checked before the consent, so that the user isn't asked about a session that has nothing
      // to stop.
      if (!isWorking(session_id)) return errorPayload('SESSION_NOT_RUNNING', 'That session is not working now.')
      // One query brings the title for the question and whether the session is a worker of this
      // caller. The team must be active: a worker of an ended team counts as any other session.
      const target = await captureOwner().db.queryOne<{ title: string | null; isOwnWorker: 0 | 1 }>(
        `SELECT title, EXISTS (SELECT 1 FROM orca_workers JOIN orca_teams ON orca_teams.id = team_id
           WHERE session_id = sessions.id AND lead_session_id = ? AND orca_teams.status = 'active') AS isOwnWorker
         FROM sessions WHERE id = ?`,
        [sessionId ?? '', session_id],
      )
      // An id without a row also lands here, so it can't slip past the question. A refusal ends
      // the call before stopTurn.
      if (!target?.isOwnWorker) {
        const input = { session: target?.title ?? '', session_id }
        const refusal = await askToStop(caller, { toolName: 'stop_session_turn', input })
        if (refusal) return errorPayload(refusal.code, refusal.message)
      }
      const answer = await stopTurn(session_id)
      return answer.ok
        ? okPayload({ session_id, status: answer.status })
        : errorPayload(answer.errorCode, answer.message)
    },
  })
}
