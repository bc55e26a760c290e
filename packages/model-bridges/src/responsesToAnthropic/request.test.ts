/*
 * Checks how a Responses request becomes an Anthropic Messages request, and how the address it
 * goes to is put together. Small builders make both sides of a case: the first ones write
 * Responses items, those after them the Messages blocks expected back, so a row reads as input
 * beside output. Several tables run their rows through `build`, which calls buildAnthropicRequest
 * with caching off; the tests of tool names and cache breakpoints call it directly, because they
 * need the mapping or the caching option. Two tests go straight to a helper: the one for schema
 * marks and the one for URLs.
 */
import { expect, test } from 'vitest'
import { stripEncryptedSchemaMarker } from '../shared/schemaMarker'
import type { JsonObject } from '../types'
import { joinAnthropicMessagesUrl } from './handler'
import { buildAnthropicRequest } from './request'
import { packThinking } from './thinkingBlocks'

/**
 * The thinking and tool choice rows lean on this version. Read as 4.05, it lies under 4.06, so it
 * takes a budget of tokens, and under 5.05, so it can be forced to call a tool.
 */
const MODEL = 'claude-sonnet-4-5'

/**
 * Caching stays off so that no cache_control mark gets into the compared messages.
 */
const build = (body: JsonObject, model = MODEL) => buildAnthropicRequest(body, { model, promptCaching: false }).body

const user = (text: string) => ({ type: 'message', role: 'user', content: [{ type: 'input_text', text }] })
const assistant = (text: string) => ({ type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] })
/**
 * The arguments are a JSON string here and an object in `use`, so a conversation row with a call
 * also checks that they are parsed.
 */
const call = (id: string, more: JsonObject = {}) => ({
  type: 'function_call',
  call_id: id,
  name: 'run',
  arguments: '{"a":1}',
  ...more,
})
const output = (id: string, value: unknown = 'ok') => ({ type: 'function_call_output', call_id: id, output: value })
const run = { type: 'function', name: 'run', parameters: { type: 'object', properties: {} } }

const text = (value: string) => ({ type: 'text', text: value })
const use = (id: string, name = 'run') => ({ type: 'tool_use', id, name, input: { a: 1 } })
const result = (id: string, content: unknown = 'ok') => ({ type: 'tool_result', tool_use_id: id, content })
/**
 * Has no tool_use_id; the row that expects it adds the id of the call left without result.
 */
const interrupted = { type: 'tool_result', content: 'The tool call was interrupted.', is_error: true }
const thinking = { type: 'thinking', thinking: 'hm', signature: 'sig' }
const hidden = { type: 'redacted_thinking', data: 'secret' }
/**
 * Packed for another model than the request's, the block unpacks to nothing and leaves no trace in
 * the messages.
 */
const reasoning = (block: JsonObject, model = MODEL) => ({
  type: 'reasoning',
  summary: [],
  encrypted_content: packThinking(block, model),
})

