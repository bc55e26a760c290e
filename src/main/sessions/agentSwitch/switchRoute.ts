/*
 * Translates between a session's row and the route that says which agent runs it, with which model
 * and permissions, and in which of the agent's own conversations. Reading turns the stored forms
 * into the shared ones, and writing turns them back, updates the row and then pushes the change to
 * the owner. Where the agent works is only read here; a write leaves it alone.
 */
import {
  type AgentKind,
  fromStoredAgentKind,
  type StoredAgentKind,
  toStoredAgentKind,
} from '@marnu/maker-shared/agentKinds'
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'

/** Who runs a session, and how. */
export interface SessionRoute {
  readonly agentKind: AgentKind
  readonly model: string
  readonly providerId: string | null
  readonly effort: string | null
  readonly fastMode: boolean
  readonly permissionMode: string
  /** The agent's own id of the conversation. */
  readonly sdkSessionId: string | null
  readonly contextTokens: number
  readonly contextWindow: number
}

export interface RoutedSession {
  readonly route: SessionRoute
  /** Its agent works on another computer. */
  readonly isElsewhere: boolean
}

interface RouteColumns extends Omit<SessionRoute, 'agentKind' | 'fastMode' | 'model'> {
  readonly agentKind: StoredAgentKind
  readonly model: string | null
  readonly fastMode: 0 | 1
  readonly isElsewhere: 0 | 1
}

/**
 * Null stands both for an unknown id and for a session marked as deleted.
 */
export async function readRoute({ db }: OwnerWork, sessionId: string): Promise<RoutedSession | null> {
  const row = await db.queryOne<RouteColumns>(
    `SELECT agent_kind AS agentKind, model, provider_id AS providerId, effort, fast_mode AS fastMode,
       permission_mode AS permissionMode, sdk_session_id AS sdkSessionId, context_tokens AS contextTokens,
       context_window AS contextWindow, (remote_host_id IS NOT NULL OR agent_device_id IS NOT NULL) AS isElsewhere
     FROM sessions WHERE id = ? AND status <> 'deleted'`,
    [sessionId],
  )
  if (!row) return null
  // What differs between row and route is taken out here and the rest is copied as it is. An empty
  // effort is read as null, and the write stores null as an empty string again.
  const { isElsewhere, agentKind, model, effort, fastMode, ...rest } = row
  return {
    route: {
      ...rest,
      agentKind: fromStoredAgentKind(agentKind),
      model: model ?? '',
      effort: effort || null,
      fastMode: fastMode === 1,
    },
    isElsewhere: isElsewhere === 1,
  }
}

/**
 * Replaces all nine columns at once, so the caller has to pass a complete route; a null
 * conversation id clears the stored one.
 */
export async function writeRoute(owner: OwnerWork, sessionId: string, route: SessionRoute): Promise<void> {
  const { model, providerId, effort, permissionMode, sdkSessionId, contextTokens, contextWindow } = route
  const agentKind = toStoredAgentKind(route.agentKind)
  await repeatAfterLoss(() =>
    owner.db.exec(
      `UPDATE sessions SET agent_kind = ?, model = ?, provider_id = ?, effort = ?, fast_mode = ?, permission_mode = ?,
         sdk_session_id = ?, context_tokens = ?, context_window = ?
       WHERE id = ?`,
      [
        ...[agentKind, model, providerId, effort ?? '', Number(route.fastMode), permissionMode],
        ...[sdkSessionId, contextTokens, contextWindow, sessionId],
      ],
    ),
  )
  // The patch carries the stored form of the agent's kind, which must come after the spread to
  // replace the route's own.
  owner.push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch: { ...route, agentKind } })
}
