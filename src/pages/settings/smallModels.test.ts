/*
 * Checks how withChoice replaces, appends and cuts off models, also when the list has changed in
 * the meantime.
 */
import { expect, test } from 'vitest'
import { NO_MODEL, withChoice } from './smallModels'

// Each row has the list, the model seen in that place, the choice and the result. Choosing none
// for b in a, b, c drops c too.
test.each([
  ['a model for another', ['a', 'b'], 'a', 'c', ['c', 'b']],
  ['one more', ['a'], undefined, 'b', ['a', 'b']],
  ['none, and so nobody after it', ['a', 'b', 'c'], 'b', NO_MODEL, ['a']],
  ['a change beside that of another window', ['new', 'b'], 'b', 'c', ['new', 'c']],
  ['one that another window has replaced', ['new'], 'old', 'c', ['new', 'c']],
  ['none for one that another window has replaced', ['new'], 'old', NO_MODEL, ['new']],
  ['one that another window has chosen, too', ['a', 'b'], 'a', 'b', ['a', 'b']],
])('%s', (_, models, before, chosen, after) => {
  expect(withChoice(models, before, chosen)).toEqual(after)
})
