/*
 * Turns a root schema that is a union into a single object schema. The union is first expanded
 * recursively into a flat list of object variants, with the fields beside each union merged into
 * every variant below it. The variants are then joined: properties are collected, requirements
 * intersected, and differing schemas for one name become a choice. Any step that can't be
 * expressed yields undefined, which passes up to the caller unchanged.
 */
import { isDeepStrictEqual } from 'node:util'
import { isObject } from '../../shared/json'
import type { JsonObject } from '../../types'

const XAI_MAX_SCHEMA_DEPTH = 8
const MAX_VARIANTS = 32

interface Expansion {
  readonly variants: readonly JsonObject[]
  readonly isExclusive: boolean
}

/**
 * xAI takes only a plain object at the root of a tool's parameters. A root that is a choice between objects becomes one
 * object that allows what any of them allows. Nothing when that can't be said.
 */
export function flattenXaiRootSchema(schema: JsonObject): JsonObject | undefined {
  // A schema without a union is returned as the same object, whatever its type.
  if (!unionOf(schema)) return schema
  const expansion = expandXaiRootObjectSchemas(schema)
  return expansion && joinVariants(expansion)
}

const unionOf = (schema: JsonObject): 'oneOf' | 'anyOf' | undefined =>
  (['oneOf', 'anyOf'] as const).find((key) => Array.isArray(schema[key]))

/** The objects that the root can be, the siblings of each choice merged into them. */
function expandXaiRootObjectSchemas(
  schema: JsonObject,
  depth = 0,
  budget = { remainingVariants: MAX_VARIANTS },
): Expansion | undefined {
  const union = unionOf(schema)
  if (!union) {
    if (schema.type !== undefined && schema.type !== 'object') return undefined
    // The budget object is shared by the whole recursion, so it counts leaves across all branches:
    // the 32nd brings it to 0 and still passes, the 33rd gives -1 and ends the expansion.
    budget.remainingVariants -= 1
    return budget.remainingVariants < 0 ? undefined : { variants: [{ ...schema, type: 'object' }], isExclusive: false }
  }
  const { [union]: branches, ...siblings } = schema
  // Unions may sit at depths 0 to 7; one at depth 8 is refused, while a plain object there is
  // still accepted.
  if (depth >= XAI_MAX_SCHEMA_DEPTH || !Array.isArray(branches)) return undefined
  const variants: JsonObject[] = []
  let isExclusive = union === 'oneOf'
  for (const branch of branches) {
    const expansion = isObject(branch) ? expandXaiRootObjectSchemas(branch, depth + 1, budget) : undefined
    // One branch that can't be an object spoils the whole union, since leaving it out would forbid
    // something the original allowed.
    if (!expansion) return undefined
    // A single oneOf at any level marks the whole expansion as exclusive; joinChoices still checks
    // whether the schemas really exclude each other.
    isExclusive ||= expansion.isExclusive
    variants.push(...expansion.variants.map((variant) => composeXaiObjectSchemas(siblings, variant)))
  }
  return { variants, isExclusive }
}

/**
 * Both schemas must hold at once, so requirements are united here, whereas joinVariants intersects
 * them. For other fields, such as a description, the second schema wins.
 */
function composeXaiObjectSchemas(first: JsonObject, second: JsonObject): JsonObject {
  const properties = new Map(Object.entries(isObject(first.properties) ? first.properties : {}))
  for (const [name, schema] of Object.entries(isObject(second.properties) ? second.properties : {})) {
    const known = properties.get(name)
    // Differing schemas for one name must both apply: a string type beside a minLength of 2
    // becomes an allOf of the two.
    properties.set(name, known === undefined || isDeepStrictEqual(known, schema) ? schema : { allOf: [known, schema] })
  }
  const { required: _, ...others } = { ...first, ...second }
  const required = [...new Set([...stringsOf(first.required), ...stringsOf(second.required)])]
  return {
    ...others,
    ...(properties.size ? { properties: Object.fromEntries(properties) } : {}),
    ...(required.length ? { required } : {}),
  }
}

const stringsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((one) => typeof one === 'string') : []

