import { isObject, isText, parseJson } from '../shared/json'
import type { JsonObject } from '../types'

const MARK = 'messages-thinking:'

/**
 * Thinking must come back to the upstream exactly as it was, signature included. The agent keeps the encrypted content of a
 * reasoning item untouched, so the block travels there, with the model that alone accepts it.
 */
export function packThinking(block: JsonObject, model: string): string {
  return MARK + Buffer.from(JSON.stringify({ model, block })).toString('base64url')
}

/** Nothing for the reasoning of another model or service. */
export function unpackThinking(item: JsonObject, model: string): JsonObject | undefined {
  const packed = item.encrypted_content
  if (!isText(packed) || !packed.startsWith(MARK)) return undefined
  const value = parseJson(Buffer.from(packed.slice(MARK.length), 'base64url').toString('utf8'))
  return isObject(value) && value.model === model && isObject(value.block) ? value.block : undefined
}

export const isSignedThinking = (block: JsonObject): boolean =>
  (block.type === 'thinking' && isText(block.signature)) || (block.type === 'redacted_thinking' && isText(block.data))