// Rows hold a name, the input and the expected turns. In the row with ids, two calls say '1': the
// first keeps it and takes 'first' from the results queued for that id, the second becomes '1_2'
// and takes 'second'. Call 3 finds no result and gets the interrupted one, while the result for 9
// has no call and turns into two texts. In the row before, the results come in the order of the
// calls, 1 then 2, though they arrived as 2 then 1, and 'wait' moves behind them.
test.each<[string, unknown, [string, unknown[]][]]>([
  ['nothing', [], [['user', [text('Continue.')]]]],
  ['a plain text', 'hi', [['user', [text('hi')]]]],
  [
    'an answer at either end',
    [assistant('a'), user('b'), assistant('c')],
    [
      ['user', [text('Continue.')]],
      ['assistant', [text('a')]],
      ['user', [text('b')]],
      ['assistant', [text('c')]],
      ['user', [text('Continue.')]],
    ],
  ],
  [
    'parallel calls with thinking, and words of the user before the results',
    [user('go'), reasoning(thinking), reasoning(hidden), call('1'), call('2'), user('wait'), output('2'), output('1')],
    [
      ['user', [text('go')]],
      ['assistant', [thinking, hidden, use('1'), use('2')]],
      ['user', [result('1'), result('2'), text('wait')]],
    ],
  ],
  [
    'an id used twice, a call without result, a result without call',
    [user('go'), call('1'), output('1', 'first'), call('1'), output('1', 'second'), call('3'), output('9', 'lost')],
    [
      ['user', [text('go')]],
      ['assistant', [use('1')]],
      ['user', [result('1', 'first')]],
      ['assistant', [use('1_2')]],
      ['user', [result('1_2', 'second')]],
      ['assistant', [use('3')]],
      ['user', [{ ...interrupted, tool_use_id: '3' }, text('[result of an earlier tool call]'), text('lost')]],
    ],
  ],
  [
    'an image as the result, blank texts, thinking of another model, later instructions',
    [
      user('go'),
      reasoning(thinking, 'other'),
      assistant(' '),
      call('1'),
      output('1', [
        { type: 'input_text', text: 'see' },
        { type: 'input_image', image_url: 'data:image/png;base64,AAAA' },
      ]),
      { role: 'developer', content: 'be brief' },
    ],
    [
      ['user', [text('go')]],
      ['assistant', [use('1')]],
      [
        'user',
        [
          result('1', [
            text('see'),
            { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'AAAA' } },
          ]),
          text('be brief'),
        ],
      ],
    ],
  ],
  [
    'messages of other agents',
    [
      { type: 'agent_message', author: 'a\n b', content: [{ type: 'input_text', text: 'hi' }] },
      { type: 'agent_message', content: [{ type: 'encrypted_content', encrypted_content: 'x' }] },
    ],
    [['user', [text('[collab a b]\nhi'), text('[collab message from agent; encrypted payload omitted]')]]],
  ],
])('the conversation: %s', (_, input, expected) => {
  const { messages } = build({ input })
  // The whole list is compared, so a surplus turn fails, too: for the empty input the opening
  // 'Continue.' is a user turn already, and no second one may follow.
  expect(messages).toEqual(expected.map(([role, content]) => ({ role, content })))
})

// Indexes count from zero: in the instructions the text 'a' is 0, so the video is [1].
test.each<[JsonObject, string]>([
  [{ instructions: [{ type: 'input_text', text: 'a' }, { type: 'video' }] }, 'instructions[1].video'],
  [{ input: [user('a'), { role: 'user', content: 5 }] }, 'input[1].content'],
  [{ input: [{ role: 'user', content: [{ type: 'input_audio' }] }] }, 'input[0].content.input_audio'],
  [{ input: [{ role: 'user', content: [{ type: 'input_image', file_id: 'f' }] }] }, 'input_image.file_id'],
  [{ input: [{ role: 'user', content: [{ type: 'input_image' }] }] }, 'input_image.image_url'],
  [
    { input: [{ role: 'user', content: [{ type: 'input_image', image_url: 'file:///a.png' }] }] },
    'input_image.image_url scheme',
  ],
  [
    { input: [{ role: 'user', content: [{ type: 'input_image', image_url: 'data:image/tiff;base64,A' }] }] },
    "input_image media type 'image/tiff'",
  ],
  [{ previous_response_id: 'r' }, 'previous_response_id'],
])('what the protocol cannot say names its field: %j', (body, path) => {
  // `build` runs inside an arrow, since toThrow has to make the call itself. A string matches when
  // the error's message contains it, so the words around the path are free.
  expect(() => build(body)).toThrow(path)
})

/**
 * Ends on the result of a call whose turn carries signed thinking, which is what
 * trailingTurnSupportsThinking asks for. Without the reasoning item the same history turns
 * thinking off, as the third row below shows.
 */
const signedTurn = [user('go'), reasoning(thinking), call('1'), output('1')]
const enabled = (budget_tokens: number) => ({ type: 'enabled', budget_tokens })

