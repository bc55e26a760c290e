/*
 * Checks the functions and recovery rules that rewrite request bodies, mostly by tables that pair
 * a body with the body expected after the change. Small builders make the tools, messages and
 * blocks, one set for Responses items and one for Messages blocks, and later tables borrow from
 * both. Some functions work on parsed bodies, others on raw bytes, and for the latter the bodies
 * are serialised on the way in and parsed again on the way out. For recovery rules the error text
 * comes first: a rule has to recognise it before its strip is tried. An expected undefined means
 * that the function reports nothing to change, which is not the same as handing back an equal
 * body.
 */
import { expect, test } from 'vitest'
import { IMAGE_OMITTED } from '../images/inWords'
import type { JsonObject } from '../types'
import {
  stripEmptyAssistantMessagesFromBody,
  stripEmptyTextFromBody,
  stripEmptyThinkingFromBody,
} from './anthropic/emptyBlocks'
import { dedupeDuplicateToolUseIdsFromBody, repairToolExchangeAdjacencyFromBody } from './anthropic/toolExchanges'
import { normalizeByteDanceSeedInput, sanitizeByteDanceSeedTools } from './byteDanceSeed'
import { withoutPackedReasoning, withServerSideTools } from './codexHistory'
import { sanitizeDeepSeekV4CustomTools } from './deepSeekV4'
import { stripEncryptedContentFromBody } from './encryptedContent'
import { createMessagesHistoryRules } from './messagesRules'
import { normalizeOpenCodeGoAdditionalTools } from './openCodeGo'
import {
  createAnthropicEffortCompatibilityRule,
  createEncryptedContentRecoveryRule,
  createImageInputRecoveryRule,
  createVllmResponsesCompatibilityRule,
  createXaiModelInputRecoveryRule,
} from './recoveryRules'

const raw = (body: unknown) => Buffer.from(JSON.stringify(body))
/**
 * Undefined goes through as it is, so that "nothing to change" can be compared directly. Comparing
 * parsed bodies also keeps key order out of the result.
 */
const parsed = (bytes: Uint8Array | undefined) => bytes && JSON.parse(Buffer.from(bytes).toString())

/**
 * Type and name are enough, since a tool choice is matched by these two. In the DeepSeek row both
 * a custom and a function tool are called "exec": once the custom one is gone, the choice of
 * custom "exec" becomes "auto", although the function of that name is still there.
 */
const fn = (name: string) => ({ type: 'function', name })
const custom = (name: string) => ({ type: 'custom', name })
/**
 * `more` is spread last, so a row can add fields such as `status: 'completed'` or `id: null`, or
 * override the ones before it.
 */
const message = (role: string, content: unknown, more = {}) => ({ type: 'message', role, content, ...more })
const text = (value: string) => ({ type: 'input_text', text: value })

