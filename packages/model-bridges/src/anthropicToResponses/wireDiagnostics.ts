/*
 * Condenses tool definitions and the tool calls of a request's history into small records for the
 * log. Schemas and arguments are reduced to SHA-256 digests, sizes, key names and value types, so
 * two records can be compared without showing the values. The functions keep no state and leave
 * their input unchanged.
 */
import { createHash } from 'node:crypto'
import { isObject, isText, jsonText, objectsOf } from '../shared/json'
import type { JsonObject } from '../types'

const MAX_ARGUMENT_BYTES = 256 * 1024
const MAX_HISTORY_TOOL_USES = 20

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

/** What is logged of tools and their arguments: names of the schema, sizes and digests, no contents. */
export function summarizeToolSchema(tool: JsonObject): JsonObject | undefined {
  if (!isText(tool.name)) return undefined
  const schema = toolSchema(tool)
  return {
    name: tool.name,
    ...(typeof tool.strict === 'boolean' ? { strict: tool.strict } : {}),
    schemaSha256: sha256(jsonText(schema)),
    propertyKeys: propertyKeys(schema),
    required: Array.isArray(schema.required) ? schema.required : [],
    ...(typeof schema.additionalProperties === 'boolean' ? { additionalProperties: schema.additionalProperties } : {}),
  }
}

/**
 * Takes input_schema before parameters. Without either the schema is empty, so every key of an
 * argument object counts as extra.
 */
const toolSchema = (tool: JsonObject | undefined) =>
  [tool?.input_schema, tool?.parameters].find(isObject) ?? ({} as JsonObject)

const propertyKeys = (schema: JsonObject) => Object.keys(isObject(schema.properties) ? schema.properties : {}).sort()

function summarizeJsonText(text: string, tool?: JsonObject): JsonObject {
  const bytes = Buffer.byteLength(text)
  const head = { bytes, sha256: sha256(text) }
  if (!text.trim()) return { ...head, parsed: 'empty' }
  // Measured in UTF-8 bytes and tested before parsing, so large text is never parsed; its digest
  // still covers all of it.
  if (bytes > MAX_ARGUMENT_BYTES) return { ...head, parsed: 'truncated' }
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return { ...head, parsed: 'invalid-json' }
  }
  if (isObject(value)) return { ...head, parsed: 'object', ...summarizeJsonObject(value, toolSchema(tool)) }
  return { ...head, parsed: Array.isArray(value) ? 'array' : 'scalar' }
}

/**
 * If the schema requires "path" and the input is {"file":"x"}, known is empty, missing is ["path"]
 * and extra has count 1. Extra names appear only as a digest, since the model may have made them
 * up.
 */
function summarizeJsonObject(value: JsonObject, schema: JsonObject): JsonObject {
  const known = new Set(propertyKeys(schema))
  const keys = Object.keys(value).sort()
  const extra = keys.filter((key) => !known.has(key))
  const required = Array.isArray(schema.required) ? schema.required : []
  return {
    known: Object.fromEntries(keys.filter((key) => known.has(key)).map((key) => [key, shapeOf(value[key])])),
    missing: required.filter((key) => !Object.hasOwn(value, key)),
    extra: { count: extra.length, ...(extra.length ? { sha256: sha256(extra.join('\0')) } : {}) },
  }
}

function shapeOf(value: unknown): string {
  if (value === null) return 'null'
  return Array.isArray(value) ? 'array' : typeof value
}

/** The latest tool uses of the history. */
export function collectToolUses(body: JsonObject): JsonObject {
  const tools = new Map(objectsOf(body.tools).map((tool) => [tool.name, tool]))
  const uses = objectsOf(body.messages)
    .flatMap((message) => objectsOf(message.content))
    .filter((block) => block.type === 'tool_use')
  // Of 25 uses the last 20 are listed, oldest first, while count still says 25.
  const items = uses.slice(-MAX_HISTORY_TOOL_USES).map((use) => ({
    // A name that no tool has may be anything the model wrote.
    name: tools.has(use.name) ? use.name : '(unknown)',
    idSha256: sha256(String(use.id)),
    input: summarizeJsonText(jsonText(use.input), tools.get(use.name)),
  }))
  return { count: uses.length, items }
}
