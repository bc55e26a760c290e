import { isObject, isText, objectsOf } from '../shared/json'
import type { JsonObject } from '../types'
import { editRawBody } from './rawBody'

/** Takes out what only the service can read that wrote it. Nothing when there is no such thing. */
export const stripEncryptedContentFromBody = (raw: Uint8Array) => editRawBody(raw, stripEncryptedContent)

function stripEncryptedContent(body: JsonObject): JsonObject | undefined {
  let hasChanged = false
  const clean = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(clean)
    if (!isObject(value)) return value
    const entries = Object.entries(value).filter(([key]) => key !== 'encrypted_content')
    if (entries.length < Object.keys(value).length) hasChanged = true
    return Object.fromEntries(entries.map(([key, child]) => [key, clean(child)]))
  }
  const cleanItem = (item: unknown): unknown[] => {
    if (!isObject(item) || item.type === 'compaction') return [item]
    // Their whole content was encrypted: nothing is left to say.
    if (isEncryptedShell(item)) {
      hasChanged = true
      return []
    }
    if (item.type !== 'agent_message' || !Array.isArray(item.content)) return [clean(item)]
    const content = item.content.filter((part) => !isObject(part) || part.type !== 'encrypted_content')
    if (content.length === item.content.length) return [clean(item)]
    hasChanged = true
    return content.length ? [clean({ ...item, content })] : []
  }
  const { input, ...others } = body
  const result = clean(others) as JsonObject
  if (Array.isArray(input)) result.input = input.flatMap(cleanItem)
  else if (input !== undefined) result.input = clean(input)
  return hasChanged ? result : undefined
}

const isEncryptedShell = (item: JsonObject) =>
  isText(item.encrypted_content) &&
  (item.type === 'encrypted_content' ||
    (item.type === 'reasoning' && !objectsOf(item.summary).length && !objectsOf(item.content).length))

/** A summary of the conversation that the service can't read: without it the conversation is lost. */
export const hasEncryptedCompaction = (body: JsonObject): boolean =>
  objectsOf(body.input).some((item) => item.type === 'compaction' && isText(item.encrypted_content))
