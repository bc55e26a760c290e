/*
 * Checks the xAI adaptations through their exported functions, mostly with tables of named cases.
 * The first table covers web search tools and the choices that refer to them, the second the
 * flattening of root schemas, the third the disjointness test behind it. A last test covers the
 * filtering of tools. The small builders at the top and between the tables keep the cases short
 * and are shared by several of them.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../types'
import { flattenXaiRootSchema, xaiSchemasAreProvablyDisjoint } from './schemas'
import { sanitizeXaiTools } from './tools'
import { normalizeXaiResponsesWebSearch } from './webSearch'

const fn = { type: 'function', name: 'run', parameters: { type: 'object' } }
/**
 * Carries the preview type and two fields that must vanish from the tool. In a tool choice, only
 * the type is rewritten.
 */
const live = { type: 'web_search_preview', external_web_access: true, search_context_size: 'low' }
const cached = { type: 'web_search', external_web_access: false }
const search = { type: 'web_search' }
const later = (...tools: unknown[]) => ({ type: 'additional_tools', tools })

// Each row holds a name, a request and the expected result. In the row with later tools, the first
// item loses its only tool and disappears, while the second keeps its function and gets the
// rewritten search.
test.each<[string, JsonObject, JsonObject]>([
  [
    'a live search',
    { tools: [fn, live], tool_choice: live },
    { tools: [fn, search], tool_choice: { ...live, type: 'web_search' } },
  ],
  [
    'images',
    { tools: [{ ...search, search_content_types: ['image'] }] },
    { tools: [{ ...search, search_content_types: ['image'], enable_image_search: true }] },
  ],
  ['a search in the cache only', { tools: [cached], tool_choice: 'required' }, { tool_choice: 'none' }],
  ['later tools', { input: [later(cached), later(fn, live)] }, { input: [later(fn, search)] }],
  [
    'a choice of several',
    { tools: [fn, cached], tool_choice: { type: 'allowed_tools', tools: [fn, search] } },
    { tools: [fn], tool_choice: { type: 'allowed_tools', tools: [fn] } },
  ],
  [
    'a choice of nothing else',
    { tools: [fn, cached], tool_choice: { type: 'allowed_tools', tools: [search] } },
    { tools: [fn], tool_choice: 'none' },
  ],
])('web search: %s', (_name, body, expected) => {
  // Compares by value, so these cases don't tell whether an unchanged input is returned as the
  // same object.
  expect(normalizeXaiResponsesWebSearch(body)).toEqual(expected)
})

const object = (properties: JsonObject, more: JsonObject = {}) => ({ type: 'object', properties, ...more })
const word = { type: 'string' }

// The row with siblings expands to two variants: id as a string with a, and id as an allOf with
// minLength 2. The two forms of id then become an anyOf, as no oneOf is involved. The 40 choices
// in the last row exceed the limit of 32.
test.each<[string, JsonObject, unknown]>([
  [
    'a choice of objects becomes one that allows each',
    {
      oneOf: [
        object({ kind: { const: 'a' }, x: word }, { required: ['kind', 'x'] }),
        object({ kind: { const: 'b' } }, { required: ['kind'] }),
      ],
    },
    object({ kind: { oneOf: [{ const: 'a' }, { const: 'b' }] }, x: word }, { required: ['kind'] }),
  ],
  [
    'siblings count for each, choices within choices too',
    {
      properties: { id: word },
      required: ['id'],
      anyOf: [{ anyOf: [object({ a: word }), object({ id: { minLength: 2 } })] }],
    },
    object({ id: { anyOf: [word, { allOf: [word, { minLength: 2 }] }] }, a: word }, { required: ['id'] }),
  ],
  ['what is no object', { anyOf: [object({}), { type: 'string' }] }, undefined],
  [
    'objects that disagree on further fields',
    { anyOf: [object({}, { additionalProperties: false }), object({})] },
    undefined,
  ],
  ['too many choices', { anyOf: Array(40).fill(object({})) }, undefined],
])('root schemas: %s', (_name, schema, expected) => {
  expect(flattenXaiRootSchema(schema)).toEqual(expected)
})

test.each([
  [{ const: 1 }, { enum: [2, 3] }, true],
  [{ const: 1 }, { type: 'string' }, true],
  [{ const: 1 }, { type: ['integer', 'null'] }, false],
  [{ type: 'integer' }, { type: 'number' }, false],
  [{ type: 'array' }, { type: 'object' }, true],
  [{ minLength: 1 }, { type: 'number' }, false],
])('%j and %j exclude each other: %s', (first, second, isDisjoint) => {
  // Both orders are tried because literals on the left and literals on the right are handled by
  // separate branches.
  expect(xaiSchemasAreProvablyDisjoint(first, second)).toBe(isDisjoint)
  expect(xaiSchemasAreProvablyDisjoint(second, first)).toBe(isDisjoint)
})

test('only known tools, without marks that only OpenAI knows', () => {
  // The property named encrypted has to survive, while the flag of the same name inside its schema
  // has to go.
  const marked = { ...fn, parameters: object({ encrypted: { type: 'string', encrypted: true } }) }
  const body = { tools: [marked, { type: 'custom', name: 'x' }], tool_choice: { type: 'custom', name: 'x' } }
  const clean = { ...fn, parameters: object({ encrypted: { type: 'string' } }) }
  expect(sanitizeXaiTools(body)).toEqual({ tools: [clean], tool_choice: 'none' })
  const fitting = { tools: [fn, search], tool_choice: { type: 'function', name: 'run' } }
  // Identity matters here: a request that already fits must come back as the very same object.
  expect(sanitizeXaiTools(fitting)).toBe(fitting)
})
