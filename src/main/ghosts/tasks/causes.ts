import { narrowest, rightsOfMode, type TurnRights, UNKNOWN_TURN } from '@marnu/maker-shared/authority'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { GhostCalls, GhostSlotRequest } from '../types'
import { PluginTaskError } from './taskError'

/** On whose behalf a plug-in wants something done. */
export interface TaskCause {
  readonly sessionId: string
  /** How far that goes. */
  readonly rights: TurnRights
  /** The user has clicked something of the plug-in's. */
  readonly isClick: boolean
  /** Of the tool call that the plug-in is answering. */
  readonly callId?: string
}

export interface CauseOptions {
  readonly owner: Pick<OwnerWork, 'db'>
  readonly calls: Pick<GhostCalls, 'findPending'>
  /** Of the turn that runs in a session. */
  readonly rightsOf: (sessionId: string) => TurnRights | undefined
  /** Of what was said last in a session. */
  readonly lastRightsOf: (sessionId: string) => Promise<TurnRights>
  /** The session of a click, whose token is good for one message. Fails for every other. */
  readonly sessionOfClick: (token: string, ghostKey: string) => string
}

/**
 * Reads it from a message: the tool call that it names by its `callId`, or the click by its `token`. Null: the plug-in acts
 * by itself.
 */
export function createCauseReader({ owner, calls, rightsOf, lastRightsOf, sessionOfClick }: CauseOptions) {
  return async ({ ghost, message }: GhostSlotRequest): Promise<TaskCause | null> => {
    const { callId, token } = message
    if (typeof token === 'string') {
      const sessionId = sessionOfClick(token, ghost.key)
      const row = await owner.db.queryOne<{ readonly mode: string }>(
        'SELECT permission_mode AS mode FROM sessions WHERE id = ?',
        [sessionId],
      )
      // What the user has clicked may come from somebody else's turn.
      const rights = narrowest(rightsOfMode(row?.mode), await lastRightsOf(sessionId))
      return { sessionId, rights, isClick: true }
    }
    if (callId === undefined) return null
    const call = calls.findPending(ghost.key, callId)
    if (!call?.sessionId) {
      throw new PluginTaskError('INVALID_REQUEST', 'callId names no call of a session that waits for this plug-in')
    }
    const { sessionId } = call
    return { sessionId, rights: rightsOf(sessionId) ?? UNKNOWN_TURN, isClick: false, callId: call.callId }
  }
}
