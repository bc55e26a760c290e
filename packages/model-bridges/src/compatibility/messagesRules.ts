import type { JsonObject } from '../types'
import {
  stripEmptyAssistantMessagesFromBody,
  stripEmptyTextFromBody,
  stripEmptyThinkingFromBody,
  stripThinkingFromBody,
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
  rule('foreign_thinking', /invalid .{0,3}signature.{0,10} in .{0,3}thinking/is, stripThinkingFromBody),
  // Some models want a turn to begin with the thinking that had to go; they go on without any.
  rule('missing_thinking', /expected .{0,3}thinking.{0,60}but found/is, (raw) => editRawBody(raw, withoutThinkingMode)),
  rule('tool_use_fields', /provider_specific_fields/, (raw) => editRawBody(raw, withoutProviderFields)),
]

const rule = (id: string, refusal: RegExp, strip: RecoveryRule['strip']): RecoveryRule => ({
  id,
  matches: (text) => refusal.test(text),
  strip,
})

function withoutThinkingMode({ thinking, ...body }: JsonObject): JsonObject | undefined {
  return thinking === undefined ? undefined : body
}

function withoutProviderFields(body: JsonObject): JsonObject | undefined {
  const copy = structuredClone(body)
  return deepDeleteToolUseProviderSpecificFields(copy) ? copy : undefined
}
