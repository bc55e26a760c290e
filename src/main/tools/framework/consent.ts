import { randomUUID } from 'node:crypto'
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { SessionRecords } from '../../sessions'
import type { ReadTurnRights } from './authority'
import type { ToolCaller } from './types'

export interface ConsentDeps {
  readonly captureOwner: CaptureOwner
  readonly questions: Pick<SessionRecords['questions'], 'ask' | 'dismiss'>
  readonly rightsOf: ReadTurnRights
}

type Question = Pick<PermissionRequest, 'toolName' | 'input' | 'metadata' | 'suggestions'>

/** What a session may do just now. Agents ask nothing before a tool of the app, so such a tool looks here itself. */
export interface ToolConsent {
  rightsOf(caller: ToolCaller): Promise<{ readonly mode: string | undefined; readonly isPlanning: boolean }>
  /** Asks in the caller's conversation. The question goes with the call. */
  ask(caller: ToolCaller, question: Question, signal?: AbortSignal): Promise<'once' | 'always' | 'refused'>
}

export function createToolConsent({ captureOwner, questions, rightsOf }: ConsentDeps): ToolConsent {
  return {
    async rightsOf({ sessionId }) {
      if (!sessionId) return { mode: undefined, isPlanning: false }
      const stored = await captureOwner().db.queryOne<{ mode: string; planning: number }>(
        'SELECT permission_mode AS mode, plan_mode_enabled AS planning FROM sessions WHERE id = ?',
        [sessionId],
      )
      const { reach = stored?.mode } = rightsOf(sessionId) ?? {}
      return { mode: reach === 'words' ? 'ask' : reach, isPlanning: stored?.planning === 1 }
    },
    async ask({ sessionId }, question, signal) {
      if (!sessionId || signal?.aborted) return 'refused'
      const requestId = randomUUID()
      const withdraw = () => questions.dismiss(sessionId, requestId, 'server_request_resolved')
      signal?.addEventListener('abort', withdraw, { once: true })
      try {
        const decision = await questions.ask(sessionId, { kind: 'permission', requestId, ...question })
        if (decision.kind !== 'permission' || decision.behavior !== 'allow') return 'refused'
        return decision.permissionUpdates?.length ? 'always' : 'once'
      } finally {
        signal?.removeEventListener('abort', withdraw)
      }
    },
  }
}
