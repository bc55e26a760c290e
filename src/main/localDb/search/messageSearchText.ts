import { isRecord, parseJson } from '@marnu/maker-shared/records'
import { projectReadableText } from '@marnu/maker-shared/references/agentReferences'
import type { Database } from 'better-sqlite3'

// What a search looks through. Most stored contents are JSON: indexed as they stand, a search for "text" would find every
// message, and the first word of a line would hide behind its escaped line break.

export function registerMessageSearchText(connection: Database): void {
  connection.function('message_search_text', { deterministic: true }, messageSearchText)
}

/** The searchable text of a stored message's content. */
export function messageSearchText(role: unknown, content: unknown): string {
  const stored = typeof content === 'string' ? content : String(content ?? '')
  const value = parseStructured(stored)
  if (value === undefined) return stored
  if (role === 'user' && isRecord(value) && typeof value.text === 'string' && value.agentReferences) {
    // What it refers to stands there as a link, of which only the name says something.
    return projectReadableText({ text: value.text, agentReferences: value.agentReferences })
  }
  const text = role === 'ask_user' ? askUserVisibleText(value) : extractText(value)
  return text || stored
}

/** The questions of an interaction and what the user answered, a line each. */
function askUserVisibleText(content: unknown): string {
  if (!isRecord(content)) return typeof content === 'string' ? content : ''
  const questions = Array.isArray(content.questions) ? content.questions : []
  const answers = isRecord(content.answers) ? Object.values(content.answers) : []
  return [
    ...questions.map((one: unknown) => (isRecord(one) ? one.question : undefined)),
    content.question,
    ...answers,
    content.reply,
  ]
    .filter((line) => typeof line === 'string')
    .join('\n')
}

const TEXT_FIELDS = ['text', 'content', 'message', 'question', 'plan'] as const
const MAX_DEPTH = 32

/** The searchable text of any value: its telling fields, or every text inside it when it has none of them. */
function extractText(value: unknown, depth = 0): string {
  if (typeof value === 'string') return value
  if (depth > MAX_DEPTH) return ''
  const join = (values: readonly unknown[]) =>
    values
      .map((one) => extractText(one, depth + 1))
      .filter(Boolean)
      .join(' ')
  if (Array.isArray(value)) return join(value)
  if (!isRecord(value)) return ''
  return join(TEXT_FIELDS.map((field) => value[field])) || join(Object.values(value))
}

function parseStructured(text: string): unknown {
  return /^\s*["[{]/.test(text) ? parseJson(text) : undefined
}