/**
 * Only the type, a shared description, properties, requirements and additionalProperties reach the
 * result. An empty union has no first variant and gives undefined.
 */
function joinVariants({ variants, isExclusive }: Expansion): JsonObject | undefined {
  const [first] = variants
  const additional = mergeXaiAdditionalProperties(variants)
  if (!first || !additional) return undefined
  const schemas = new Map<string, unknown[]>()
  for (const variant of variants) {
    for (const [name, schema] of Object.entries(isObject(variant.properties) ? variant.properties : {})) {
      const known = schemas.get(name) ?? []
      // Equal schemas are kept once, so a property that is the same in every variant doesn't turn
      // into a choice.
      if (!known.some((one) => isDeepStrictEqual(one, schema))) schemas.set(name, [...known, schema])
    }
  }
  const properties = [...schemas].map(([name, choices]) => [name, joinChoices(choices, isExclusive)] as const)
  // A name stays required only if every variant requires it: with kind and x in one and kind in
  // the other, x becomes optional.
  const required = stringsOf(first.required).filter((name) =>
    variants.every((variant) => stringsOf(variant.required).includes(name)),
  )
  const description = variants.every((variant) => variant.description === first.description) && first.description
  return {
    type: 'object',
    ...(description ? { description } : {}),
    properties: Object.fromEntries(properties),
    ...(required.length ? { required } : {}),
    ...additional,
  }
}

function joinChoices(choices: readonly unknown[], isExclusive: boolean): unknown {
  if (choices.length === 1) return choices[0]
  // With oneOf a value that fits two choices is invalid, so it is used only if every pair is
  // disjoint; otherwise anyOf keeps such values valid.
  const isDisjoint = choices.every((one, index) =>
    choices.slice(index + 1).every((other) => xaiSchemasAreProvablyDisjoint(one, other)),
  )
  return { [isExclusive && isDisjoint ? 'oneOf' : 'anyOf']: choices }
}

/** No value can satisfy both. */
export function xaiSchemasAreProvablyDisjoint(first: unknown, second: unknown): boolean {
  // False means "not proven", so a boolean schema or one without type and literals also ends up
  // here or below as false.
  if (!isObject(first) || !isObject(second)) return false
  const [a, b] = [literalsOf(first), literalsOf(second)]
  if (a && b) return !a.some((value) => b.some((other) => isDeepStrictEqual(value, other)))
  const [types, others] = [typesOf(first), typesOf(second)]
  if (a && others) return !a.some((value) => others.some((type) => isOfType(value, type)))
  if (b && types) return !b.some((value) => types.some((type) => isOfType(value, type)))
  if (!types || !others) return false
  // Integer and number overlap, as 1 is both, so differing names alone are no proof.
  return !types.some((type) => others.some((other) => type === other || (isNumeric(type) && isNumeric(other))))
}

const literalsOf = (schema: JsonObject): unknown[] | undefined =>
  'const' in schema ? [schema.const] : Array.isArray(schema.enum) ? schema.enum : undefined

const typesOf = ({ type }: JsonObject): string[] | undefined =>
  typeof type === 'string' ? [type] : Array.isArray(type) ? stringsOf(type) : undefined

const isNumeric = (type: string) => type === 'number' || type === 'integer'

function isOfType(value: unknown, type: string): boolean {
  if (type === 'null') return value === null
  if (type === 'array') return Array.isArray(value)
  if (type === 'object') return isObject(value)
  if (type === 'integer') return Number.isInteger(value)
  // The other types are called as in JavaScript.
  return typeof value === type
}

/** The field for the joined object; nothing at all when the variants can't agree. */
function mergeXaiAdditionalProperties(variants: readonly JsonObject[]): JsonObject | undefined {
  // Either no variant sets the field, which gives an empty object, or all set it to equal values.
  // Set in some and absent in others counts as disagreement.
  const set = variants.filter((variant) => variant.additionalProperties !== undefined)
  const [first] = set
  if (!first) return {}
  const isSame = set.every((one) => isDeepStrictEqual(one.additionalProperties, first.additionalProperties))
  return set.length === variants.length && isSame ? { additionalProperties: first.additionalProperties } : undefined
}
