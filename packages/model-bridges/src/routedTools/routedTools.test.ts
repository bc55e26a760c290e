/*
 * Checks tool routing from the request on its way up to the calls on their way back, both as whole
 * values and as streamed events. Most cases share one request whose names clash on purpose, and
 * small builders make its tools, calls and events. Further tables cover the parts alone: the tool
 * choice, accepted names, the reader for streamed text, unwrapping, and the repair of whole
 * numbers.
 */
import { expect, test } from 'vitest'
import { rewriteEvents } from '../sse/blocks'
import type { JsonObject, SseBlockRewrite } from '../types'
import { createArgumentRepair } from './argumentRepair'
import { createInputReader, unwrapArguments } from './customInput'
import { toolChoiceAllowsRoutedCustomTool } from './customTools'
import { routeTools, type ToolRoute } from './index'
import { acceptedNames, collectAmbiguousDottedAliases, declaredTools } from './naming'

/**
 * The two extremes: one upstream needs every conversion, the other needs none.
 */
const plain: ToolRoute = { supportsCustomTools: false, supportsNamespaces: false, supportsToolSearch: false }
const everything: ToolRoute = { supportsCustomTools: true, supportsNamespaces: true, supportsToolSearch: true }

/**
 * Later fields win, so a test can replace the empty parameters.
 */
const fn = (name: string, more: JsonObject = {}) => ({ type: 'function', name, parameters: {}, ...more })
const custom = (name: string) => ({ type: 'custom', name, description: 'd' })
const space = (name: string, ...tools: JsonObject[]) => ({ type: 'namespace', name, tools })

/**
 * Each clash has its purpose: find is in a and b and so is ambiguous, only is in b alone, and run
 * is both plain and in functions. Namespace c appears just in the result of a past search.
 */
const request = {
  tools: [
    fn('run'),
    space('a', fn('find'), custom('edit')),
    space('b', fn('find'), fn('only')),
    { type: 'tool_search' },
  ],
  input: [
    { type: 'additional_tools', tools: [space('functions', custom('exec'), fn('run'))] },
    { type: 'custom_tool_call', id: 'ctc_1', call_id: '1', name: 'edit', namespace: 'a', input: 'x"y' },
    { type: 'custom_tool_call_output', id: 'ctco_1', call_id: '1', output: 'ok' },
    {
      type: 'tool_search_call',
      id: 'tsc_2',
      call_id: '2',
      execution: 'client',
      status: 'completed',
      arguments: { query: 'q' },
    },
    {
      type: 'tool_search_output',
      id: 'tso_2',
      call_id: '2',
      execution: 'client',
      status: 'completed',
      tools: [space('c', fn('new'))],
    },
    { type: 'function_call', call_id: '3', name: 'find', namespace: 'b', arguments: '{}' },
  ],
  tool_choice: {
    type: 'allowed_tools',
    mode: 'auto',
    tools: [{ type: 'custom', name: 'edit', namespace: 'a' }, { type: 'tool_search' }],
  },
}

test('an upstream that knows only functions gets only functions', () => {
  // The copy proves that routing leaves the caller's request as it was.
  const before = structuredClone(request)
  const { body } = routeTools(request, plain)
  expect(request).toEqual(before)
  const names = (tools: unknown) => (tools as JsonObject[]).map((tool) => `${tool.type} ${tool.name}`)
  // The search tool has no name of its own and gets tool_search. The tool c__new stands last
  // because found tools are appended to the list, and their namespace is flattened like the
  // others.
  expect(names(body.tools)).toEqual(
    ['run', 'a__find', 'a__edit', 'b__find', 'b__only', 'tool_search', 'c__new'].map((name) => `function ${name}`),
  )
  const [added, ...history] = body.input as JsonObject[]
  // From the functions namespace exec keeps its bare name, while run is dropped because the plain
  // list already has it.
  expect(names(added?.tools)).toEqual(['function exec'])
  // Ids follow the new types: ctc_1 becomes fc_1, ctco_1 becomes fco_1 and tsc_2 becomes fc_2. The
  // search output loses its id, and the last call, which had none, gains none. The quote in x"y is
  // escaped inside the JSON wrapper.
  expect(history).toEqual([
    { type: 'function_call', id: 'fc_1', call_id: '1', name: 'a__edit', arguments: '{"input":"x\\"y"}' },
    { type: 'function_call_output', id: 'fco_1', call_id: '1', output: 'ok' },
    {
      type: 'function_call',
      id: 'fc_2',
      call_id: '2',
      status: 'completed',
      name: 'tool_search',
      arguments: '{"query":"q"}',
    },
    { type: 'function_call_output', call_id: '2', output: expect.stringContaining('"new"') },
    { type: 'function_call', call_id: '3', name: 'b__find', arguments: '{}' },
  ])
  // Both chosen tools are now functions, so the choice has to name them as functions too.
  expect(body.tool_choice).toMatchObject({
    tools: [fn('a__edit'), fn('tool_search')].map(({ type, name }) => ({ type, name })),
  })
})

