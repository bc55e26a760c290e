/*
 * Estimates the tokens of a Messages request locally from its number of characters. System text,
 * tools and messages are measured separately, added up and divided once, so rounding happens only
 * at the end.
 */
import { isObject, objectsOf } from '../shared/json'
import type { JsonObject } from '../types'

/** About 1,500 tokens, the most that an image costs. */
const IMAGE_BLOCK_ESTIMATE_CHARS = 6000
const CHARS_PER_TOKEN = 4

/** Responses services count no tokens beforehand. */
export function estimateTokens(body: unknown): number {
  // A body that isn't an object counts as empty instead of failing.
  const request = isObject(body) ? body : {}
  const characters =
    textLength(request.system) +
    sum(
      objectsOf(request.tools),
      (tool) => length(tool.name) + length(tool.description) + jsonLength(tool.input_schema),
    ) +
    sum(objectsOf(request.messages), ({ content }) =>
      typeof content === 'string' ? content.length : sum(objectsOf(content), blockLength),
    )
  // Rounds up and never gives less than 1, even for an empty request.
  return Math.max(1, Math.ceil(characters / CHARS_PER_TOKEN))
}

function blockLength(block: JsonObject): number {
  if (block.type === 'text') return length(block.text)
  // Images have a flat cost, as their base64 length says nothing about tokens. Other blocks, such
  // as tool calls, count with their whole JSON, keys included.
  return block.type === 'image' ? IMAGE_BLOCK_ESTIMATE_CHARS : jsonLength(block)
}

const textLength = (text: unknown) =>
  typeof text === 'string' ? text.length : sum(objectsOf(text), (block) => length(block.text))

/**
 * Anything but a string, such as a missing description, counts as 0.
 */
const length = (text: unknown) => (typeof text === 'string' ? text.length : 0)

/** Images inside tool results are not sent on, so their data doesn't count. */
const jsonLength = (value: unknown) =>
  value === undefined
    ? 0
    : JSON.stringify(value, (_, part) => (isObject(part) && part.type === 'image' ? undefined : part)).length

const sum = <T>(list: readonly T[], measure: (item: T) => number) => list.reduce((all, item) => all + measure(item), 0)
