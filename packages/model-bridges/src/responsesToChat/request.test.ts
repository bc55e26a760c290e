/*
 * Checks the Chat request that buildChatRequest makes from a Responses request, through its body
 * alone. Three tables cover the history, the features that must be refused, and the tool choice.
 * The small builders at the top make the items on the Responses side and the messages expected on
 * the Chat side, with matching defaults, so a row shows just what matters to it.
 */
import { expect, test } from 'vitest'
import { objectsOf } from '../shared/json'
import type { JsonObject } from '../types'
import type { ChatCapabilities } from './capabilities'
import { TOOL_RESULT_MEDIA_MOVED_MARKER as MOVED, TOOL_RESULT_MEDIA_OMITTED_MARKER as OMITTED } from './media'
import { buildChatRequest } from './request'

/**
 * The same image in both forms: the Responses side has the URL and the detail side by side, the
 * Chat side nests them under image_url.
 */
const image = { type: 'input_image', image_url: 'data:image/png;base64,AA', detail: 'high' }
const chatImage = { type: 'image_url', image_url: { url: 'data:image/png;base64,AA', detail: 'high' } }
/**
 * Its default name and arguments are those of chatCall, so call('a') is expected to come out as
 * chatCall('a').
 */
const call = (call_id: string, name = 'run') => ({ type: 'function_call', call_id, name, arguments: '{"a":1}' })
/**
 * Takes a string or a list of parts as its value, since tool results may hold media. The default
 * matches that of result.
 */
const output = (call_id: string, value: unknown = 'done') => ({ type: 'function_call_output', call_id, output: value })
/**
 * Content is a list here even for a single part.
 */
const message = (role: string, ...content: unknown[]) => ({ type: 'message', role, content })
const text = (value: string) => ({ type: 'input_text', text: value })
const chatCall = (id: string, name = 'run', args = '{"a":1}') => ({
  id,
  type: 'function',
  function: { name, arguments: args },
})
/**
 * The tool message expected for a call; its id must be that of the call, not of the output item.
 */
const result = (tool_call_id: string, content = 'done') => ({ role: 'tool', tool_call_id, content })

/**
 * Fills in a model and an input, so a row can leave out what it doesn't test. A row's own input
 * replaces "hi".
 */
const build = (request: JsonObject, capabilities: ChatCapabilities = {}) =>
  buildChatRequest({ model: 'm', input: 'hi', ...request }, capabilities).body

// Each row has a title, the input items, the capabilities and the full list of messages expected.
// Order is part of the check: where the result of b comes in before that of a, with a user message
// between them, both are still expected behind the assistant message in the order of the calls,
// and the user message after them.
test.each<[string, unknown[], ChatCapabilities, unknown[]]>([
  [
    'instructions join at the head, later ones keep their place',
    [
      message('developer', text('a')),
      message('system', text('b')),
      message('user', text('1'), text('2')),
      message('developer', text('c')),
    ],
    {},
    [
      { role: 'system', content: 'base\n\na\n\nb' },
      { role: 'user', content: '1\n2' },
      { role: 'system', content: 'c' },
    ],
  ],
  [
    'one turn of text, reasoning and parallel calls is one message, its results behind it',
    [
      { type: 'reasoning', summary: [{ type: 'summary_text', text: 'hm' }] },
      message('assistant', { type: 'output_text', text: 'I run' }),
      call('a'),
      call('b'),
      output('b', 'second'),
      message('user', text('wait')),
      output('a', 'first'),
    ],
    { reasoningHistoryField: 'reasoning_content' },
    [
      { role: 'assistant', content: 'I run', reasoning_content: 'hm', tool_calls: [chatCall('a'), chatCall('b')] },
      result('a', 'first'),
      result('b', 'second'),
      { role: 'user', content: 'wait' },
    ],
  ],
  [
    'a call without result and a result without call',
    [call('a'), message('user', text('next')), output('x', 'lost')],
    {},
    [
      { role: 'assistant', content: null, tool_calls: [chatCall('a')] },
      result('a', 'The tool call was interrupted.'),
      { role: 'user', content: 'next' },
      { role: 'user', content: '[result of an earlier tool call]\nlost' },
    ],
  ],
  [
    'media of tool results move behind all results of the turn',
    [call('a'), call('b'), output('a', [text('see'), image]), output('b')],
    { imageInput: 'image_url' },
    [
      { role: 'assistant', content: null, tool_calls: [chatCall('a'), chatCall('b')] },
      result('a', `see\n${MOVED}`),
      result('b'),
      { role: 'user', content: [chatImage] },
    ],
  ],
  [
    'media for a model that takes none',
    [message('user', text('look'), image), call('a'), output('a', [image])],
    {},
    [
      { role: 'user', content: `look\n${OMITTED}` },
      { role: 'assistant', content: null, tool_calls: [chatCall('a')] },
      result('a', OMITTED),
    ],
  ],
  [
    'media in a message',
    [message('user', text('look'), image, { type: 'input_file', filename: 'a.pdf', file_data: 'data:x' })],
    { imageInput: 'image_url', fileInput: 'file' },
    [
      {
        role: 'user',
        content: [
          { type: 'text', text: 'look' },
          chatImage,
          { type: 'file', file: { file_data: 'data:x', filename: 'a.pdf' } },
        ],
      },
    ],
  ],
  [
    'tools of other kinds under their function names',
    [
      { type: 'custom_tool_call', call_id: 'a', name: 'apply_patch', input: 'x\n' },
      { type: 'custom_tool_call_output', call_id: 'a', output: 'ok' },
      { type: 'tool_search_call', call_id: 'b', arguments: { query: 'q' } },
      {
        type: 'tool_search_output',
        call_id: 'b',
        tools: [{ type: 'namespace', name: 'n', tools: [{ type: 'function', name: 't' }] }],
      },
      { ...call('c', 't'), namespace: 'n' },
      output('c'),
    ],
    {},
    [
      { role: 'assistant', content: null, tool_calls: [chatCall('a', 'apply_patch', '{"input":"x\\n"}')] },
      result('a', 'ok'),
      { role: 'assistant', content: null, tool_calls: [chatCall('b', 'tool_search', '{"query":"q"}')] },
      result('b', 'Tools found: n__t'),
      { role: 'assistant', content: null, tool_calls: [chatCall('c', 'n__t')] },
      result('c'),
    ],
  ],
  [
    'what some services miss in a history of calls',
    [call('a'), output('a')],
    { toolCallReasoningPlaceholder: true, googleThoughtSignaturePlaceholder: true },
    [
      {
        role: 'assistant',
        content: null,
        reasoning_content: expect.stringMatching(/\S/),
        tool_calls: [
          { ...chatCall('a'), extra_content: { google: { thought_signature: 'skip_thought_signature_validator' } } },
        ],
      },
      result('a'),
    ],
  ],
])('%s', (_name, input, capabilities, messages) => {
  // Only the row about instructions has a developer message, so it alone gets "base" as its
  // instructions. There "base", "a" and "b" must join in one system message, while "c" stays
  // behind the user message.
  const instructions = JSON.stringify(input).includes('developer') ? 'base' : undefined
  // Compares the whole list, so an extra message fails as much as a missing one.
  expect(build({ input, instructions }, capabilities).messages).toEqual(messages)
})

