/*
 * Builds drafts with choose and type and reads them back through answersOf, so the rules of
 * editing and the record that is sent are checked together.
 */
import { expect, test } from 'vitest'
import { answersOf, choose, EMPTY_DRAFT, type } from './questionAnswers'

const options = ['npm', 'pnpm', 'yarn'].map((label) => ({ label }))
const one = { question: 'Which one?', options }
const several = { question: 'Which ones?', options, multiSelect: true }
const secret = { question: 'Key?', isSecret: true }

test('a single choice and an own answer replace each other', () => {
  const chosen = choose(choose(EMPTY_DRAFT, 'npm', one), 'pnpm', one)
  expect(answersOf([one], [chosen])).toEqual({ 'Which one?': 'pnpm' })
  // Typing drops 'pnpm', and the blanks around 'bun' are trimmed.
  expect(answersOf([one], [type(chosen, ' bun ', one)])).toEqual({ 'Which one?': 'bun' })
  expect(answersOf([one], [choose(type(chosen, 'bun', one), 'npm', one)])).toEqual({ 'Which one?': 'npm' })
})

test('several choices stand in the order of the question, the own answer last; a secret stays as typed', () => {
  // 'yarn' is chosen first, yet 'npm' leads the answer because answerOf walks through the options.
  // `one` keeps an empty draft and so has no entry.
  const chosen = type(choose(choose(EMPTY_DRAFT, 'yarn', several), 'npm', several), 'bun', several)
  expect(answersOf([several, secret, one], [chosen, type(EMPTY_DRAFT, ' a b ', secret), EMPTY_DRAFT])).toEqual({
    'Which ones?': 'npm, yarn, bun',
    'Key?': ' a b ',
  })
})

test('two fields of a form that are described alike have an answer each', () => {
  // Keyed by their text, the second answer would overwrite the first; the ids keep both.
  const fields = ['first', 'last'].map((id) => ({ id, question: 'Name' }))
  const drafts = ['Ada', 'Smith'].map((typed) => ({ ...EMPTY_DRAFT, typed }))
  expect(answersOf(fields, drafts)).toEqual({ first: 'Ada', last: 'Smith' })
})