test('an upstream that knows everything gets the very body', () => {
  // Identity, not equality: an upstream without needs must cost no copy.
  expect(routeTools(request, everything).body).toBe(request)
  // A lone plain function has nothing to restore, so there is no stream rewrite to run.
  const routed = routeTools({ tools: [fn('run')] }, plain)
  expect(routed.createRewrite()).toBeUndefined()
})

/**
 * A finished call as the upstream sends it, with an fc_ id that must change when the type does.
 */
const call = (name: string, more: JsonObject = {}) => ({
  type: 'function_call',
  id: 'fc_9',
  status: 'completed',
  name,
  ...more,
})
/**
 * The request's own choice allows just edit and the search; auto lets the other names be restored
 * too.
 */
const open = { ...request, tool_choice: 'auto' }

// The bare find stays because two tools have it, and a.find stays because an ambiguous name spoils
// its dotted forms as well. The call with namespace x shows that a namespace already given is not
// overwritten.
test.each<[string, JsonObject, JsonObject]>([
  ['a namespaced name', call('a__find'), { name: 'find', namespace: 'a' }],
  ['a dotted one', call('b.only'), { name: 'only', namespace: 'b' }],
  ['a bare one', call('only'), { name: 'only', namespace: 'b' }],
  ['a bare one that two have', call('find'), { name: 'find' }],
  ['a dotted one of them', call('a.find'), { name: 'a.find' }],
  ['a plain tool', call('run'), { name: 'run' }],
  ['a call that has its namespace', call('only', { namespace: 'x' }), { name: 'only', namespace: 'x' }],
  [
    'a custom tool',
    call('a__edit', { arguments: '{"input":"x"}' }),
    { type: 'custom_tool_call', id: 'ctc_9', name: 'edit', namespace: 'a', input: 'x' },
  ],
  [
    'the tool of code mode, with the wrapper forgotten',
    call('exec', { arguments: 'text(1)' }),
    { type: 'custom_tool_call', id: 'ctc_9', name: 'exec', namespace: 'functions', input: 'text(1)' },
  ],
  [
    'the search',
    call('tool_search', { arguments: '{"query":"q"}' }),
    { type: 'tool_search_call', id: 'tsc_9', execution: 'client', arguments: { query: 'q' } },
  ],
])('%s comes back as the agent declared it', (_, item, expected) => {
  const { value } = routeTools(open, plain).restore({ output: [item] })
  // Where the type changes, status is the one field taken over, so leftover arguments would fail
  // the test. Otherwise the item itself is expected back; an undefined namespace counts as absent
  // for toEqual.
  const base = expected.type ? { status: 'completed' } : { ...item, namespace: undefined }
  expect(value).toEqual({ output: [{ ...base, ...expected }] })
})

test('a tool that the choice left out is no tool of the agent', () => {
  // The choice names edit in a and the search, so b__only has no alias and comes back untouched.
  expect(routeTools(request, plain).restore(call('b__only')).changed).toBe(false)
  // With none the alias map is empty.
  expect(routeTools({ ...request, tool_choice: 'none' }, plain).restore(call('b__only')).changed).toBe(false)
})

/**
 * Sends events through a rewrite as SSE blocks and parses what comes out. A missing rewrite gives
 * an empty list, so a test that expects events fails.
 */
