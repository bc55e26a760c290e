/*
 * Checks the rows that edits and patches turn into: how much stays around a change, which line
 * numbers they carry, and which words are marked. The descriptors come from the real classifier,
 * so the tests cover the path from a tool's input to its rows.
 */
import { classifyToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { expect, test } from 'vitest'
import { fileDiffs, toolCallDiffs, wordChanges } from './fileDiffs'
import type { ToolCall } from './toolCalls'

const lines = (count: number) => Array.from({ length: count }, (_, index) => `this is line ${index}`)

test('an edit shows what changed with a little around it', () => {
  const old = lines(30)
  // Replaces one line in the middle, far enough from both ends for the context to be cut.
  const now = old.with(15, 'this is line fifteen')
  const input = { file_path: 'a.ts', old_string: old.join('\n'), new_string: now.join('\n') }
  const [diff] = fileDiffs(classifyToolDescriptor('Edit', input))
  expect(diff).toMatchObject({ added: 1, removed: 1 })
  // Three lines stay on each side: 12 to 14 before the change, 16 to 18 after it. What is cut at
  // the ends of the text leaves no gap row.
  expect(diff?.rows.map(({ text }) => text)).toEqual([
    ...old.slice(12, 15),
    'this is line 15',
    'this is line fifteen',
    ...old.slice(16, 19),
  ])
  const words = wordChanges(diff?.rows ?? [])
  expect([...words.values()].map((pieces) => pieces.filter(([, changed]) => changed).map(([text]) => text))).toEqual([
    ['15'],
    ['fifteen'],
  ])
})

test('a patch keeps the numbers of its lines', () => {
  // The second header has no line counts, and the last line is a remark of the patch format that
  // must not become a row.
  const diff = '@@ -3,2 +3,3 @@\n a\n-b\n+c\n+d\n@@ -40 +41 @@\n-x\n+y\n\\ No newline at end of file'
  const input = { changes: [{ path: 'a.ts', kind: { type: 'update' }, diff }] }
  const [change] = fileDiffs(classifyToolDescriptor('file_change', input))
  // Removed lines count in the old file, the others in the new one, so `del 4` and `add 4` stand
  // side by side. The gap has no number.
  expect(change?.rows.map(({ type, lineNumber }) => `${type} ${lineNumber ?? ''}`.trim())).toEqual(
    'ctx 3,del 4,add 4,add 5,gap,del 40,add 41'.split(','),
  )
})

test('an edit has the numbers that its result tells', () => {
  const input = { file_path: 'a.ts', old_string: 'b', new_string: 'c' }
  const about = { clientId: 'a', createdAt: '', role: 'tool_use' }
  const message = { ...about, content: JSON.stringify({ toolName: 'Edit', input }) }
  const result = { ...about, content: 'done', agentMeta: { filePatch: '@@ -8,2 +8,2 @@\n a\n-b\n+c' } }
  // Reads the same call with and without its result.
  const numbers = (call: Pick<ToolCall, 'result'>) =>
    toolCallDiffs({ message, images: [], ...call })[0]?.rows.map(({ lineNumber }) => lineNumber)
  // The input alone does not tell where in the file the text stands.
  expect(numbers({ result: undefined })).toEqual([undefined, undefined])
  expect(numbers({ result })).toEqual([8, 9, 9])
})
