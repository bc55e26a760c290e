import type { JsonObject } from '../types'
import {
  stripEmptyAssistantMessagesFromBody,
  stripEmptyTextFromBody,
  stripEmptyThinkingFromBody,
} from './anthropic/emptyBlocks'
import { withoutSystemMessages } from './anthropic/systemMessages'
import { dedupeDuplicateToolUseIdsFromBody, repairToolExchangeAdjacencyFromBody } from './anthropic/toolExchanges'
import { deepDeleteToolUseProviderSpecificFields } from './anthropic/toolFields'
import { editRawBody } from './rawBody'
import type { RecoveryRule } from './recoveryRules'

/**
 * Answers of one service can hold what the next one refuses to find in a conversation, and an interrupted turn leaves
 * calls without results. Each refusal names what it means.
 */
export const createMessagesHistoryRules = (): RecoveryRule[] => [
  rule('empty_text', /text content blocks must/i, stripEmptyTextFromBody),
  rule('empty_messages', /must have non-empty content/i, stripEmptyAssistantMessagesFromBody),
  rule('empty_thinking', /thinking.{0,80}(must contain|field required)/is, stripEmptyThinkingFromBody),
  rule('duplicate_tool_use_ids', /tool_use.{0,5} ids must be unique/i, dedupeDuplicateToolUseIdsFromBody),
  rule('tool_exchange', /without .?tool_result|unexpected .?tool_use_id/i, repairToolExchangeAdjacencyFromBody),
  rule('system_messages', /\brole\b.{0,80}(user|assistant|system)/is, (raw) => editRawBody(raw, withoutSystemMessages)),
  rule('tool_use_fields', /provider_specific_fields/, (raw) => editRawBody(raw, withoutProviderFields)),
]

const rule = (id: string, refusal: RegExp, strip: RecoveryRule['strip']): RecoveryRule => ({
  id,
  matches: (text) => refusal.test(text),
  strip,
})

function withoutProviderFields(body: JsonObject): JsonObject | undefined {
  const copy = structuredClone(body)
  return deepDeleteToolUseProviderSpecificFields(copy) ? copy : undefined
}
