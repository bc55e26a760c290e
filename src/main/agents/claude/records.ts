import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import { type ModelUse, requestUse, type UsageByModel } from '@marnu/maker-shared/modelUse'
import { isRecord } from '@marnu/maker-shared/records'
import type { ClaudeBlock, ClaudeMessage, ClaudeModelUsage, ClaudeRequestUsage } from './protocol'

// Plain translations of single messages.

/** Who said it, inside which subagent, and what it cost. */
export function extractAssistantMeta(message: ClaudeMessage): AgentMeta {
  const { model, stop_reason, id, usage } = message.message ?? {}
  const fields: Record<string, unknown> = {
    uuid: message.uuid,
    sdkSessionId: message.session_id,
    parentUuid: message.parent_tool_use_id || undefined,
    transcriptParentUuid: message.parentUuid || message.parent_uuid || undefined,
    model,
    stopReason: stop_reason ?? undefined,
    requestId: id,
    usage: usage && requestUsage(usage),
  }
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
}

function requestUsage(usage: ClaudeRequestUsage) {
  return {
    inputTokens: usage.input_tokens,
    outputTokens: usage.output_tokens,
    cacheReadInputTokens: usage.cache_read_input_tokens,
    cacheCreationInputTokens: usage.cache_creation_input_tokens,
  }
}

/** What a request put into the context window. */
export function contextTokens(usage: ClaudeRequestUsage): number {
  const { input_tokens = 0, output_tokens = 0, cache_read_input_tokens, cache_creation_input_tokens } = usage
  return input_tokens + output_tokens + (cache_read_input_tokens ?? 0) + (cache_creation_input_tokens ?? 0)
}

export interface ToolResultText {
  readonly toolUseId: string
  readonly fullText: string
  readonly isError: boolean
}

export function readToolResultText({ type, tool_use_id, content, is_error }: ClaudeBlock): ToolResultText | undefined {
  if (type !== 'tool_result' || !tool_use_id) return undefined
  const texts = Array.isArray(content)
    ? (content as readonly ClaudeBlock[]).flatMap((item) => (item.type === 'text' ? (item.text ?? '') : []))
    : [typeof content === 'string' ? content : '']
  return { toolUseId: tool_use_id, fullText: withoutWrapping(texts.join('\n')), isError: is_error === true }
}

/** Claude Code marks errors and shortened outputs for the model. */
const withoutWrapping = (text: string) =>
  text.replace(/^\s*<(tool_use_error|persisted-output)>\n?([\s\S]*?)\n?<\/\1>\s*$/, '$2')

const MAX_PATCH_CHARS = 100_000

/** What an edit has changed, with the lines' places in the file; nothing for other tools. */
export function readFilePatch(result: unknown): string | undefined {
  const hunks = isRecord(result) && Array.isArray(result.structuredPatch) ? result.structuredPatch.filter(isRecord) : []
  const patch = hunks
    .map(({ oldStart, oldLines, newStart, newLines, lines }) =>
      [`@@ -${oldStart},${oldLines} +${newStart},${newLines} @@`, ...(Array.isArray(lines) ? lines : [])].join('\n'),
    )
    .join('\n')
  return patch && patch.length <= MAX_PATCH_CHARS ? patch : undefined
}

const MAX_SUMMARY = 200

/** The first line that says something. */
export function summarizeToolResult({ fullText }: ToolResultText): string {
  const line = fullText.match(/\S[^\n]*/)?.[0] ?? ''
  return line.length > MAX_SUMMARY ? `${line.slice(0, MAX_SUMMARY - 1)}…` : line
}

/** What was used since the result before, subagents included. Sums over the process also count what it resumed. */
export function readUsage(message: ClaudeMessage, mainModel: string | undefined): UsageByModel {
  const byModel = Object.entries(message.model_usage_since_last_result ?? {}).map(toModelUse)
  const since = Object.values(message.model_usage_since_last_result ?? {})
  const sum = (field: Exclude<keyof ClaudeModelUsage, 'costBasis'>) =>
    since.reduce((total, usage) => total + (usage[field] ?? 0), 0)
  const models = Object.entries(message.modelUsage ?? {})
  const isPriced = !models.some(([, { costBasis }]) => costBasis === 'unknown')
  const { input_tokens = 0, output_tokens = 0, ...cache } = message.usage ?? {}
  const used = message.model_usage_since_last_result
    ? {
        inputTokens: sum('inputTokens'),
        outputTokens: sum('outputTokens'),
        cacheReadTokens: sum('cacheReadInputTokens'),
        cacheCreationTokens: sum('cacheCreationInputTokens'),
        ...(isPriced && { costUsd: sum('costUSD') }),
        byModel,
      }
    : {
        inputTokens: input_tokens,
        outputTokens: output_tokens,
        cacheReadTokens: cache.cache_read_input_tokens ?? 0,
        cacheCreationTokens: cache.cache_creation_input_tokens ?? 0,
      }
  const [, main] = models.find(([id]) => mainModel && id.startsWith(mainModel)) ?? models[0] ?? []
  return main?.contextWindow ? { ...used, contextWindow: main.contextWindow } : used
}

/** Other makers' models Claude Code may reckon by the price of one of its own. */
function toModelUse([model, usage]: readonly [string, ClaudeModelUsage]): ModelUse {
  const { inputTokens = 0, outputTokens = 0, cacheReadInputTokens = 0, cacheCreationInputTokens = 0 } = usage
  const isPriced = usage.costBasis !== 'unknown' && /\bclaude-/.test(model)
  return {
    model,
    inputTokens,
    outputTokens,
    cacheReadTokens: cacheReadInputTokens,
    cacheCreateTokens: cacheCreationInputTokens,
    ...(isPriced && usage.costUSD !== undefined && { costUsd: usage.costUSD }),
  }
}

/** What a single request has used, by the latest that was said of it. */
export function readRequestUsage({ model, usage = {} }: NonNullable<ClaudeMessage['message']>): UsageByModel {
  const counts = {
    inputTokens: usage.input_tokens ?? 0,
    outputTokens: usage.output_tokens ?? 0,
    cacheReadTokens: usage.cache_read_input_tokens ?? 0,
    cacheCreationTokens: usage.cache_creation_input_tokens ?? 0,
  }
  return { ...counts, byModel: [requestUse(counts, model)] }
}

export const SKILL_COMMAND_REFUSED = 'skill_command_refused'

/** A skill of the user's can begin with a command. Claude Code asks nobody about it, and says this in place of an answer. */
export function refusalOfSkill({ message: { content, model } = {} }: ClaudeMessage): string | undefined {
  const [first] = model === '<synthetic>' && Array.isArray(content) ? (content as readonly ClaudeBlock[]) : []
  return first?.text?.startsWith('Shell command permission check failed') ? SKILL_COMMAND_REFUSED : undefined
}

/** For which servers of tools do not work, "/mcp" refers to a screen of the terminal. */
export function nameServers(message: ClaudeMessage, servers: NonNullable<ClaudeMessage['mcp_servers']>): ClaudeMessage {
  const { content, model } = message.message ?? {}
  if (model !== '<synthetic>' || !Array.isArray(content)) return message
  const others = servers.filter(({ status }) => status !== 'connected')
  const list = others.map(({ name, status }) => `\n- ${name}: ${status}`).join('')
  const named = (content as readonly ClaudeBlock[]).map((block) =>
    block.text
      ? { ...block, text: block.text.replace(/ Use `\/mcp` in the terminal for details\.$/, () => list) }
      : block,
  )
  return { ...message, message: { ...message.message, content: named } }
}
