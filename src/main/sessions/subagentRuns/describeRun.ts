import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { SubagentRun, SubagentRunDetail } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { normalizeAgentTaskTerminalStatus, subagentSpawnResultIndicatesRunning } from '@marnu/maker-shared/subagents'
import { taskTitle } from '@marnu/maker-shared/taskTitle'
import { normalizeTurnUsageDetails } from '@marnu/maker-shared/turnUsage'
import type { DbClient } from '../../localDb'
import { parseActivity } from './activity'
import { parseCapabilities } from './runCapabilities'
import { type DescribedRun, findCall, findResult, resolveDetailRow } from './storedRuns'

/** Whether a subagent that was working when it was last heard of still does. */
export type IsWorking = (row: DescribedRun) => boolean

export function describeRun(row: DescribedRun, isWorking: IsWorking): SubagentRun {
  const { id, provider, parentToolUseId, startedAt, updatedAt } = row
  const { status = 'stopped' } = parseActivity(row.activity).at(-1) ?? {}
  // Nobody was left to note the end of one that went away with the app.
  const isLost = status === 'running' && !isWorking(row)
  const title = taskTitle('agent', undefined, inputOf(row.call))
  return { id, agentKind: provider, parentToolUseId, title, status: isLost ? 'stopped' : status, startedAt, updatedAt }
}

/** All that is known of a subagent, by the id of its run or by another of its names. */
export async function readDetail(
  db: DbClient,
  sessionId: string,
  runIdOrAlias: string,
  isWorking: IsWorking,
): Promise<SubagentRunDetail | null> {
  const row = await resolveDetailRow(db, sessionId, runIdOrAlias)
  if (!row) return readUnrecorded(db, sessionId, runIdOrAlias)
  const { call, callMeta, parentToolUseId } = row
  const result = parentToolUseId ? await findResult(db, sessionId, parentToolUseId) : undefined
  return {
    ...describeRun(row, isWorking),
    prompt: promptOf(call, callMeta),
    returnedResult: returnedBy(call, result),
    capabilities: parseCapabilities(row.capabilities),
    activity: parseActivity(row.activity),
    ...usageOf(callMeta),
  }
}

/** Its call tells the most of it. */
async function readUnrecorded(db: DbClient, sessionId: string, toolUseId: string): Promise<SubagentRunDetail | null> {
  const found = await findCall(db, sessionId, toolUseId)
  if (!found) return null
  const { id, agentKind, call, callMeta, startedAt } = found
  const result = await findResult(db, sessionId, toolUseId)
  const end = normalizeAgentTaskTerminalStatus(parseJsonRecord(callMeta)?.agentTaskStatus)
  const returnedResult = returnedBy(call, result)
  return {
    id,
    agentKind: fromStoredAgentKind(agentKind ?? 'cc'),
    parentToolUseId: toolUseId,
    title: taskTitle('agent', undefined, inputOf(call)),
    status: end ?? (returnedResult ? 'completed' : 'stopped'),
    startedAt,
    updatedAt: startedAt,
    prompt: promptOf(call, callMeta),
    returnedResult,
    capabilities: parseCapabilities('{"viewReturnedResult":true,"viewFullTranscript":true}'),
    activity: [],
    ...usageOf(callMeta),
  }
}

function usageOf(callMeta: string | null): Pick<SubagentRunDetail, 'usage'> {
  const usage = normalizeTurnUsageDetails(parseJsonRecord(callMeta)?.agentTaskUsage)
  return usage ? { usage } : {}
}

const promptOf = (call: string | null, callMeta: string | null): string =>
  textOf(inputOf(call).prompt) ?? textOf(parseJsonRecord(callMeta)?.taskPrompt) ?? ''

/** What a call answers at its start is meant for the agent. */
function returnedBy(call: string | null, result = ''): string {
  const toolName = textOf(parseJsonRecord(call)?.toolName) ?? ''
  return subagentSpawnResultIndicatesRunning(toolName, result) ? '' : result
}

/** What the call that began a subagent was given. */
function inputOf(call: string | null): JsonRecord {
  const { input } = parseJsonRecord(call) ?? {}
  return isRecord(input) ? input : {}
}
