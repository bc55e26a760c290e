import { AGENT_KINDS, type AgentKind, parseAgentKind } from '@marnu/maker-shared/agentKinds'
import type { SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import { errorText } from '../foundation/errorCode'
import type { OwnerWork } from '../foundation/ownerWork'
import type { Logger } from '../foundation/types'
import { IS_LISTED } from '../sessions'

/** An agent and the model with which it answers. */
export type HelpAgent = Pick<SessionCreateOptions, 'agentKind' | 'model' | 'providerId' | 'effort'>

/** With whom the user has worked last; null for nobody. */
export async function getMostRecentSessionAgent(
  owner: Pick<OwnerWork, 'db'>,
  log: Pick<Logger, 'debug'>,
): Promise<AgentKind | null> {
  try {
    const row = await owner.db.queryOne<{ readonly agentKind: string }>(
      `SELECT agent_kind AS agentKind FROM sessions
       WHERE status <> 'deleted' AND ${IS_LISTED} ORDER BY updated_at DESC LIMIT 1`,
    )
    return row ? parseAgentKind(row.agentKind) : null
  } catch (error) {
    log.debug('help recent-agent probe failed', { error: errorText(error) })
    return null
  }
}

/** The first agent for which somebody serves a model, the preferred one before all others. */
export async function pickHelpAgent(
  available: readonly AgentKind[],
  preferred: AgentKind | null,
  findModel: (kind: AgentKind) => Promise<Omit<HelpAgent, 'agentKind'> | null>,
  log: Pick<Logger, 'debug'>,
): Promise<HelpAgent | null> {
  for (const agentKind of new Set([...(preferred ? [preferred] : []), ...AGENT_KINDS])) {
    if (!available.includes(agentKind)) continue
    try {
      const found = await findModel(agentKind)
      if (found) return { agentKind, ...found }
    } catch (error) {
      log.debug('help auth probe failed', { agentKind, error: errorText(error) })
    }
  }
  return null
}