function run(rewrite: SseBlockRewrite | undefined, events: readonly JsonObject[]): JsonObject[] {
  const blocks = events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`)
  return blocks
    .flatMap((block) => rewrite?.(block) ?? [])
    .map((block) => {
      const event = JSON.parse(/^data: (.*)$/m.exec(block)?.[1] ?? '')
      // Guards the rule that a rewritten block renames its event line along with the type in its
      // data.
      expect(block).toContain(`event: ${event.type}\n`)
      return event
    })
}

/**
 * Without an item_id a piece can be matched by its output_index alone.
 */
const args = (output_index: number, delta: string, more: JsonObject = {}) => ({
  type: 'response.function_call_arguments.delta',
  output_index,
  delta,
  ...more,
})
const item = (event: 'added' | 'done', output_index: number, value: JsonObject) => ({
  type: `response.output_item.${event}`,
  output_index,
  item: value,
})

test('the text of a custom tool streams without its wrapper, and pieces that come too early wait', () => {
  // Comes before its item and ends in the middle of an escape, so it tests the waiting and the
  // reader at once.
  const early = args(0, '{ "input": "a\\')
  const started = call('a__edit', { status: 'in_progress', arguments: '' })
  // The text a, newline, b, 😀 is cut inside the newline escape and between the two halves of the
  // emoji. Place 1 is the search and place 2 a plain function, to show how their pieces differ.
  const events = [
    early,
    item('added', 0, started),
    args(0, 'nb\\ud83d', { item_id: 'fc_9' }),
    args(0, '\\ude00"}', { item_id: 'fc_9' }),
    item('added', 1, call('tool_search', { id: 'fc_s', arguments: '' })),
    args(1, '{"query":"q"}'),
    item('added', 2, call('run', { id: 'fc_r' })),
    args(2, '{}'),
    item('done', 0, call('a__edit', { arguments: '{"input":"a\\nb😀"}' })),
    { type: 'response.completed', response: { output: [call('b__only')] } },
  ]
  const out = run(routeTools(open, plain).createRewrite(), events)
  // Ten events go in and nine come out, since the piece of the search is dropped. The early piece
  // follows its item and gives a; the next gives the newline and b but keeps back the first half
  // of the emoji until the second arrives.
  expect(out.map((event) => [event.type, event.delta ?? (event.item as JsonObject | undefined)?.type])).toEqual([
    ['response.output_item.added', 'custom_tool_call'],
    ['response.custom_tool_call_input.delta', 'a'],
    ['response.custom_tool_call_input.delta', '\nb'],
    ['response.custom_tool_call_input.delta', '😀'],
    ['response.output_item.added', 'tool_search_call'],
    ['response.output_item.added', 'function_call'],
    ['response.function_call_arguments.delta', '{}'],
    ['response.output_item.done', 'custom_tool_call'],
    ['response.completed', undefined],
  ])
  // This is the early piece, which had no id at first: it was given fc_9 and left as ctc_9.
  expect(out[1]?.item_id).toBe('ctc_9')
  // The finished item has the whole text, equal to the deltas put together.
  expect(out[7]?.item).toMatchObject({ name: 'edit', namespace: 'a', input: 'a\nb😀' })
  // Calls inside the closing response are restored as well, not just those in item events.
  expect(out[8]?.response).toMatchObject({ output: [{ name: 'only', namespace: 'b' }] })
})

// A missing choice allows the tool, as required does. A selector may name it by edit with or
// without the namespace, or by its wire name a__edit; one fitting entry in allowed_tools is
// enough.
test.each<[unknown, boolean]>([
  [undefined, true],
  ['required', true],
  ['none', false],
  [{ type: 'custom', name: 'edit', namespace: 'a' }, true],
  [{ type: 'custom', name: 'edit' }, true],
  [{ type: 'custom', name: 'other' }, false],
  [
    {
      type: 'allowed_tools',
      tools: [
        { type: 'function', name: 'x' },
        { type: 'custom', name: 'a__edit' },
      ],
    },
    true,
  ],
  [{ type: 'web_search' }, false],
])('the choice %j lets a custom tool be called: %s', (tool_choice, expected) => {
  expect(toolChoiceAllowsRoutedCustomTool({ tool_choice }, 'a__edit', new Set(['a__edit', 'exec']))).toBe(expected)
})

test('the names that a declaration accepts', () => {
  const tools = [space('a', fn('find'), fn('exec')), space('b', fn('find')), space('functions', fn('run'))]
  // Having find in a and b leaves it just the wire names. The tool exec in a may be called a.exec
  // but not exec, a name too common to accept, and run in functions has its bare name alone.
  const names = ['a__find', 'a__exec', 'a.exec', 'b__find', 'run']
  const ambiguous = collectAmbiguousDottedAliases({ tools })
  expect(declaredTools({ tools }).flatMap((tool) => acceptedNames(tool, ambiguous))).toEqual(names)
})

// Each text is the first piece given to a new reader. Half a key or half an escape yields nothing
// yet, and what follows the closing quote is not part of the text.
test.each([
  ['{"inp', ''],
  ['{"input":"', ''],
  [' { "input" : "a\\t\\u00e9\\"b', 'a\té"b'],
  ['{"input":"a\\u00', 'a'],
  ['{"input":"a","b":"c"}', 'a'],
])('what is known of %s', (text, expected) => {
  expect(createInputReader().push(text)).toBe(expected)
})

// The three ways to fail: no arguments, broken JSON, and an input that is no string. The restoring
// code catches such errors and falls back to the raw text.
test.each([
  [undefined, 'no function arguments'],
  ['{', 'not valid JSON'],
  ['{"input":1}', 'no string input'],
])('arguments %j without a text', (text, message) => {
  expect(() => unwrapArguments({ arguments: text })).toThrow(message)
})

/**
 * One integer and one string field, so the cases can show that the declared type decides.
 */
const counter = fn('count', { parameters: { properties: { n: { type: 'integer' }, s: { type: 'string' } } } })

// The number 3.0 becomes 3 and "7" becomes 7 for the integer n, while "1.0" stays because s is a
// string. Text without need of repair keeps its spacing. Numbers too large to be held exactly, or
// at all, and unfinished JSON stay as written.
test.each([
  ['{"n": 3.0, "s": "1.0"}', '{"n":3,"s":"1.0"}'],
  ['{"n":"7"}', '{"n":7}'],
  ['', '{}'],
  ['{ "n": 3, "s": "v1.0" }', '{ "n": 3, "s": "v1.0" }'],
  ['{"n": 9007199254740993.0}', '{"n": 9007199254740993.0}'],
  ['{"n": 1e999}', '{"n": 1e999}'],
  ['{"n": 3.0', '{"n": 3.0'],
])('whole numbers in %s', (text, expected) => {
  // A new rewrite for each case, so no state passes from one to the next.
  const rewrite = rewriteEvents([createArgumentRepair({ tools: [counter] })])
  const [event] = run(rewrite, [item('done', 0, call('count', { arguments: text }))])
  expect(event?.item).toMatchObject({ arguments: expected })
})
