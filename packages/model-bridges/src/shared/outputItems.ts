/*
 * Builds the output item for a tool call from its gathered argument text. The kind in the mapping
 * entry picks the shape, and the same call can be rendered first as open and later as finished.
 */
import type { JsonObject } from '../types'
import type { ItemIdPrefix } from './itemIds'
import { customToolInput, toolSearchArguments } from './toolArguments'
import type { ToolEntry, ToolKind } from './toolMapping'

export interface ToolCall {
  readonly itemId: string
  readonly callId: string
  readonly entry: ToolEntry
  readonly argumentText: string
}

export type CallStatus = 'in_progress' | 'completed' | 'incomplete'

export const callItemPrefix = (kind: ToolKind): ItemIdPrefix =>
  kind === 'custom' ? 'ctc' : kind === 'tool_search' ? 'tsc' : 'fc'

/** A tool call in the form in which the agent declared the tool. */
export function outputCallItem({ itemId, callId, entry, argumentText }: ToolCall, status: CallStatus): JsonObject {
  const { kind, name, namespace } = entry
  const own = namespace ? { name, namespace } : { name }
  const head = { id: itemId, status, call_id: callId }
  // An open call may hold only half of its JSON, which can't be unwrapped yet, so custom and
  // search calls start out empty.
  const isOpen = status === 'in_progress'
  if (kind === 'custom') {
    // A finished text of {"input":"ls"} gives the input "ls".
    return { ...head, type: 'custom_tool_call', ...own, input: isOpen ? '' : customToolInput(argumentText) }
  }
  if (kind === 'tool_search') {
    const args = isOpen ? {} : toolSearchArguments(argumentText)
    return { ...head, type: 'tool_search_call', execution: 'client', arguments: args }
  }
  // Covers plain and namespaced functions; their arguments stay a string and are passed on
  // unparsed, even while the call is open.
  return { ...head, type: 'function_call', ...own, arguments: argumentText }
}
