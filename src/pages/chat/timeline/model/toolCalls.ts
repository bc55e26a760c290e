import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { normalizeAgentTaskTerminalStatus, subagentSpawnResultIndicatesRunning } from '@marnu/maker-shared/subagents'
import { saysStopped } from '@marnu/maker-shared/toolCalls/stoppedCall'
import { classifyToolDescriptor, type ToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { isContentToolFailureLike, parseCompactedToolResult } from '@marnu/maker-shared/toolCalls/toolResults'

export interface ToolCallContent {
  readonly toolUseId: string | undefined
  readonly toolName: string
  readonly input: Readonly<Record<string, unknown>>
  readonly descriptor: ToolDescriptor
}

/** A call with what came of it. */
export interface ToolCall {
  readonly message: SessionMessage
  readonly result: SessionMessage | undefined
  readonly images: readonly SessionMessage[]
}

const contents = new WeakMap<SessionMessage, ToolCallContent>()

/** What a stored tool call says. Messages are replaced, never changed, so each is read once. */
export function readToolCall(message: SessionMessage): ToolCallContent {
  const known = contents.get(message)
  if (known) return known
  const record = parseJsonRecord(message.content) ?? {}
  const toolName = typeof record.toolName === 'string' ? record.toolName : ''
  const input = isRecord(record.input) ? record.input : {}
  const toolUseId = message.toolUseId ?? (typeof record.toolUseId === 'string' ? record.toolUseId : undefined)
  const content = { toolUseId, toolName, input, descriptor: classifyToolDescriptor(toolName, input) }
  contents.set(message, content)
  return content
}

/** Tools that ask the user. The question and its answer have a row of their own. */
export const isAskingTool = (toolName: string) => /^(AskUserQuestion|ExitPlanMode|request_user_input)$/.test(toolName)

const calls = new WeakMap<SessionMessage, ToolCall>()

/** The same object as long as nothing about the call has changed. */
export function toolCallOf(
  message: SessionMessage,
  result: SessionMessage | undefined,
  images: readonly SessionMessage[] = [],
): ToolCall {
  const known = calls.get(message)
  const isSame =
    known?.result === result &&
    known?.images.length === images.length &&
    images.every((image, index) => image === known.images[index])
  if (known && isSame) return known
  const call = { message, result, images }
  calls.set(message, call)
  return call
}

/** How the user has kept a call from its end. The agent hears of it as an error. */
export function endedByUser({ message, result }: ToolCall): 'refused' | 'stopped' | undefined {
  const { permissionDecision } = message.agentMeta ?? {}
  if (isRecord(permissionDecision) && permissionDecision.behavior === 'deny') return 'refused'
  if (!result) return undefined
  // Of a long result only the beginning may be here, which can't tell: its row does.
  const { callOutcome, isError } = result.agentMeta ?? {}
  return callOutcome === 'stopped' || (isError !== false && saysStopped(result.content)) ? 'stopped' : undefined
}

export function isFailedCall(call: ToolCall): boolean {
  const { message, result } = call
  if (!result || endedByUser(call)) return false
  const { isError } = result.agentMeta ?? {}
  if (typeof isError === 'boolean') return isError
  const { kind } = readToolCall(message).descriptor
  return kind !== 'command' && kind !== 'plan' && isContentToolFailureLike(result.content.slice(0, 2000))
}

/** Why a call did not do what it says. "not-run" waited for permission until its turn had ended. */
export type CallFault = 'failed' | 'refused' | 'stopped' | 'not-run' | 'cut-off'

/** For calls that nobody works on any more; nothing for one that is done. */
export function faultOf(call: ToolCall): CallFault | undefined {
  const { callOutcome, agentTaskStatus } = call.message.agentMeta ?? {}
  if (isFailedCall(call)) return 'failed'
  // A call that has sent a subagent off is done long before that.
  const end = isLaunchReceipt(call) ? normalizeAgentTaskTerminalStatus(agentTaskStatus) : undefined
  if (end === 'failed' || end === 'stopped') return end
  return endedByUser(call) ?? (call.result ? undefined : callOutcome === 'not-run' ? callOutcome : 'cut-off')
}

/** The result only says that the subagent has begun. */
export function isLaunchReceipt({ message, result }: ToolCall): boolean {
  return result !== undefined && subagentSpawnResultIndicatesRunning(readToolCall(message).toolName, result.content)
}

/** The text of a result; a note of its size when it was cleared away long ago. */
export function resultText(result: SessionMessage | undefined): string | { readonly originalBytes: number } {
  if (!result) return ''
  return parseCompactedToolResult(result.content) ?? result.content
}

interface NumberedLines {
  readonly first: number
  readonly lines: readonly string[]
}

/** A file as agents read it, with a number before each line. What stands behind the numbered lines is kept. */
export function readNumberedLines(text: string): NumberedLines | undefined {
  const lines = text.split('\n')
  const first = Number(/^ *(\d+)[→\t]/.exec(lines[0] ?? '')?.[1])
  if (!first) return undefined
  const texts = lines.map((line, index) => line.replace(new RegExp(`^ *${first + index}(?:[→\\t]|$)`), ''))
  // The end of the last line is no line of its own.
  return { first, lines: texts.length > 1 && texts.at(-1) === '' ? texts.slice(0, -1) : texts }
}
