import { isObject } from '../shared/json'
import type { JsonObject } from '../types'

/**
 * GitHub counts what the user has said, not what the agent does about it, and lets pictures in only when they are announced.
 * Both stand in headers.
 */
export function copilotHeaders({ messages, input = messages }: JsonObject): Record<string, string> {
  const items = Array.isArray(input) ? input : []
  const isOfUser = isSaidByUser(items.at(-1) ?? { role: 'user' })
  return {
    'openai-intent': 'conversation-edits',
    'x-initiator': isOfUser ? 'user' : 'agent',
    ...(items.some(hasPicture) ? { 'copilot-vision-request': 'true' } : {}),
  }
}

function isSaidByUser(item: unknown): boolean {
  if (!isObject(item) || item.role !== 'user') return false
  // In Messages the results of tools come in the user's name.
  return !partsOf(item).some(({ type }) => type === 'tool_result')
}

const PICTURES: readonly unknown[] = ['image', 'image_url', 'input_image']

const hasPicture = (item: unknown): boolean =>
  isObject(item) && partsOf(item).some((part) => PICTURES.includes(part.type) || hasPicture(part))

const partsOf = ({ content, output = content }: JsonObject): JsonObject[] =>
  Array.isArray(output) ? output.filter(isObject) : []
