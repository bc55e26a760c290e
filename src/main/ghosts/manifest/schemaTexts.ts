import { isRecord } from '@marnu/maker-shared/records'

/** The texts of a JSON Schema in another language, by the JSON pointer of what they describe. */
export type SchemaTexts = Readonly<Record<string, { readonly title?: string; readonly description?: string }>>

type Schema = Readonly<Record<string, unknown>>

const MAPS = new Set(['properties', 'patternProperties', 'definitions', '$defs', 'dependentSchemas'])
const SINGLE = new Set([
  'additionalProperties',
  'contains',
  'else',
  'if',
  'items',
  'not',
  'propertyNames',
  'then',
  'unevaluatedItems',
  'unevaluatedProperties',
])
const LISTS = new Set(['allOf', 'anyOf', 'oneOf', 'prefixItems'])
/** Deeper than any author writes by hand. */
export const MAX_SCHEMA_DEPTH = 64

/** Where a schema has a title or a description. */
export function collectGhostSchemaLocaleShape(
  schema: unknown,
): Record<string, { title: boolean; description: boolean }> {
  const shape: Record<string, { title: boolean; description: boolean }> = {}
  mapSchema(schema, '', (part, pointer) => {
    const [title, description] = [typeof part.title === 'string', typeof part.description === 'string']
    if (title || description) shape[pointer] = { title, description }
    return part
  })
  return shape
}

/** The schema with those texts that there are; all others stay. */
export const resolveGhostSchemaLocale = (schema: unknown, texts: SchemaTexts, pointer = ''): unknown =>
  mapSchema(schema, pointer, (part, place) => ({ ...part, ...texts[place] }))

/** Changes a schema and all that lies in it, each with its JSON pointer. */
function mapSchema(
  value: unknown,
  pointer: string,
  change: (part: Schema, pointer: string) => Schema,
  depth = 0,
): unknown {
  if (!isRecord(value) || depth > MAX_SCHEMA_DEPTH) return value
  const below = (child: unknown, ...names: readonly string[]) =>
    mapSchema(child, [pointer, ...names.map(escapeName)].join('/'), change, depth + 1)
  const children = Object.entries(value).map(([keyword, child]) => {
    if (MAPS.has(keyword) && isRecord(child)) {
      return [
        keyword,
        Object.fromEntries(Object.entries(child).map(([name, one]) => [name, below(one, keyword, name)])),
      ]
    }
    if (LISTS.has(keyword) && Array.isArray(child)) {
      return [keyword, child.map((one, place) => below(one, keyword, String(place)))]
    }
    return [keyword, SINGLE.has(keyword) ? below(child, keyword) : child]
  })
  return change(Object.fromEntries(children), pointer)
}

const escapeName = (name: string) => name.replaceAll('~', '~0').replaceAll('/', '~1')
