/*
 * Turns one agent message into a labelled text. The content is read first, and what it yields
 * decides between a label followed by the text and a single line saying why there is no text.
 * Content of an unknown shape throws an error with its path instead of being dropped.
 */
import type { JsonObject } from '../types'
import { isObject, isText } from './json'
import { UnsupportedResponsesFeatureError } from './unsupportedFeature'

const TEXT_PARTS = new Set(['input_text', 'output_text', 'text'])

/** What another agent wrote ("agent_message" at this index of the input), as text that the model can read. */
export function agentMessageText(item: JsonObject, index: number): string {
  // The author goes into a one-line label, so line breaks become spaces: "a\n b" gives "a b", and
  // a blank author gives "agent".
  const lines = typeof item.author === 'string' ? item.author.split(/[\r\n]/) : []
  const author =
    lines
      .map((line) => line.trim())
      .filter(Boolean)
      .join(' ') || 'agent'
  const { text, encrypted } = readContent(item.content, `input[${index}].content`)
  if (text.trim()) return `[collab ${author}]\n${text}`
  return `[collab message from ${author}; ${encrypted ? 'encrypted payload omitted' : 'empty content'}]`
}

function readContent(content: unknown, path: string): { text: string; encrypted: boolean } {
  if (typeof content === 'string') return { text: content, encrypted: false }
  if (!Array.isArray(content)) throw new UnsupportedResponsesFeatureError(path)
  const texts: string[] = []
  let encrypted = false
  for (const part of content) {
    if (!isObject(part)) throw new UnsupportedResponsesFeatureError(path)
    // Only noted here; the note shows up only when no readable text came with it.
    if (part.type === 'encrypted_content') encrypted = true
    else if (isText(part.type) && TEXT_PARTS.has(part.type) && typeof part.text === 'string') texts.push(part.text)
    else throw new UnsupportedResponsesFeatureError(`${path}.${part.type}`)
  }
  return { text: texts.join('\n'), encrypted }
}
