import type { Logger } from '../../foundation/types'
import { findLastKnownId } from './historyPlaces'
import { type HistoryRow, isSpoken, kindOf, type StoredConversation } from './historyRows'
import type { HistoryDeps, RecordCopy } from './types'

/**
 * A copy of the agent's record that ends where the rows end at this place. Undefined when there can't be one; then the agent
 * is told in words what came before.
 */
export async function copyRecord(
  { host, logger }: Pick<HistoryDeps, 'host' | 'logger'>,
  conversation: StoredConversation,
  rows: readonly HistoryRow[],
  place: number,
): Promise<RecordCopy | undefined> {
  if (!rows.slice(0, place).some(isSpoken)) return { sdkSessionId: null }
  const { sdkSessionId, workingDir, model, providerId } = conversation
  const lastMessageId = findLastKnownId(rows, place)
  if (!sdkSessionId || !lastMessageId) return undefined
  const agentKind = kindOf(conversation)
  try {
    return await host
      .requireAgent(agentKind)
      .forkConversation?.({ sdkSessionId, lastMessageId, workingDir, model, providerId })
  } catch (error) {
    logger.warn("the agent's record could not be copied", { agentKind, sdkSessionId, lastMessageId, error })
    return undefined
  }
}

export async function discardCopy(copy: RecordCopy | undefined, logger: Logger): Promise<void> {
  await copy?.discard?.().catch((error) => logger.info('a copy that nobody needs stayed behind', { error }))
}
