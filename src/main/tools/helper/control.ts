import * as z from 'zod'
import { errorPayload, okPayload } from '../framework'
import type { HelperOperations, HelperRegistry } from './types'

/** How an agent acts on the sessions of others. */
export function addControlTools(registry: HelperRegistry, { steer, stopTurn }: HelperOperations): void {
  registry.register({
    name: 'steer_session',
    category: 'control',
    description:
      'Puts a word into the turn that runs in another session of this computer. It reaches the agent at the next safe moment, without waiting for the end of the turn. A session that is not working, or whose agent takes no messages while it works, refuses it. Where that session may do more than you, your message waits for the end of the turn, and what comes of it may do no more than you.',
    inputShape: { session_id: z.string().min(1), message: z.string().min(1) },
    handler: async ({ session_id, message }, caller) => {
      const { sessionId } = caller
      if (!sessionId) {
        return errorPayload('NO_SESSION_CONTEXT', '当前 MCP 调用没有绑定 session，无法记录插话来源。')
      }
      if (session_id === sessionId) return errorPayload('INVALID_ARGS', 'That is the session that you work in.')
      const answer = await steer({ ...caller, sessionId }, session_id, message)
      return answer.ok
        ? okPayload({ session_id, queued_message_id: answer.queuedMessageId, steered: !answer.waits })
        : errorPayload(answer.errorCode, answer.message)
    },
  })

  registry.register({
    name: 'stop_session_turn',
    category: 'control',
    description:
      'Stops the turn that runs in another session of this computer, gently: the tools that run come to their end first. The session itself stays as it is.',
    inputShape: { session_id: z.string().min(1) },
    handler: async ({ session_id }, { sessionId }) => {
      if (session_id === sessionId) return errorPayload('INVALID_ARGS', 'That is the session that you work in.')
      const answer = await stopTurn(session_id)
      return answer.ok
        ? okPayload({ session_id, status: answer.status })
        : errorPayload(answer.errorCode, answer.message)
    },
  })
}
