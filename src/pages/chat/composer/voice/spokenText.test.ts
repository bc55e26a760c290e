/*
 * Plays dictation into bare editor states, with no view, and compares the text that is left with
 * the expected one. A script of heard texts and user edits becomes a chain of transactions, and
 * the words that one write returns go into the next, because that is how a write finds out what
 * the user has changed since. One test looks at the caret instead of the text, and the last table
 * asks which words count as settled after a change.
 */
import { EditorState, TextSelection, type Transaction } from '@tiptap/pm/state'
import { expect, test } from 'vitest'
import type { SpokenWords } from '../../../stores/composerDraft'
import { schema } from '../editor/composerSchema'
import { documentText, paragraphsOf } from '../editor/documentText'
import { nothingHeard, settledWords, writeSpoken } from './spokenText'

/** What is heard, and what the user does in between: "-old+new" replaces the first that reads so. */
function speak(start: string, ...steps: readonly (string | readonly [old: string, now: string])[]): string {
  // The bar stands for the caret and is taken out of the text. Position 0 lies before the
  // paragraph, so 'say |please' gives 4 and the caret stands at 5. A start without a bar would put
  // it outside the text.
  const at = start.indexOf('|')
  const doc = schema.nodes.doc.create(null, paragraphsOf(start.replace('|', '')))
  let state = EditorState.create({ doc, selection: TextSelection.create(doc, at + 1) })
  let words: SpokenWords = nothingHeard('run')
  for (const [index, step] of steps.entries()) {
    if (typeof step === 'string') {
      // Only the last step is over, and that write leaves no marks behind. A script therefore has
      // to end with a heard text, not with an edit.
      const written = writeSpoken(state, words, step, index === steps.length - 1)
      words = written.words
      state = state.apply(written.tr)
    } else {
      // An offset in the text plus one is a document position only in a single paragraph of plain
      // text.
      const from = 1 + state.doc.textContent.indexOf(step[0])
      state = state.apply(state.tr.insertText(step[1], from, from + step[0].length))
    }
  }
  let isMarked = false
  state.doc.descendants((node) => {
    isMarked ||= node.marks.length > 0
  })
  expect(isMarked).toBe(false)
  return documentText(state.doc).text
}

test('whoever corrects a word keeps the caret there while more words come', () => {
  let state = EditorState.create({ schema })
  const hear = (words: SpokenWords, text: string) => {
    const written = writeSpoken(state, words, text, false)
    state = state.apply(written.tr)
    return written.words
  }
  const words = hear(nothingHeard('run'), 'one too three')
  // The caret stands inside "too", at position 7. The next write finds all 13 signs unchanged and
  // only adds " four" behind them, so the caret is not moved.
  state = state.apply(state.tr.setSelection(TextSelection.create(state.doc, 1 + 'one to'.length)))
  hear(words, 'one too three four')
  expect(state.selection.head).toBe(1 + 'one to'.length)
})

// The rows call speak while the table is built, before the named tests run. For the corrected
// "too", the common ending "o three" is cut to the whole word "three"; "one too " is then settled,
// and only "three four" is written after the user's "two".
test.each([
  ['words grow, and change while they do', speak('|', 'one', 'one too', 'One, two.'), 'One, two.'],
  ['they stand at the caret', speak('say |please', 'one', 'one two'), 'say one two please'],
  ['and apart from the word before', speak('say|, please', 'one'), 'say one, please'],
  ['Chinese needs no blanks', speak('你好|', '世界', '世界和平'), '你好世界和平'],
  [
    'nor does Thai, and none of its words is lost behind a corrected one',
    speak('สวัสดี|', 'นาย ครับ', ['นาย', 'ยาย'], 'นายครับผม'),
    'สวัสดียาย ครับผม',
  ],
  ['a corrected word stays', speak('|', 'one too three', ['too', 'two'], 'one too three four'), 'one two three four'],
  [
    'also when the service spells the words anew',
    speak('|', 'one too three', ['too', 'two'], 'One, too, three, four.'),
    'one two three, four.',
  ],
  [
    'a word that was taken out stays out',
    speak('|', 'one two three', [' three', ''], 'one two three four'),
    'one two four',
  ],
  [
    'what is typed before the words brings its own blank',
    speak('|', 'one', ['one', 'Say: one'], 'one two'),
    'Say: one two',
  ],
  ['what is typed behind the words stays there', speak('|', 'one', ['one', 'one two'], 'one three'), 'one two three'],
])('%s', (_, text, expected) => {
  expect(text).toBe(expected)
})

// Positions count from 1, so 5 to 8 is "two". A caret at 6 splits that word, which leaves "three"
// as the only untouched one; a caret at 1 is before the words and settles nothing.
test.each<readonly [string, string, (tr: Transaction) => Transaction, string]>([
  ['nothing where all stands as it was written', 'one, two\nthree', (tr) => tr, ''],
  ['the words up to a changed one', 'one two three', (tr) => tr.insertText('tow', 5, 8), 'one two '],
  ['the word in which the caret is', 'one two three', (tr) => moved(tr, 6), 'one two '],
  ['nothing before the first word', 'one two three', (tr) => moved(tr, 1), ''],
  ['all when it was taken out', 'one two three', (tr) => tr.delete(1, 14), 'one two three'],
])('the user has settled %s', (_, heard, change, settled) => {
  const empty = EditorState.create({ schema })
  const { tr, words } = writeSpoken(empty, nothingHeard('run'), heard, false)
  const state = empty.apply(tr)
  // Proves that a line break survives the writing, before the change is made.
  expect(documentText(state.doc).text).toBe(heard)
  expect(settledWords(state.apply(change(state.tr)), words)).toBe(settled)
})

/**
 * The rows use this only inside functions that run with the tests, so it may be defined below
 * them.
 */
const moved = (tr: Transaction, place: number) => tr.setSelection(TextSelection.create(tr.doc, place))
