/*
 * Walks back from an answer to the message that began its turn, gathers the usage found on the way
 * and merges it into one record. A turn start marked autoResume does not end the walk, so the
 * parts before it count too.
 */
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { buildTurnUsageDetails, normalizeTurnUsageDetails, type TurnUsageDetails } from '@marnu/maker-shared/turnUsage'
import { isTurnStart } from './timelineItems'

/**
 * What the answer to a message of the user took. An interrupted turn that went on by itself is several for the agent, and one
 * for the user.
 */
export function userTurnUsage(
  messages: readonly SessionMessage[],
  answer: SessionMessage,
): TurnUsageDetails | undefined {
  const parts: TurnUsageDetails[] = []
  // An answer that is not among the messages gives -1, so the loop is skipped and the result is
  // undefined.
  const end = messages.findLastIndex(({ clientId }) => clientId === answer.clientId)
  for (let index = end; index >= 0; index--) {
    const message = messages[index] ?? answer
    const { agentMeta = {} } = message
    const usage = normalizeTurnUsageDetails(agentMeta.turnUsageDetails)
    // Put in front, so that parts run from oldest to newest although the walk goes backwards.
    if (usage) parts.unshift(usage)
    if (isTurnStart(message) && agentMeta.autoResume !== true) break
  }
  const last = parts.at(-1)
  if (!last || parts.length === 1) return last
  // A part that lacks a figure counts as 0.
  const sum = (read: (part: TurnUsageDetails) => number | undefined) =>
    parts.reduce((total, part) => total + (read(part) ?? 0), 0)
  // Fields that are not summed or joined here come from the newest part.
  const whole = buildTurnUsageDetails({
    ...last,
    inputTokens: sum((part) => part.inputTokens),
    outputTokens: sum((part) => part.outputTokens),
    cacheReadTokens: sum((part) => part.cacheReadTokens),
    cacheCreateTokens: sum((part) => part.cacheCreateTokens),
    durationMs: sum((part) => part.durationMs),
    turnDurationMs: sum((part) => part.turnDurationMs ?? part.durationMs),
    models: parts.flatMap(({ model, models = [] }) => [...models, ...(model ? [model] : [])]),
    perModelCost: parts.flatMap(({ perModelCost = [] }) => perModelCost),
    unpricedModels: parts.flatMap(({ unpricedModels = [] }) => unpricedModels),
  })
  return whole ?? last
}
