/*
 * Checks three kinds of repair: those of request bodies, the removal of namespaces that repeat a
 * tool's name, and the recognition of errors that refuse images. Small builders make inputs that
 * differ in one detail, and tables pair them with the result. The table of body repairs also holds
 * them to copy on write: the argument stays as it was, and a body that needs nothing comes back as
 * the same object, not as an equal copy.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../types'
import {
  annotateEmptyResponsesToolOutputs,
  backfillWebSearchQueries,
  EMPTY_TOOL_OUTPUT_ANNOTATION,
  isWhitespaceOnlyTextPartArray,
  stripCanonicalOnlyToolFields,
} from './bodyRepairs'
import { isUnsupportedResponsesImageErrorPayload } from './imageErrors'
import { createNamespaceScrub } from './selfNamedNamespaces'

const search = (action: JsonObject) => ({ input: [{ type: 'web_search_call', action: { type: 'search', ...action } }] })
const output = (value: unknown) => ({ input: [{ type: 'function_call_output', output: value }, { type: 'message' }] })
/**
 * The text replaces the whole output, a list included, while the message behind it stays.
 */
const annotated = output(EMPTY_TOOL_OUTPUT_ANNOTATION)
const blank = [{ type: 'input_text', text: ' ' }]
/**
 * The image makes this list count as output, although the text beside it is blank.
 */
const image = [...blank, { type: 'input_image' }]

type Repair = (body: JsonObject) => JsonObject

/** Without a third value the very input must come back. */
test.each<[Repair, JsonObject, JsonObject?]>([
  [backfillWebSearchQueries, search({ queries: [] }), search({ query: '', queries: [''] })],
  [backfillWebSearchQueries, search({ query: 'a', queries: [] }), search({ query: 'a', queries: ['a'] })],
  [backfillWebSearchQueries, search({ queries: ['a', 'b'] }), search({ query: 'a', queries: ['a', 'b'] })],
  [backfillWebSearchQueries, search({ query: 'a' }), search({ query: 'a', queries: ['a'] })],
  [backfillWebSearchQueries, search({ query: 'a', queries: ['b'] })],
  [backfillWebSearchQueries, search({ queries: ['a', 1] })],
  [backfillWebSearchQueries, { input: 'text' }],
  [annotateEmptyResponsesToolOutputs, output(''), annotated],
  [annotateEmptyResponsesToolOutputs, output(blank), annotated],
  [annotateEmptyResponsesToolOutputs, output(image)],
  [annotateEmptyResponsesToolOutputs, output('x')],
  [
    stripCanonicalOnlyToolFields,
    {
      tools: [
        { type: 'web_search', external_web_access: false },
        { type: 'function', defer_loading: true },
      ],
      input: [{ type: 'additional_tools', tools: [{ type: 'function', name: 'a', output_schema: {} }] }],
    },
    {
      tools: [{ type: 'web_search' }, { type: 'function', defer_loading: true }],
      input: [{ type: 'additional_tools', tools: [{ type: 'function', name: 'a' }] }],
    },
  ],
  [stripCanonicalOnlyToolFields, { tools: [{ type: 'function', external_web_access: 1 }], input: [] }],
])('%o %j', (repair, body, expected) => {
  // A deep copy taken before the call: a repair that wrote into its argument would otherwise
  // change both sides of the comparison.
  const before = structuredClone(body)
  const repaired = repair(body)
  expect(body).toEqual(before)
  if (expected) expect(repaired).toEqual(expected)
  else expect(repaired).toBe(body)
})

// An empty list counts as blank because no part contradicts it. The image part has no text to
// judge, and that alone makes its list count as filled.
test.each<[unknown[], boolean]>([
  [[], true],
  [[...blank, { type: 'refusal', refusal: '\n' }], true],
  [image, false],
  [[{ type: 'text', text: 'a' }], false],
])('%j holds only blanks: %s', (parts, expected) => {
  expect(isWhitespaceOnlyTextPartArray(parts)).toBe(expected)
})

test('a namespace that repeats the name goes, unless there is such a namespace', () => {
  // Holds a tool of its own name, so a call of "real" in the namespace "real" is correct and must
  // keep it.
  const real = { type: 'namespace', name: 'real', tools: [{ type: 'function', name: 'real' }] }
  const body = { tools: [{ type: 'custom', name: 'edit' }, { type: 'function', name: 'run' }, real] }
  const repair = createNamespaceScrub(body)
  const call = (type: string, name: string, namespace = name) => ({ type, name, namespace })
  // The request has "edit" as a custom tool and "run" as a function. A custom tool may be called
  // in either form, so both calls of "edit" lose the namespace; "run" loses it only as a function
  // call. The last call keeps its namespace because "other" is not the tool's name.
  const calls = [
    call('custom_tool_call', 'edit'),
    call('function_call', 'edit'),
    call('function_call', 'run'),
    call('custom_tool_call', 'run'),
    call('function_call', 'real'),
    call('function_call', 'run', 'other'),
  ]
  const repaired = repair({ response: { output: calls } }, '')
  const { output: repairedCalls } = repaired.response as { output: JsonObject[] }
  expect(repairedCalls.map((item) => 'namespace' in item)).toEqual([false, false, false, true, true, true])
  const untouched = { response: { output: calls.slice(3) } }
  expect(repair(untouched, '')).toBe(untouched)
})

const error = (code: string, message: string) => JSON.stringify({ error: { code, message } })
/**
 * The fields at the end keep the text from being JSON as a whole; the error inside can be parsed
 * once they are cut off.
 */
const wrapped = (body: string) => `unexpected status 400 Bad Request: ${body}, url: http://a/responses, request id: 5`

test.each([
  [error('unsupported_feature', 'input_image.file_id'), true],
  [error('unsupported_feature', 'input_audio'), false],
  [error('other', 'input_image'), false],
  [wrapped(error('unsupported_feature', 'input_image')), true],
  [wrapped('this model takes no image input'), true],
  [wrapped('the image is too large'), false],
  ['not JSON, image input', false],
])('%s says that images are refused: %s', (text, expected) => {
  // Plain words count only behind the status prefix: without it the text has to be a JSON error
  // with the right code and a message about images.
  expect(isUnsupportedResponsesImageErrorPayload(text)).toBe(expected)
})