// Medium effort stands for 10,000 tokens, cut to half of the answer's limit. With the default
// limit of 32,000 the half is 16,000 and the 10,000 stay; with 3000 the half is 1500, which wins
// and still passes the minimum of 1024. 'claude-opus-5-6' reads as 5.06, past 4.06, so it gets an
// effort in place of a budget.
test.each<[string, JsonObject, JsonObject]>([
  ['a new turn', { input: 'a' }, { thinking: enabled(10_000) }],
  ['results of a turn that thought', { input: signedTurn }, { thinking: enabled(10_000) }],
  ['results of one that did not', { input: [user('go'), call('1'), output('1')] }, { thinking: undefined }],
  ['a forced call', { input: 'a', tools: [run], tool_choice: 'required' }, { thinking: undefined }],
  ['a short answer', { input: 'a', max_output_tokens: 3000 }, { thinking: enabled(1500) }],
  [
    'a model that decides itself',
    { input: 'a', model: 'claude-opus-5-6' },
    { thinking: { type: 'adaptive', display: 'summarized' }, output_config: { effort: 'medium' } },
  ],
])('thinking: %s', (_, { model = MODEL, ...body }, expected) => {
  // The row's model goes into the options, as the request takes its model from there and not from
  // the body.
  const request = build({ reasoning: { effort: 'medium', summary: 'auto' }, ...body }, String(model))
  // toEqual treats a key with undefined like a missing one, so rows that name no output_config
  // also check that none was set.
  expect({ thinking: request.thinking, output_config: request.output_config }).toEqual(expected)
})

const namespaceOf = (name: string, ...tools: JsonObject[]) => ({ type: 'namespace', name, tools })
/**
 * With 'long__' in front these make 66 characters, two more than the longest name that the test
 * below expects, so the name has to be cut.
 */
const long = 'x'.repeat(60)

// `run` in namespace a becomes a__run, which is also the plain name of the function after it, so
// that one gets a suffix of eight hex digits. web_search drops out. The tools from the history's
// items follow those of the request.
test('every tool gets a name of its own, wherever it was declared', () => {
  const { body, mapping } = buildAnthropicRequest(
    {
      tools: [
        run,
        namespaceOf('a', run),
        { ...run, name: 'a__run' },
        namespaceOf('long', { ...run, name: long }),
        { type: 'web_search' },
      ],
      input: [
        {
          type: 'additional_tools',
          tools: [namespaceOf('functions', { type: 'custom', name: 'exec' }), { type: 'tool_search' }],
        },
        { type: 'tool_search_output', call_id: '1', tools: [namespaceOf('found', run)] },
      ],
    },
    { model: MODEL, promptCaching: false },
  )
  const names = (body.tools as JsonObject[]).map((tool) => String(tool.name))
  expect(names).toEqual([
    'run',
    'a__run',
    expect.stringMatching(/^a__run__[0-9a-f]{8}$/),
    expect.stringMatching(/^long__x+__[0-9a-f]{8}$/),
    'functions__exec',
    'tool_search',
    'found__run',
  ])
  // The long name fills the 64 exactly: 54 characters of its start, two underscores and the eight
  // digits.
  expect(Math.max(...names.map((name) => name.length))).toBe(64)
  // The way back: a wire name must lead to the tool's own name, without namespace, suffix or cut.
  expect(names.map((name) => mapping.byWireName.get(name)?.name)).toEqual([
    'run',
    'run',
    'a__run',
    long,
    'exec',
    'tool_search',
    'run',
  ])
})

const spaced = namespaceOf('ns', run)

// Rows hold the choice, its Messages form and the names of the tools that are sent. The plain
// string 'run' means the tool without a namespace, so ns__run goes. Where allowed_tools names just
// a tool that doesn't exist, the list is sent empty and tool_choice is left out.
test.each<[unknown, unknown, string[]]>([
  [undefined, { type: 'auto' }, ['run', 'ns__run', 'edit']],
  ['required', { type: 'any' }, ['run', 'ns__run', 'edit']],
  ['none', { type: 'none' }, ['run', 'ns__run', 'edit']],
  [{ type: 'function', name: 'run', namespace: 'ns' }, { type: 'tool', name: 'ns__run' }, ['run', 'ns__run', 'edit']],
  [{ type: 'custom', name: 'edit' }, { type: 'tool', name: 'edit' }, ['run', 'ns__run', 'edit']],
  [
    { type: 'allowed_tools', mode: 'required', tools: ['run', { type: 'custom', name: 'edit' }] },
    { type: 'any' },
    ['run', 'edit'],
  ],
  [{ type: 'allowed_tools', tools: [{ type: 'function', name: 'nobody' }] }, undefined, []],
])('tool choice %j', (choice, expected, names) => {
  const body = build({ input: 'a', tools: [run, spaced, { type: 'custom', name: 'edit' }], tool_choice: choice })
  expect(body.tool_choice).toEqual(expected)
  expect((body.tools as JsonObject[]).map((tool) => tool.name)).toEqual(names)
})

