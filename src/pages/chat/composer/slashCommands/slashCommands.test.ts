/*
 * Checks how a typed command is recognised and completed in a real editor state, and how commands
 * are ranked. Each case in the table is a text with the caret in it, the query expected there, and
 * the text after completing with 'review'.
 */
import type { SlashCommand } from '@marnu/maker-shared/channels'
import { EditorState, TextSelection } from '@tiptap/pm/state'
import { expect, test } from 'vitest'
import { schema } from '../editor/composerSchema'
import { documentText, paragraphsOf } from '../editor/documentText'
import { rankCommands } from './rankCommands'
import { commandTrigger, completeCommand } from './typedCommand'

/** The caret stands at the bar. */
function editing(text: string): EditorState {
  const doc = schema.nodes.doc.create(null, paragraphsOf(text.replace('|', '')))
  // A paragraph boundary takes two positions but only one character in the text, so each line adds
  // one. For 'first\n/re|' that is 9 + 2 = 11.
  const [before = ''] = text.split('|')
  return EditorState.create({
    doc,
    selection: TextSelection.create(doc, before.length + before.split('\n').length),
  })
}

test.each([
  ['/|', '', '/review '],
  ['/re|', 're', '/review '],
  ['/r|e the poem', 'r', '/review the poem'],
  ['/re the| poem', undefined, undefined],
  ['/etc/ho|sts', undefined, undefined],
  ['/etc|/hosts', undefined, undefined],
  ['see /re|', undefined, undefined],
  ['first\n/re|', undefined, undefined],
])('%s', (text, query, completed) => {
  const state = editing(text)
  expect(commandTrigger(state)?.query).toBe(query)
  // Without a trigger there is nothing to complete.
  if (completed === undefined) return
  let next = state
  completeCommand('review')(state, (tr) => {
    next = state.apply(tr)
  })
  expect(next.doc.textContent).toBe(completed)
  // The caret lands behind the blank, at 8 + 1 = 9, whether that blank was inserted or already
  // there.
  expect(next.selection.from).toBe('/review '.length + 1)
  expect(documentText(next.doc).text).toBe(completed.trim())
})

test('the likeliest commands come first', () => {
  const names = ['pre-release', 'review', 're', 'other']
  const commands = names.map((name): SlashCommand => ({ name, kind: 'agent', source: 'user' }))
  const found = (query: string, limit?: number) => rankCommands(commands, query, limit).map(({ name }) => name)
  // The query is trimmed and lowercased first: 're' is exact, 'review' begins with it,
  // 'pre-release' contains it, and 'other' drops out.
  expect(found(' RE')).toEqual(['re', 'review', 'pre-release'])
  // With nothing typed all score alike, so the limit cuts the list in its given order.
  expect(found('', 2)).toEqual(['pre-release', 'review'])
})
