import { isObject } from './json'

/** Their values are data, not schemas. */
const SCHEMA_LITERAL_VALUE_KEYS = new Set(['const', 'default', 'enum', 'example', 'examples'])

/** Objects whose keys are names that the tool chose. */
const SCHEMA_NAME_BAGS = new Set(['properties', 'patternProperties', '$defs', 'definitions', 'dependentSchemas'])

/** Copies a schema without the mark "encrypted", which only Responses services know. */
export function stripEncryptedSchemaMarker(schema: unknown, inNameBag = false): unknown {
  if (Array.isArray(schema)) return schema.map((part) => stripEncryptedSchemaMarker(part))
  if (!isObject(schema)) return schema
  const copy: [string, unknown][] = []
  for (const [key, value] of Object.entries(schema)) {
    if (inNameBag) copy.push([key, stripEncryptedSchemaMarker(value)])
    else if (SCHEMA_LITERAL_VALUE_KEYS.has(key)) copy.push([key, value])
    else if (key !== 'encrypted') copy.push([key, stripEncryptedSchemaMarker(value, SCHEMA_NAME_BAGS.has(key))])
  }
  // Not by assignment, which would take a property called "__proto__" for something else.
  return Object.fromEntries(copy)
}
