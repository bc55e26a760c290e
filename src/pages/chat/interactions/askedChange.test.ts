/*
 * Checks what is said and shown about a request beyond its own text, for files, notebooks and
 * commands. The table runs besides with a translator that returns keys and values, so an expected
 * string tells which text was chosen. The last test goes through replacedFile and then
 * withFileBefore: first the file that must be known, then the edit with its old text filled in.
 */
import type { JsonRecord } from '@marnu/maker-shared/records'
import { classifyToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { expect, test, vi } from 'vitest'
import type { Translate } from '../../texts'
import type { FileBefore } from './useFileBefore'

// vi.hoisted runs before the imports of this file, so window and localStorage are defined by the
// time any module is evaluated.
vi.hoisted(() => {
  const target = { addEventListener: () => {} }
  Object.assign(globalThis, { window: { ...target, hostBridge: {} }, localStorage: { getItem: () => null } })
})
const { besides, replacedFile, withFileBefore } = await import('./askedChange')

/**
 * The key 'chat.permission.cell.deleted' with { cell: 'intro' } becomes 'cell.deleted intro'.
 */
const t = ((key: string, values = {}) =>
  [key.replace('chat.permission.', ''), ...Object.values(values)].join(' ')) as Translate
/**
 * One cell has an id and a source in lines, the other has no id and a source in one piece, so both
 * ways to find and to read a cell are used.
 */
const notebook = JSON.stringify({ cells: [{ id: 'intro', source: ['a\n', 'b'] }, { source: 'old' }] })
const edit = { file_path: 'a.ts', old_string: 'a', new_string: 'b' }

// The fourth column is what the file holds before; where it is missing, there is no file. A cwd of
// '/work/' says nothing because it is the working folder '/work' with a slash at its end.
test.each<[string, JsonRecord, string[], string?]>([
  ['Edit', edit, []],
  ['Edit', { ...edit, replace_all: true }, ['everywhere']],
  ['MultiEdit', { file_path: 'a.ts', edits: [edit, { ...edit, replace_all: true }] }, ['everywhere']],
  ['Write', { file_path: 'a.ts', content: 'new' }, ['replaces'], 'was there'],
  ['Write', { file_path: 'a.ts', content: 'new' }, []],
  [
    'NotebookEdit',
    { notebook_path: 'a.ipynb', cell_id: 'intro', edit_mode: 'delete' },
    ['cell.deleted intro'],
    notebook,
  ],
  [
    'NotebookEdit',
    { notebook_path: 'a.ipynb', cell_id: 'cell-1', new_source: 'x' },
    ['cell.replaced cell-1'],
    notebook,
  ],
  ['Bash', { command: 'ls', timeout: 9, description: 'Lists' }, []],
  ['Bash', { command: 'ls', dangerouslyDisableSandbox: true }, ['noSandbox']],
  ['shell', { command: 'rm -r .', cwd: '/home/u' }, ['inFolder /home/u']],
  ['shell', { command: 'ls', cwd: '/work/' }, []],
  ['Bash', { command: 'ls', asRoot: true }, ['asRoot: true']],
])('%s %j says all that it asks for', (toolName, input, said, text) => {
  const request = { kind: 'permission', requestId: 'r', toolName, input } as const
  const before: FileBefore = text === undefined ? { exists: false } : { exists: true, text }
  expect(besides(t, request, '/work', before)).toEqual(said)
})

test('what a change removes stands in it, also where the request names only its place', () => {
  const ask = (toolName: string, input: JsonRecord, text: string) => {
    // Both tools replace something that their input does not quote, so a path must come back, made
    // absolute with '/work'.
    expect(replacedFile({ kind: 'permission', requestId: 'r', toolName, input }, '/work')).toMatch(/^\/work\/a\./)
    const descriptor = withFileBefore(classifyToolDescriptor(toolName, input), input, { exists: true, text })
    return descriptor.kind === 'file' && descriptor.action !== 'read' ? descriptor.edits : undefined
  }
  expect(ask('Write', { file_path: 'a.ts', content: 'new' }, 'old')).toEqual([{ oldText: 'old', newText: 'new' }])
  const cell = { notebook_path: 'a.ipynb', new_source: 'new' }
  const gone = ask('NotebookEdit', { ...cell, cell_id: 'intro', edit_mode: 'delete' }, notebook)
  expect(gone).toEqual([{ oldText: 'a\nb', newText: '' }])
  expect(ask('NotebookEdit', { ...cell, cell_id: 'cell-1' }, notebook)).toEqual([{ oldText: 'old', newText: 'new' }])
  // Nothing is removed by an insert, although 'intro' is a cell with text of its own.
  const added = ask('NotebookEdit', { ...cell, cell_id: 'intro', edit_mode: 'insert' }, notebook)
  expect(added).toEqual([{ oldText: '', newText: 'new' }])
})
