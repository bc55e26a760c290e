import type { SessionHost } from '../../engine'
import type { Logger } from '../../foundation/types'
import { type HistoryRow, isSpoken, kindOf, type StoredConversation } from './historyRows'
import { findLastKnownId } from './places'
import type { CopiedConversation } from './types'

/** Nothing was said before the place: there is nothing to copy, and nothing to tell. */
export const NEW_RECORD = { sdkSessionId: null }

/**
 * A copy of the agent's record that ends where the rows end at this place. Undefined when there can't be one; then the agent
 * is told in words what came before.
 */
export async function copyRecord(
  { host, logger }: { readonly host: Pick<SessionHost, 'requireAgent'>; readonly logger: Logger },
  conversation: StoredConversation,
  rows: readonly HistoryRow[],
  place: number,
): Promise<CopiedConversation | typeof NEW_RECORD | undefined> {
  if (!rows.slice(0, place).some(isSpoken)) return NEW_RECORD
  const { sdkSessionId, workingDir, model, providerId } = conversation
  const lastMessageId = findLastKnownId(rows, place)
  if (!sdkSessionId || !lastMessageId) return undefined
  const agent = host.requireAgent(kindOf(conversation))
  try {
    return await agent.forkConversation?.({ sdkSessionId, lastMessageId, workingDir, model, providerId })
  } catch (error) {
    logger.warn("the agent's record could not be copied", { agent: agent.kind, sdkSessionId, lastMessageId, error })
    return undefined
  }
}

export async function discardCopy(
  copy: CopiedConversation | typeof NEW_RECORD | undefined,
  logger: Logger,
): Promise<void> {
  if (!copy || !('discard' in copy)) return
  await copy.discard?.().catch((error) => logger.info('a copy that nobody needs stayed behind', { error }))
}