// Under `properties` the keys are names, so `encrypted` stays there while the mark inside its
// schema goes. Values of `enum` are data and stay untouched. The mark goes whatever its value,
// false included.
test('only the mark "encrypted" leaves a schema, no property of that name', () => {
  const schema = {
    encrypted: true,
    properties: { encrypted: { type: 'string', encrypted: true }, b: { enum: [{ encrypted: 1 }] } },
    anyOf: [{ encrypted: false, type: 'object' }],
  }
  expect(stripEncryptedSchemaMarker(schema)).toEqual({
    properties: { encrypted: { type: 'string' }, b: { enum: [{ encrypted: 1 }] } },
    anyOf: [{ type: 'object' }],
  })
})

// The marks sit on the last tool, the system text and turns of the user. With true, these are the
// last two, 2 and 4; with 'top-level', the mark on turn 4 gives way to one on the body itself,
// whose path is the empty string.
test.each<[boolean | 'top-level', string[]]>([
  [true, ['tools.1', 'system.0', 'messages.2.0', 'messages.4.0']],
  ['top-level', ['', 'tools.1', 'system.0', 'messages.2.0']],
  [false, []],
])('cache breakpoints: %s', (promptCaching, expected) => {
  const input = [user('a'), assistant('b'), user('c'), assistant('d'), user('e')]
  const tools = [run, { ...run, name: 'last' }]
  const { body } = buildAnthropicRequest({ instructions: 'x', input, tools }, { model: MODEL, promptCaching })
  const found: string[] = []
  // Walks the whole body and notes where cache_control sits. Array indexes come as keys, so a
  // message's block has the path messages.2.content.0; dropping 'content.' makes it messages.2.0.
  const look = (value: unknown, path: string[]): void => {
    if (typeof value !== 'object' || value === null) return
    if ('cache_control' in value) found.push(path.join('.').replace('content.', ''))
    for (const [key, child] of Object.entries(value)) look(child, [...path, key])
  }
  look(body, [])
  // The walk finds the marks in the order of the body's keys, which the rows needn't follow, so
  // both sides are sorted.
  expect(found.sort()).toEqual([...expected].sort())
})

// A version that ends the base and begins the path is written once, the queries of both are joined
// and the base's fragment is dropped. Credentials or the scheme ftp make the base invalid. The
// last paths fail for their form: two slashes in front, encoded dots or slashes, a broken escape,
// a fragment, a backslash, a letter beyond ASCII, and a length of 2049 characters.
test.each([
  ['https://a.example/api/v1/', '/v1/messages', 'https://a.example/api/v1/messages'],
  ['https://a.example/v1?k=1#x', 'v1/messages?beta=true', 'https://a.example/v1/messages?k=1&beta=true'],
  ['https://a.example/other', '/messages', 'https://a.example/other/messages'],
  ['https://me:pw@a.example', '/v1/messages', 'invalid upstream base URL'],
  ['ftp://a.example', '/v1/messages', 'invalid upstream base URL'],
  ...['//evil', '/a/%2e%2E/b', '/a%2Fb', '/a%zz', '/a#b', '/a\\b', '/ä', `/${'a'.repeat(2048)}`].map((path) => [
    'https://a.example',
    path,
    'invalid Anthropic messages path',
  ]),
])('%s with %s', (base, path, expected) => {
  const join = () => joinAnthropicMessagesUrl(base, path)
  // An expected value that begins with http is the address itself; the others are error messages.
  if (expected.startsWith('http')) expect(join()).toBe(expected)
  else expect(join).toThrow(expected)
})
