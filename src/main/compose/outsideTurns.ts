import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { Core } from './core'
import type { Data } from './data'
import type { Sessions } from './sessions'

interface ContinuedRow {
  readonly agentKind: SessionRow['agentKind']
  readonly sdkSessionId: string | null
  /** When the last turn here ended; in a session without one, when the last message was written. */
  readonly since: number | null
}

/** Before an agent goes on, it and the user learn what was said in the conversation outside the app. */
export function connectOutsideTurns(core: Core, data: Data, { agents, sessionHost }: Sessions) {
  const { shell, userDataDir, log } = core

  async function addOutsideTurns(sessionId: string, { clientId }: QueuedAgentInput): Promise<void> {
    const owner = data.captureOwner()
    const row = await owner.db.queryOne<ContinuedRow>(
      `SELECT agent_kind AS agentKind, sdk_session_id AS sdkSessionId, coalesce(last_turn_ended_at,
         (SELECT max(created_at) FROM messages WHERE session_id = sessions.id AND client_id <> ?)) AS since
       FROM sessions WHERE id = ?`,
      [clientId, sessionId],
    )
    if (!row?.sdkSessionId) return
    const { sdkSessionId, since } = row
    const agent = fromStoredAgentKind(row.agentKind)
    const file = await agents.adapters.find(({ kind }) => kind === agent)?.findContinuedRecord?.(sdkSessionId)
    if (!file) return
    const past = await import('../agents/pastSessions')
    const tools = { userDataDir, workersDir: shell.paths.workers, storePicture: data.media.files.keep }
    // What runs in the background would end with the agent.
    const mustTell = sessionHost.getSession(sessionId)?.hasBackgroundTask() ?? false
    const continued = { sessionId, agent, sdkSessionId, file, since: since ?? 0, mustTell }
    const isNews = await past.addOutsideTurns(tools, owner, continued)
    if (isNews && !mustTell) await sessionHost.refreshWhenResting(sessionId)
  }

  return (sessionId: string, input: QueuedAgentInput): Promise<void> =>
    addOutsideTurns(sessionId, input).catch((error) =>
      log.warn('what was said outside the app is missing in a session', { sessionId, error }),
    )
}
