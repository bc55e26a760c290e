/*
 * Turns a stored tool call and its result into one line of the form '- what it did → how it went'.
 * describeToolCall reads the call, nameCall words it by the kind that classifyToolDescriptor
 * finds, and outcomeOf adds the ending. Plan calls and records without a tool name give null.
 */
import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { classifyToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { parseCompactedToolResult } from '@marnu/maker-shared/toolCalls/toolResults'
import { FAILURE_CHAR_CAP } from '../limits'
import { extractCommandOutcome, toolResultText, truncate } from './shortTexts'

interface StoredResult {
  readonly content: string
  readonly isError: boolean
}

/** One line for a tool call: what it did, and how that went. Null for what only the agent itself needs. */
export function describeToolCall(content: string, result: StoredResult | undefined): string | null {
  const { toolName, input } = parseJsonRecord(content) ?? {}
  if (typeof toolName !== 'string') return null
  const call = nameCall(toolName, isRecord(input) ? input : {})
  // Call and outcome are cut separately, so a long command can't crowd out how it ended.
  return call && `- ${truncate(oneLine(call.text), FAILURE_CHAR_CAP)}${outcomeOf(result, call.isCommand === true)}`
}

function nameCall(toolName: string, input: JsonRecord): { text: string; isCommand?: boolean } | null {
  const call = classifyToolDescriptor(toolName, input)
  switch (call.kind) {
    case 'command':
      return { text: `ran ${call.command}`, isCommand: true }
    case 'file':
      return { text: `${{ read: 'read', edit: 'edited', write: 'wrote' }[call.action]} ${call.filePath}` }
    case 'fileChange':
      return { text: `changed ${call.changes.map(({ path }) => path).join(', ')}` }
    case 'search':
      return { text: `searched for ${call.pattern}${call.path ? ` in ${call.path}` : ''}` }
    case 'list':
      return { text: `listed ${call.path ?? 'the folder'}` }
    case 'web':
      return { text: `${call.action === 'search' ? 'searched the web for' : 'read'} ${call.target}` }
    case 'agent':
      return { text: `had a subagent work on: ${call.title}` }
    case 'generic':
      return {
        text: `used ${call.server ? `${call.server} ` : ''}${call.name}${call.detail ? `: ${call.detail}` : ''}`,
      }
    // The open to-dos stand by themselves.
    case 'plan':
      return null
  }
}

function outcomeOf(result: StoredResult | undefined, isCommand: boolean): string {
  if (!result) return ' → not finished'
  const { content, isError } = result
  // A compacted result adds nothing to the line, not even a failure.
  if (parseCompactedToolResult(content)) return ''
  // Tools other than commands tell an outcome just when they failed, so a finished edit ends
  // without an arrow.
  const outcome = isError ? 'failed' : isCommand ? extractCommandOutcome({ fullText: content }) : undefined
  if (!outcome) return ''
  // Success needs no output: 'exit 0' stands alone, while 'exit 2' is followed by what the command
  // printed.
  const said = /^(?:ok|exit 0)$/.test(outcome) ? undefined : textOf(toolResultText(content))
  return ` → ${outcome}${said ? `: ${truncate(oneLine(said), FAILURE_CHAR_CAP)}` : ''}`
}

/**
 * Whitespace, line breaks included, shrinks to single spaces, which keeps each call on its own
 * line.
 */
const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()
