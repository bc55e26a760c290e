import { isObject, isText, objectsOf, parseJson } from '../shared/json'
import type { JsonObject } from '../types'

const HISTORY_PREFIX = 'marnu-native-history:'
const MAX_HISTORY_ITEM_CHARS = 4 * 1024 * 1024

type NativeBlock =
  | { readonly type: 'text'; readonly text: string; readonly textSignature?: string }
  | { readonly type: 'thinking'; readonly thinking: string; readonly thinkingSignature?: string }
  | {
      readonly type: 'toolCall'
      readonly id: string
      readonly name: string
      readonly arguments: JsonObject
      readonly thoughtSignature?: string
    }

export type NativeContent = readonly NativeBlock[]

/**
 * Native answers carry signatures that neither Responses nor Chat Completions have a place for. The agent keeps the whole
 * answer for us, as reasoning that only we can read.
 */
export function packNativeHistory(identity: string, content: NativeContent): string {
  return HISTORY_PREFIX + Buffer.from(JSON.stringify({ identity, content })).toString('base64')
}

/** What this bridge answered earlier, by what can be seen of it and in order. */
export function nativeHistory(request: JsonObject, identity: string): Map<string, NativeContent[]> {
  const history = new Map<string, NativeContent[]>()
  for (const { encrypted_content: packed } of objectsOf(request.input)) {
    if (!isText(packed) || packed.length > MAX_HISTORY_ITEM_CHARS || !packed.startsWith(HISTORY_PREFIX)) continue
    const item = parseJson(Buffer.from(packed.slice(HISTORY_PREFIX.length), 'base64').toString('utf8'))
    if (!isObject(item) || item.identity !== identity || !isNativeContent(item.content)) continue
    const key = visibleHistoryKey(item.content)
    history.set(key, [...(history.get(key) ?? []), item.content])
  }
  return history
}

export function visibleHistoryKey(content: NativeContent): string {
  const text = content.map((block) => (block.type === 'text' ? block.text : '')).join('')
  const calls = content.flatMap((block) => (block.type === 'toolCall' ? [block.id] : []))
  // Agents join and trim texts in their own ways.
  return JSON.stringify([text.replace(/\s+/g, ''), calls])
}

function isNativeContent(content: unknown): content is NativeContent {
  return Array.isArray(content) && content.every(isNativeBlock)
}

function isNativeBlock(block: unknown): boolean {
  if (!isObject(block)) return false
  const hasTexts = (...names: string[]) => names.every((name) => typeof block[name] === 'string')
  const mayHaveText = (name: string) => block[name] === undefined || typeof block[name] === 'string'
  switch (block.type) {
    case 'text':
      return hasTexts('text') && mayHaveText('textSignature')
    case 'thinking':
      return hasTexts('thinking') && mayHaveText('thinkingSignature')
    case 'toolCall':
      return hasTexts('id', 'name') && isObject(block.arguments) && mayHaveText('thoughtSignature')
    default:
      return false
  }
}