// Each row holds a name, the change, the body and the expected outcome. The four address endings
// become a row each: there the tools stay in the input and an equal body is expected, not
// undefined, while the plain "/responses" address has them moved to the top behind the tools that
// are there already.
test.each<[string, (body: JsonObject) => unknown, JsonObject, unknown]>([
  [
    'Seed keeps functions and a plain search',
    sanitizeByteDanceSeedTools,
    {
      tools: [fn('a'), custom('b'), { type: 'web_search', external_web_access: true }],
      tool_choice: { type: 'custom', name: 'b' },
    },
    { tools: [fn('a'), { type: 'web_search' }], tool_choice: 'auto' },
  ],
  [
    'Seed without a tool that is left says nothing of tools',
    sanitizeByteDanceSeedTools,
    { model: 'm', tools: [custom('b')], tool_choice: 'auto', parallel_tool_calls: true },
    { model: 'm' },
  ],
  ['Seed with fitting tools', sanitizeByteDanceSeedTools, { tools: [fn('a')], tool_choice: 'auto' }, undefined],
  [
    'Seed without empty texts',
    normalizeByteDanceSeedInput,
    {
      input: [
        message('user', ''),
        message('user', [text(''), text('a')]),
        message('user', [text('')]),
        message('assistant', 'b'),
      ],
    },
    { input: [message('user', [text('a')]), message('assistant', 'b', { status: 'completed' })] },
  ],
  [
    'DeepSeek V4 takes free text for patches only',
    sanitizeDeepSeekV4CustomTools,
    {
      model: 'deepseek-v4-pro',
      tools: [custom('apply_patch'), custom('exec'), fn('exec')],
      tool_choice: { type: 'custom', name: 'exec' },
    },
    { model: 'deepseek-v4-pro', tools: [custom('apply_patch'), fn('exec')], tool_choice: 'auto' },
  ],
  [
    'DeepSeek of another kind',
    sanitizeDeepSeekV4CustomTools,
    { model: 'deepseek-chat', tools: [custom('exec')] },
    undefined,
  ],
  [
    'later tools go to the top',
    (body) => normalizeOpenCodeGoAdditionalTools(body, 'https://opencode.ai/zen/go/v1/responses'),
    { input: [message('user', 'a'), { type: 'additional_tools', tools: [fn('b')] }], tools: [fn('a')] },
    { input: [message('user', 'a')], tools: [fn('a'), fn('b')] },
  ],
  [
    'what our translators packed for the service of before is kept from the next one',
    withoutPackedReasoning,
    {
      input: [
        { type: 'reasoning', summary: [], encrypted_content: 'marnu-chat-history:x' },
        { type: 'reasoning', summary: [text('hm')], encrypted_content: 'messages-thinking:x' },
        { type: 'reasoning', summary: [], encrypted_content: 'gAAA' },
      ],
    },
    {
      input: [
        { type: 'reasoning', summary: [text('hm')] },
        { type: 'reasoning', summary: [], encrypted_content: 'gAAA' },
      ],
    },
  ],
  [
    'tools that the service runs itself join those of the agent',
    (body) => withServerSideTools(body, [{ type: 'web_search' }, { type: 'x_search' }]),
    { tools: [fn('a'), { type: 'web_search', external_web_access: true }] },
    { tools: [fn('a'), { type: 'web_search', external_web_access: true }, { type: 'x_search' }] },
  ],
  [
    'but not when the agent may only search what is cached',
    (body) => withServerSideTools(body, [{ type: 'x_search' }]),
    { tools: [fn('a'), { type: 'web_search', external_web_access: false }] },
    { tools: [fn('a'), { type: 'web_search', external_web_access: false }] },
  ],
  ...['?a=1', '#a', '/', '/x'].map((end): [string, (body: JsonObject) => unknown, JsonObject, unknown] => [
    `but not at an address that ends in ${end}`,
    (body) => normalizeOpenCodeGoAdditionalTools(body, `https://opencode.ai/zen/go/v1/responses${end}`),
    { input: [{ type: 'additional_tools', tools: [fn('b')] }] },
    { input: [{ type: 'additional_tools', tools: [fn('b')] }] },
  ]),
])('%s', (_name, change, body, expected) => {
  // The copy has to be taken before the change runs. Afterwards an edit made in place would show
  // in both sides of the comparison and go unnoticed.
  const before = structuredClone(body)
  // `toEqual` treats a key that holds undefined like a missing one, so such a leftover key doesn't
  // fail a row.
  expect(change(body)).toEqual(expected)
  // Edits must build a new object. `editRawBody` takes the same reference for "unchanged", so an
  // edit made in place and returned through it would be dropped.
  expect(body).toEqual(before)
})

const use = (id: string) => ({ type: 'tool_use', id, name: 'run', input: {} })
/**
 * The content defaults to the id. Rows that rename ids pass it separately, so that a result can
 * still be told apart: `result('a', '2')` has to come out as `result('a_2', '2')`.
 */
const result = (id: string, content = id) => ({ type: 'tool_result', tool_use_id: id, content })
/**
 * Messages text blocks have the type "text", Responses parts made by `text` have "input_text". The
 * two can't stand in for each other.
 */
const say = (value: string) => ({ type: 'text', text: value })
const user = (...content: unknown[]) => ({ role: 'user', content })
const assistant = (...content: unknown[]) => ({ role: 'assistant', content })
/**
 * Without a signature, empty thinking is worthless and is removed. With one, as in `thinking('',
 * 'signed')`, it counts as hidden thinking and has to stay.
 */
const thinking = (value: string, signature = '') => ({ type: 'thinking', thinking: value, signature })

