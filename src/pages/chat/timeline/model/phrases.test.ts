/*
 * Checks the short lines that sum up a stretch of work: what is counted together, what is named
 * one by one, and how each outcome is told. Calls are built as message pairs and go through the
 * real path from tool call to activities to summary. A stub translator prints the last part of
 * each text key with its values, so the expected lines do not depend on a language.
 */
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { classifyToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { expect, test, vi } from 'vitest'
import { toolCallActivities } from './activities'
import { toolCallOf } from './toolCalls'

// The stubs have to stand before the module under test is loaded, so that it finds them from its
// first line on.
vi.stubGlobal('window', Object.assign(new EventTarget(), { hostBridge: {} }))
vi.stubGlobal('BroadcastChannel', class extends EventTarget {})
vi.stubGlobal('localStorage', {
  // Only the key for plug-in names has an entry, which is where "My notes" in the expected lines
  // comes from.
  getItem: (key: string) => (key.includes('pluginNames') ? '{"_root__notes":"My notes"}' : null),
})
/**
 * Loaded here because static imports run before the body of a module, and thus before the stubs.
 */
const { isToldWhole, summarizeWork } = await import('./phrases')

type Meta = SessionMessage['agentMeta']
/**
 * A text key that ends in `editedFiles`, with the count 2, gives "editedFiles 2".
 */
const t: Parameters<typeof summarizeWork>[1] = (key, values) =>
  [key.split('.').at(-1), ...Object.values(values ?? {})].join(' ')

/**
 * Gives each call its own id, which its result shares.
 */
let lastId = 0
/**
 * `meta` belongs to the call and `result` to its answer. Leaving `result` out makes a call that
 * was never answered, whereas an empty object is an answer without remarks.
 */
function activity(toolName: string, input: object, meta: Meta, result?: Meta, answer = '') {
  const id = `call-${++lastId}`
  const row = { clientId: id, createdAt: '', toolUseId: id }
  const content = JSON.stringify({ toolUseId: id, toolName, input })
  // The metadata is spread in only when given, so that the field is absent otherwise.
  const call = toolCallOf(
    { ...row, role: 'tool_use', content, ...(meta && { agentMeta: meta }) },
    result && { ...row, role: 'tool_result', content: answer, agentMeta: result },
  )
  return toolCallActivities(call, false)
}

/**
 * One line is replaced by two: +2 -1 for each edit, and +4 -2 for two files together.
 */
const edit = (file: string, meta: Meta, result?: Meta) =>
  activity('Edit', { file_path: file, old_string: 'a', new_string: 'b\nc' }, meta, result)
const bash = (command: string, meta: Meta, result?: Meta) => activity('Bash', { command }, meta, result)
/**
 * Goes on the call, while the matching answer carries `isError`. The summary has to say refused
 * rather than failed.
 */
const refused = { permissionDecision: { behavior: 'deny' } }

// Rows differ in where the outcome is told: in the call's metadata, in the answer's, or in the
// answer's text. A call without an answer that is not marked as never run counts as cut off. Work
// that went well is expected before the faults, even where the fault came first.
test.each([
  ['what was done', [...edit('a.ts', {}, {}), ...edit('b.ts', {}, {})], ['editedFiles 2 +4 -2']],
  [
    'refused changes count no lines',
    [...edit('a.ts', refused, { isError: true }), ...edit('b.ts', refused, { isError: true })],
    ['a.ts (refused)', 'b.ts (refused)'],
  ],
  [
    'a failure stands beside what was done',
    [...bash('make', {}, {}), ...edit('a.ts', {}, { isError: true })],
    ['ran make', 'a.ts (failed)'],
  ],
  ['a command that never ran', bash('touch x', { callOutcome: 'not-run' }), ['touch x (not-run)']],
  [
    'a subagent that has failed after it was sent off',
    activity('Agent', { description: 'Docs' }, { agentTaskStatus: 'failed' }, {}, 'Async agent launched successfully.'),
    ['agent Docs (failed)'],
  ],
  ['one that was cut off', bash('sleep 9', {}), ['sleep 9 (cut-off)']],
  [
    'a plug-in that keeps many operations behind one tool',
    activity('mcp__marnu__ghost_call', { ghost_id: 'notes', tool: 'call_tool', args: { name: 'find_items' } }, {}, {}),
    ['pluginAsked My notes find items'],
  ],
  [
    'a plug-in that has failed, and one that was installed',
    [
      ...activity('mcp:marnu:ghost_call', { ghost_id: 'notes', tool: 'add_item' }, {}, { isError: true }),
      ...activity('mcp__marnu__ghost_forge_install', { dir: 'work/weather' }, {}, {}),
    ],
    ['pluginInstalled weather', 'My notes: add item (failed)'],
  ],
  [
    'commands that the user has stopped, as each agent tells it',
    ["The user doesn't want to proceed with this tool use. The tool use was rejected", 'one\nCommand aborted'].flatMap(
      (answer) => activity('Bash', { command: 'make' }, {}, { isError: true }, answer),
    ),
    ['make (stopped)', 'make (stopped)'],
  ],
  [
    'one whose last words are not here',
    activity('Bash', { command: 'make' }, {}, { isError: true, callOutcome: 'stopped' }, 'one\ntwo'),
    ['make (stopped)'],
  ],
  [
    'signs that turn the writing direction',
    bash('echo \u202Eslif eht tsil\u202C; rm a', {}, {}),
    ['ran echo ⟦U+202E⟧slif eht tsil⟦U+202C⟧; rm a'],
  ],
  [
    'many faults, counted and named',
    [1, 2, 3].flatMap((one) => bash(`touch ${one}`, refused, { isError: true })),
    ['countRefused 3 touch 1, touch 2, touch 3'],
  ],
])('a summary tells of %s', (_name, activities, expected) => {
  // Writes each line as text, added, removed and state. Missing values and zeros drop out, so a
  // line without changes or faults is its text alone.
  const told = summarizeWork(activities, t).map(({ text, added, removed, state }) =>
    [text, added && `+${added}`, removed && `-${removed}`, state && `(${state})`].filter(Boolean).join(' '),
  )
  expect(told).toEqual(expected)
})

// Options in short form, a second command after && and a second line each make the line fall short
// of the command.
test.each([
  ['npm test', true],
  ['rg -uu foo', false],
  ['ls -la', false],
  ['cd packages/app && npm test', false],
  ['npm test\nrm a', false],
])('the details of a step repeat a command unless its line shows all of it: %s', (command, expected) => {
  const descriptor = classifyToolDescriptor('Bash', { command })
  // The check of the kind narrows the type for `isToldWhole`; a descriptor of another kind would
  // give false.
  expect(descriptor.kind === 'command' && isToldWhole(descriptor)).toBe(expected)
})
