/*
 * Repairs the arguments of finished function calls by the schemas that the request declared.
 * createArgumentRepair reads the tools once and returns the function that handles the events of
 * the answer. For each call repairItem finds the schema, and coerce walks through value and schema
 * together. coerce has to hand back the same object when nothing changed, because repairItem
 * compares by identity to keep the original text.
 */
import { isDeepStrictEqual } from 'node:util'
import { withField, withList } from '../shared/copyOnWrite'
import { isObject, isText, parseJson } from '../shared/json'
import type { EventRepair } from '../sse/blocks'
import type { JsonObject } from '../types'
import { type DeclaredTool, declaredTools } from './naming'

/** Some models write whole numbers as "3.0" or as text, which agents refuse where they expect an integer. */
export function createArgumentRepair(body: JsonObject): EventRepair {
  const tools = declaredTools(body)
  return (event) => {
    if (event.type === 'response.output_item.done' && isObject(event.item)) {
      return withField(event, 'item', repairItem(event.item, tools, true))
    }
    if (!isObject(event.response)) return event
    return withField(
      event,
      'response',
      withList(event.response, 'output', (item) => repairItem(item, tools, false)),
    )
  }
}

function repairItem(item: JsonObject, tools: readonly DeclaredTool[], allowsMissingStatus: boolean): JsonObject {
  const { type, status, name, namespace, arguments: text } = item
  // A finished item may come without a status in its own event, but inside a response it must say
  // "completed".
  const isDone = status === 'completed' || (status === undefined && allowsMissingStatus)
  if (type !== 'function_call' || !isDone || !isText(name) || typeof text !== 'string' || namespace === '') return item
  const same = tools.filter((tool) => tool.kind === 'function' && tool.name === name && tool.namespace === namespace)
  const schema = same[0]?.tool.parameters
  // If a tool is declared more than once, the schemas must be equal; otherwise it is open which
  // one applies and the call stays as it is.
  if (!isObject(schema) || !same.every((tool) => sameSchemaValue(tool.tool.parameters, schema))) return item
  const value = parseJson(text.trim() || '{}')
  // Writing the value again must not change a number. 9007199254740993 would come back as
  // 9007199254740992, so such arguments are left alone.
  if (!isObject(value) || !hasExactNumbers(value)) return item
  const coerced = coerce(value, schema)
  // Written again, a whole number loses its fraction.
  const isWhole = text.trim() !== '' && coerced === value && !hasWrittenFraction(text)
  return isWhole ? item : { ...item, arguments: JSON.stringify(coerced) }
}

/**
 * Strings are emptied first, so that "v3.0" in a text doesn't count. 3.0 and 1e3 match, 3.05
 * doesn't.
 */
const hasWrittenFraction = (json: string) => /\d(\.0+(?!\d)|e)/i.test(json.replace(/"(?:[^"\\]|\\.)*"?/g, '""'))

const sameSchemaValue = (first: unknown, second: unknown): boolean => isDeepStrictEqual(first, second)

function hasExactNumbers(value: unknown): boolean {
  if (typeof value === 'number')
    return Number.isFinite(value) && (!Number.isInteger(value) || Number.isSafeInteger(value))
  return typeof value !== 'object' || value === null || Object.values(value).every(hasExactNumbers)
}

function coerce(value: unknown, schema: unknown): unknown {
  if (!isObject(schema)) return value
  // "3.0" becomes 3, while "3.5" and numbers too large to be exact stay text.
  if (typeof value === 'string' && schema.type === 'integer' && /^-?\d+(\.0+)?$/.test(value.trim())) {
    return Number.isSafeInteger(Number(value)) ? Number(value) : value
  }
  if (Array.isArray(value)) {
    const copy = value.map((item) => coerce(item, schema.items))
    return copy.some((item, index) => item !== value[index]) ? copy : value
  }
  const { properties } = schema
  if (!isObject(value) || !isObject(properties)) return value
  // Only keys that the schema declares are looked at; the others stay in place unchanged.
  return Object.keys(value).reduce(
    (object, key) =>
      Object.hasOwn(properties, key) ? withField(object, key, coerce(value[key], properties[key])) : object,
    value,
  )
}
