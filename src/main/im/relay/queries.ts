/*
 * Answers a question of the relay about folders, models or sessions, or begins a session, by
 * passing it to reach or modelsOf. Whatever throws on the way becomes an answer with ok false, so
 * the relay hears back under the same queryId.
 */
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { QueryRequest, QueryResponse } from '@marnu/slack-hook-protocol/tasks'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { Reach } from './reach'

/** Models that sessions of an agent can begin with. */
export type ModelsOf = (
  agentKind: AgentKind,
) => readonly { readonly id: string; readonly name: string; readonly providerId: string }[]

interface QueryDeps {
  readonly reach: Reach
  readonly modelsOf: ModelsOf
  readonly log: Logger
}

/** What somebody in the chat can choose from on this computer. Paths are never told. */
export async function answerQuery(query: QueryRequest, { reach, modelsOf, log }: QueryDeps): Promise<QueryResponse> {
  const { queryId, kind } = query
  const about = { queryId, kind, ok: true, error: null }
  try {
    switch (query.kind) {
      case 'workspaces':
        return { ...about, workspaces: reach.workspaces() }
      case 'models':
        // Agents without a model are left out, and providerId is not passed on.
        return {
          ...about,
          agents: AGENT_KINDS.map((agentKind) => ({
            agentKind,
            models: modelsOf(agentKind).map(({ id, name }) => ({ id, name })),
          })).filter(({ models }) => models.length),
        }
      case 'sessions':
        return { ...about, sessions: await reach.recentSessions() }
      case 'session-new': {
        const { workspace } = query.sessionNew
        // Must come before begin, which would take an unknown name for a conversation without a
        // folder and create a session for it.
        if (!reach.isKnown(workspace)) return { ...about, ok: false, error: 'unknown-workspace' }
        return { ...about, sessionId: await reach.begin(query.sessionNew) }
      }
    }
  } catch (error) {
    // The cause goes to the log; the relay is told just 'unavailable'.
    log.warn('a question of the relay has no answer', { kind, error: errorText(error) })
    return { ...about, ok: false, error: 'unavailable' }
  }
}