// Rows give the messages alone. In the row with three calls of id "a", the first never got a
// result and keeps its id; the two later ones become "a_2" and "a_3", and their results follow in
// order. In the row with late results, "b" never got one and is given an error result, while
// "wait" and "more" end up together in the user turn behind the results.
test.each<[string, (bytes: Uint8Array) => Uint8Array | undefined, unknown[], unknown[] | undefined]>([
  [
    'thinking that is empty, not thinking that is hidden',
    stripEmptyThinkingFromBody,
    [assistant(thinking(''), say('a')), assistant(thinking('', 'signed')), assistant(thinking(' '))],
    [assistant(say('a')), assistant(thinking('', 'signed'))],
  ],
  ['empty texts', stripEmptyTextFromBody, [user(say(''), say('a')), user(say(' '))], [user(say('a'))]],
  [
    'empty answers',
    stripEmptyAssistantMessagesFromBody,
    [{ role: 'assistant', content: ' ' }, assistant(say(''), thinking('')), { role: 'user', content: '' }],
    [{ role: 'user', content: '' }],
  ],
  ['nothing to strip', stripEmptyTextFromBody, [user(say('a'))], undefined],
  [
    'ids used twice, results included',
    dedupeDuplicateToolUseIdsFromBody,
    [assistant(use('a')), user(result('a', '1')), assistant(use('a')), user(result('a', '2'))],
    [assistant(use('a')), user(result('a', '1')), assistant(use('a_2')), user(result('a_2', '2'))],
  ],
  [
    'ids used twice in one turn, and one that never got its result',
    dedupeDuplicateToolUseIdsFromBody,
    [assistant(use('a')), user(say('stop')), assistant(use('a'), use('a')), user(result('a', '2'), result('a', '3'))],
    [
      assistant(use('a')),
      user(say('stop')),
      assistant(use('a_2'), use('a_3')),
      user(result('a_2', '2'), result('a_3', '3')),
    ],
  ],
  [
    'results without a call',
    repairToolExchangeAdjacencyFromBody,
    [user(say('go')), assistant(say('a')), user(result('gone', 'found'), say('b'))],
    [user(say('go')), assistant(say('a')), user(say('[result of an earlier tool call]'), say('found'), say('b'))],
  ],
  [
    'results that came late, or never',
    repairToolExchangeAdjacencyFromBody,
    [assistant(use('a'), use('b')), user(say('wait')), user(result('a'), say('more'))],
    [
      assistant(use('a'), use('b')),
      user(result('a'), { ...result('b', 'The tool call was interrupted.'), is_error: true }),
      user(say('wait'), say('more')),
    ],
  ],
  [
    'results in their place',
    repairToolExchangeAdjacencyFromBody,
    [assistant(use('a')), user(result('a'), say('b'))],
    undefined,
  ],
])('Messages bodies: %s', (_name, strip, messages, expected) => {
  // The model is put around both sides, which shows that the rest of the body survives. `expected
  // &&` keeps an expected undefined from turning into an object.
  expect(parsed(strip(raw({ model: 'm', messages })))).toEqual(expected && { model: 'm', messages: expected })
  // Runs for each row: bytes that are no JSON must give undefined and must not throw.
  expect(strip(Buffer.from('no json'))).toBeUndefined()
})

/**
 * With an empty summary nothing readable is left once the encrypted content is out, so the whole
 * item goes.
 */
const encrypted = { type: 'reasoning', summary: [], encrypted_content: 'x' }
/**
 * Here the encrypted content is the conversation itself, so stripping leaves the item alone.
 */
const compaction = { type: 'compaction', encrypted_content: 'x' }

test('encrypted content: out with it, unless the conversation is in it', () => {
  const shown = { type: 'reasoning', summary: [{ type: 'summary_text', text: 'hm' }] }
  const agent = (...content: unknown[]) => ({ type: 'agent_message', content })
  // Of these four, the first and third have nothing but encrypted content and disappear. The
  // second keeps its summary and the fourth its text, which leaves two items.
  const input = [
    encrypted,
    { ...shown, encrypted_content: 'x' },
    agent({ type: 'encrypted_content' }),
    agent(text('a'), { type: 'encrypted_content' }),
  ]
  expect(parsed(stripEncryptedContentFromBody(raw({ input })))).toEqual({ input: [shown, agent(text('a'))] })

  const rule = createEncryptedContentRecoveryRule()
  // The code is given only when there is a compaction and stripping finds nothing to change. This
  // is also the check that proves the optional method exists: if it were missing, the two below
  // would still pass.
  expect(rule.unrecoverableCode?.(raw({ input: [compaction] }))).toBe('MARNU_ENCRYPTED_COMPACTION_INCOMPATIBLE')
  // The reasoning item can still be stripped, so another try is possible and no definite answer is
  // given.
  expect(rule.unrecoverableCode?.(raw({ input: [compaction, encrypted] }))).toBeUndefined()
  // Nothing can be stripped here either, but without a compaction nothing is lost.
  expect(rule.unrecoverableCode?.(raw({ input: [shown] }))).toBeUndefined()
})

