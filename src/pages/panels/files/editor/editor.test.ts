/*
 * Checks the editor's text commands, Markdown line classes, block previews, file kinds and line
 * ends without a browser view. The command tests write text and selection as one marked string:
 * editorWith reads it into a real EditorState, the command runs, and mark writes the result in the
 * same notation for comparison.
 */
import { EditorSelection, EditorState, Text, type TransactionSpec } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { expect, test } from 'vitest'
import { lineEndOf } from './createEditor'
import { insertTableTemplate, toggleBold } from './editorCommands'
import { fileViewKind } from './fileViewKind'
import { findPreviewBlocks, markdownLineClass } from './markdown/markdownBlocks'

/** A text in which "[" and "]" stand at the ends of the selection, or "|" at the caret. */
function editorWith(marked: string) {
  // The caret sign is the broken bar ¦, which leaves the plain bar free for table rows.
  const caret = marked.indexOf('¦')
  // Taking out the opening bracket moves what follows by one. In "a [word] here" the brackets
  // stand at 2 and 7, so the selection is 2 to 6.
  const [from, to] = caret < 0 ? [marked.indexOf('['), marked.indexOf(']') - 1] : [caret, caret]
  const doc = marked.replace(/[[\]¦]/g, '')
  // Only state and dispatch exist here, so a command that touches another member of the view fails
  // in these tests.
  const view = {
    state: EditorState.create({ doc, selection: EditorSelection.single(from, to) }),
    dispatch(spec: TransactionSpec) {
      view.state = view.state.update(spec).state
    },
  }
  return { view: view as unknown as EditorView, marked: () => mark(view.state) }
}

function mark({ doc, selection: { main } }: EditorState): string {
  const text = doc.toString()
  if (main.empty) return `${text.slice(0, main.from)}¦${text.slice(main.from)}`
  return `${text.slice(0, main.from)}[${text.slice(main.from, main.to)}]${text.slice(main.to)}`
}

// The second and third cases take the marks off, the fourth widens a bare caret to its word, and
// the last has no word nearby and gets an empty pair of marks.
test.each([
  ['a [word] here', 'a **[word]** here'],
  ['a **[word]** here', 'a [word] here'],
  ['a **wo¦rd** here', 'a wo¦rd here'],
  ['a wo¦rd here', 'a **[word]** here'],
  ['a  ¦  b', 'a  **¦**  b'],
])('bold: %j becomes %j', (before, after) => {
  const { view, marked } = editorWith(before)
  toggleBold(view)
  expect(marked()).toBe(after)
})

/**
 * Must equal the template in editorCommands character by character.
 */
const table = '| Header 1 | Header 2 |\n| --- | --- |\n|  |  |\n|  |  |'
test.each([
  ['/table¦', `${table}¦`],
  ['text¦', `text\n${table}¦`],
  ['text¦\nmore', `text\n\n${table}\n¦\nmore`],
  ['above\n¦\nbelow', `above\n\n${table}\n¦\nbelow`],
])('a table in %j', (before, after) => {
  const { view, marked } = editorWith(before)
  expect(insertTableTemplate(view, view.state.selection.main.head)).toBe(true)
  expect(marked()).toBe(after)
  // The line says "text" and not "/table", so the strict mode turns it down.
  expect(insertTableTemplate(editorWith('text¦').view, 0, { requireSlashCommand: true })).toBe(false)
})

test.each([
  ['### Title', 'cm-md-heading-line cm-md-heading-3'],
  [' # Title', undefined],
  ['  > said', 'cm-md-quote-line'],
  ['- [x] done', 'cm-md-list-line cm-md-task-line'],
  ['12. item', 'cm-md-list-line'],
  ['| a | b |', 'cm-md-table-line'],
  ['~~~ts', 'cm-md-fence-line'],
  ['text', undefined],
])('%j is dressed as %s', (line, className) => expect(markdownLineClass(line)).toBe(className))

// The number after each kind is the count of source lines, with the fences of a diagram included.
// A picture beside other text, a picture in a code block and a table without body rows give
// nothing. An unclosed ts fence hides the picture below it, while an unclosed mermaid fence does
// not.
test('what stands in lines of its own is previewed, but nothing within code', () => {
  const kinds = (...lines: readonly string[]) =>
    findPreviewBlocks(Text.of([...lines])).map(({ kind, source }) => `${kind} ${source.split('\n').length}`)
  const picture = '![Logo](a.png "Title")'
  expect(kinds(picture, `text ${picture}`)).toEqual(['image 1'])
  expect(
    kinds('```mermaid', 'a', '```', '~~~', picture, '~~~', '| a | b |', '| - | - |', '| 1 | 2 |', picture),
  ).toEqual(['diagram 3', 'table 3', 'image 1'])
  expect(kinds('| a |', '| - |')).toEqual([])
  expect(kinds('```ts', picture)).toEqual([])
  expect(kinds('```mermaid', picture)).toEqual(['image 1'])
})

test.each([
  ['docs/GUIDE.MD', 'markdown'],
  ['src/app.ts', 'code TypeScript'],
  ['Dockerfile', 'code Dockerfile'],
  ['.env', 'text'],
  ['.gitignore', 'text'],
  ['data.jsonc', 'code JSON'],
  ['notes.unknown', 'text'],
])('%s opens as %s', (name, expected) => {
  const view = fileViewKind(name)
  expect(view.kind === 'code' ? `code ${view.lang.name}` : view.kind).toBe(expected)
})

// Each text goes through a state with the separator that lineEndOf picks and must come out the
// same. In the last case \r stays inside a single line.
test.each([
  ['a\nb', undefined],
  ['a\r\nb\r\n', '\r\n'],
  ['a\r\nb\n', '\n'],
  ['a\rb', '\n'],
])('the lines of %j are written back as they were', (text, lineEnd) => {
  const state = EditorState.create({ doc: text, extensions: lineEnd ? EditorState.lineSeparator.of(lineEnd) : [] })
  expect([lineEndOf(text), state.sliceDoc()]).toEqual([lineEnd, text])
})
