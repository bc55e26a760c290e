/*
 * Checks list marks, new lines, backward deletion, mention chips and the search for a mention as
 * plain text in and out. A bar in the text stands for the caret: editing turns the text into a
 * state, run applies one command to it, and the tests compare the text of the resulting document.
 * Nothing is drawn, so no editor view is needed.
 */
import { type Command, EditorState, TextSelection } from '@tiptap/pm/state'
import { expect, test } from 'vitest'
import { deleteBackwards, insertChip, mentionTrigger, newLine } from './composerCommands'
import { schema } from './composerSchema'
import { documentText, paragraphsOf } from './documentText'
import { detectListPrefix } from './listPrefix'

/** The caret stands at the bar. */
function editing(text: string): EditorState {
  const doc = schema.nodes.doc.create(null, paragraphsOf(text.replace('|', '')))
  // A newline counts as the closing border of its paragraph, and the number of lines adds the
  // opening ones. For "a\n2. |\nb" that is 5 + 2 = 7, the place right after the mark.
  const [before = ''] = text.split('|')
  // Each line is a paragraph with a border on either side.
  const place = before.length + before.split('\n').length
  return EditorState.create({ doc, selection: TextSelection.create(doc, place) })
}

function run(state: EditorState, command: Command): EditorState {
  // A command that declines never calls dispatch, so the state comes back unchanged.
  let next = state
  command(state, (tr) => {
    next = state.apply(tr)
  })
  return next
}

test.each([
  ['1、 item', { kind: 'ordered', prefixLength: 2, start: 1, marker: '、', separator: '' }],
  ['12)\titem', { kind: 'ordered', prefixLength: 4, start: 12, marker: ')', separator: '\t' }],
  ['•  item', { kind: 'bullet', prefixLength: 3, marker: '•', separator: '  ' }],
  ['1.item', undefined],
  ['0. x', undefined],
  ['1234567890. x', undefined],
  ['-x', undefined],
  ['  - x', undefined],
])('the mark of %j', (line, prefix) => {
  expect(detectListPrefix(line)).toEqual(prefix)
})

test.each([
  ['goes on with the next number', '3. three|\nend', '3. three\n4. \nend'],
  ['begins an open task after a done one', '- [x] done|\nend', '- [x] done\n- [ ] \nend'],
  ['ends where there is nothing but the mark', '- one\n- |\nend', '- one\n\nend'],
])('a list in the middle of a message %s', (_, before, after) => {
  const { doc } = run(editing(before), newLine)
  // A hard break and a paragraph border both read as a newline here, so the expected text doesn't
  // tell them apart.
  expect(doc.textBetween(0, doc.content.size, '\n')).toBe(after)
})

test('deleting backwards takes a bare mark as a whole', () => {
  expect(documentText(run(editing('a\n2. |\nb'), deleteBackwards).doc).text).toBe('a\n\nb')
})

test('a mention stands apart from the words beside it, and names a path with blanks in quotes', () => {
  const mention = schema.nodes.mentionChip.create({ kind: 'file', path: 'my file.ts', label: 'my file.ts' })
  const once = run(editing('a|b'), insertChip(mention, 2))
  expect(documentText(once.doc).text).toBe('a @"my file.ts" b')
  // Place 3 lies between the blank and the first chip, so neither side needs another blank.
  const twice = run(once, insertChip(mention, 3))
  expect(documentText(twice.doc).text).toBe('a @"my file.ts"@"my file.ts" b')
})

test.each([
  ['see @src/ma|', 'src/ma'],
  ['看@文|', '文'],
  ['me@example|', undefined],
  ['@one two|', undefined],
  ['@one| two', 'one'],
])('what is looked for in %j', (text, query) => {
  expect(mentionTrigger(editing(text))?.query).toBe(query)
})
