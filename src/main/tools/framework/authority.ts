import type { TurnRights } from '@marnu/maker-shared/authority'
import { OwnerScopeSupersededError, type OwnerWork } from '../../foundation/ownerWork'
import { errorPayload } from './toolPayloads'
import type { ToolCaller, ToolResult } from './types'

/** How far the turn goes that runs in a session; nothing when none does. */
export type ReadTurnRights = (sessionId: string) => TurnRights | undefined

interface Refused {
  readonly ok: false
  readonly errorCode: string
  readonly message: string
}
type Verdict = { readonly ok: true } | Refused

export interface ToolCallAuthorizer {
  /** Whether this session may call tools that act on the app, or one that is only of the session itself. */
  authorizeCall(sessionId: string | undefined, isOfCaller?: boolean): Promise<Verdict>
}

const refuse = (errorCode: string, message: string): Refused => ({ ok: false, errorCode, message })

export function createTaskToolCallAuthorizer(
  captureOwner: () => OwnerWork,
  rightsOf: ReadTurnRights,
): ToolCallAuthorizer {
  return {
    async authorizeCall(sessionId, isOfCaller = false) {
      if (!sessionId) return refuse('CAPABILITY_NOT_AVAILABLE', 'It is not known which session calls.')
      const { reach, trust } = rightsOf(sessionId) ?? {}
      if (reach === 'words') return refuse('PERMISSION_DENIED', 'Tools are turned off for this answer.')
      if (trust === 'others' && !isOfCaller) {
        return refuse('PERMISSION_DENIED', 'Others read this answer: it reaches nothing but this conversation.')
      }
      let owner: OwnerWork
      let row: { readonly status: string } | undefined
      try {
        owner = captureOwner()
        row = await owner.db.queryOne<{ status: string }>('SELECT status FROM sessions WHERE id = ?', [sessionId])
      } catch (error) {
        if (error instanceof OwnerScopeSupersededError)
          return refuse('OWNER_SCOPE_CHANGED', 'The account is just being changed. Try again.')
        return refuse('HOST_NOT_READY', 'The data of the session is not ready yet.')
      }
      if (!owner.isCurrent()) return refuse('OWNER_SCOPE_CHANGED', 'The account is just being changed. Try again.')
      if (row?.status !== 'active' && row?.status !== 'archived') {
        return refuse('TASK_UNAVAILABLE', 'The calling session was deleted.')
      }
      return { ok: true }
    },
  }
}

/**
 * The user's browser with its logins, other programs and phones: only the user's own messages lead there, be it for a
 * look. Answers the session that calls, or why it may not.
 */
export function admitToOwnThings(
  { sessionId }: ToolCaller,
  rightsOf: ReadTurnRights,
): { readonly ok: true; readonly sessionId: string } | Refused {
  if (!sessionId) return refuse('NO_SESSION_CONTEXT', 'It is not known in which conversation this would be.')
  const { reach, trust } = rightsOf(sessionId) ?? {}
  if (reach === 'words') return refuse('PERMISSION_DENIED', 'Tools are turned off for this answer.')
  if (trust !== 'others') return { ok: true, sessionId }
  const message = "Browser, programs and phones are the user's own: nobody else's message reaches them."
  return refuse('PERMISSION_DENIED', message)
}

/** Runs the work only when the calling session may. */
export async function withToolCallAuthority(
  authorizer: ToolCallAuthorizer,
  { sessionId, isOfCaller }: { readonly sessionId: string | undefined; readonly isOfCaller: boolean | undefined },
  work: () => Promise<ToolResult>,
): Promise<ToolResult> {
  const verdict = await authorizer.authorizeCall(sessionId, isOfCaller)
  return verdict.ok ? work() : errorPayload(verdict.errorCode, verdict.message)
}