// Each row pairs a request with the exact message of its error, which is the path of the feature
// that has no Chat form.
test.each([
  [{ previous_response_id: 'r' }, 'previous_response_id'],
  [{ input: [message('user', { type: 'input_image', file_id: 'f' })] }, 'input_image.file_id'],
  [{ input: [message('user', { type: 'input_file', file_id: 'f' })] }, 'input_file.file_id'],
  [{ tool_choice: { type: 'allowed_tools' } }, 'tool_choice'],
  [{ input: [{ type: 'item_reference', id: 'x' }] }, 'input[0].item_reference'],
])('%j cannot be said', (request, path) => {
  // Images and files are both allowed here, so the file_id rows fail because of the id and not
  // because the service takes no media.
  const all = { imageInput: 'image_url', fileInput: 'file' } as const
  // The matcher compares the whole message; a plain string given to toThrow would accept any
  // message that contains it.
  expect(() => build(request as JsonObject, all)).toThrow(expect.objectContaining({ message: path }))
})

/**
 * Used as one shared object: the last test tells it from other tools by identity.
 */
const search = { type: 'web_search' }
const run = { type: 'function', name: 'run', parameters: {} }
/**
 * An ordinary function that merely bears the name of the hosted search. It must stay in the
 * request and stay selectable.
 */
const ownSearch = { type: 'function', name: 'web_search', parameters: {} }
const named = (name: string) => ({ type: 'function', function: { name } })

// Each row has the choice, the tools and the choice expected. Picking the hosted search falls back
// to "auto" when run is left, and the same choice by function name does so too, unless the request
// brings its own function of that name. A function in a namespace is chosen by its joined name,
// n__run.
test.each<[unknown, unknown[], unknown]>([
  [undefined, [run], undefined],
  ['none', [run], 'none'],
  ['required', [run, search], 'required'],
  [search, [run, search], 'auto'],
  [{ type: 'function', name: 'web_search' }, [run, search], 'auto'],
  [{ type: 'function', name: 'web_search' }, [run, ownSearch], named('web_search')],
  [
    { type: 'function', name: 'run', namespace: 'n' },
    [{ type: 'namespace', name: 'n', tools: [run] }],
    named('n__run'),
  ],
  [{ type: 'tool_search' }, [{ type: 'tool_search' }], named('tool_search')],
  // A choice without tools is refused by the services.
  ['required', [search], undefined],
])('tool choice %j of %j', (tool_choice, tools, expected) => {
  // An undefined choice is passed on as such, which the first row uses for a request that makes
  // none.
  const body = build({ tool_choice, tools })
  expect(body.tool_choice).toEqual(expected)
  // All tools but the hosted search must arrive. The count also fits the namespace row, since its
  // one namespace holds one function. With the search alone no tools are expected, and so no
  // choice.
  expect(objectsOf(body.tools)).toHaveLength(tools.filter((tool) => tool !== search).length)
})