// The bodies are cut down to what each rule touches. In the first row the string input and the
// instructions become a list of messages and the effort "high" becomes "xhigh"; in the second the
// reasoning, the unknown item and the null id go, and "developer" becomes "system".
test.each([
  [
    createVllmResponsesCompatibilityRule(),
    "1 validation error: reasoning.effort Input should be 'low'",
    { instructions: 'be', input: 'hi', reasoning: { effort: 'high' } },
    { input: [message('system', [text('be')]), message('user', [text('hi')])], reasoning: { effort: 'xhigh' } },
  ],
  [
    createXaiModelInputRecoveryRule(() => false),
    'Failed to deserialize: data did not match any variant of untagged enum ModelInput',
    { model: 'm', input: [encrypted, { type: 'unheard-of' }, message('developer', 'a', { id: null })] },
    { model: 'm', input: [message('system', 'a')] },
  ],
  [
    createAnthropicEffortCompatibilityRule(),
    'This model does not support the effort parameter.',
    { model: 'm', output_config: { effort: 'high' } },
    { model: 'm' },
  ],
  [
    createEncryptedContentRecoveryRule(),
    'The encrypted content gAAA could not be verified.',
    { input: [encrypted] },
    { input: [] },
  ],
  [
    createImageInputRecoveryRule(),
    'This model does not support image inputs.',
    { messages: [user({ type: 'image', source: { type: 'url', url: 'http://a' } })] },
    { messages: [user(say(IMAGE_OMITTED))] },
  ],
])('recovery: $id', (rule, error, body, expected) => {
  expect(rule.matches(error)).toBe(true)
  // An error about something else must not set off a rule, or the request would be changed for no
  // reason.
  expect(rule.matches('prompt is too long')).toBe(false)
  expect(parsed(rule.strip(raw(body)))).toEqual(expected)
  // A rule has to be done after one pass: given its own result, it must find nothing more to
  // change.
  expect(rule.strip(raw(expected))).toBeUndefined()
})

/**
 * A call with one field too many, the one that the last error below complains about. Only that
 * field may go; the call has to stay, or its result would stand alone.
 */
const signed = (id: string) => ({ ...use(id), provider_specific_fields: {} })

// No rule is named in these rows: the error text alone has to pick it. In the signature row the
// thinking goes although it isn't empty, while the tool call beside it stays.
test.each([
  ['messages: text content blocks must be non-empty', [user(say(''), say('a'))], [user(say('a'))]],
  [
    'messages.1: all messages must have non-empty content except for the optional final assistant message',
    [user(say('a')), assistant(say(''))],
    [user(say('a'))],
  ],
  [
    'messages.0.content.0.thinking: each thinking block must contain thinking',
    [assistant(thinking(''), say('a'))],
    [assistant(say('a'))],
  ],
  [
    'messages.2.content.0: `tool_use` ids must be unique',
    [assistant(use('a'), use('a'))],
    [assistant(use('a'), use('a_2'))],
  ],
  [
    'messages.0: `tool_use` ids were found without `tool_result` blocks immediately after: a.',
    [assistant(use('a')), user(say('b')), user(result('a'))],
    [assistant(use('a')), user(result('a')), user(say('b'))],
  ],
  [
    "messages.1.role: Input should be 'user' or 'assistant'",
    [user(say('a')), { role: 'system', content: 'be brief' }],
    [user(say('a'))],
  ],
  [
    'messages.1.content.0: Invalid `signature` in `thinking` block. It is bound to a different conversation.',
    [user(say('a')), assistant(thinking('hm', 'x'), use('a')), user(result('a'))],
    [user(say('a')), assistant(use('a')), user(result('a'))],
  ],
  [
    'messages.0.content.0.tool_use.provider_specific_fields: Extra inputs are not permitted',
    [assistant(signed('a')), user(result('a'))],
    [assistant(use('a')), user(result('a'))],
  ],
])('what another service left in a conversation: %s', (error, messages, expected) => {
  const fitting = createMessagesHistoryRules().filter((rule) => rule.matches(error))
  // The list around `expected` demands that exactly one rule fits each error. A second match fails
  // the row even if it would make the same change, and so does no match at all.
  expect(fitting.map((rule) => parsed(rule.strip(raw({ messages }))).messages)).toEqual([expected])
})
