/*
 * Checks which effort resolveModelEffort settles on as candidates drop out: the request, then the
 * stored override, then the default, then the first listed. The shared model takes only low and
 * high, so medium or max falls through to the next candidate.
 */
import { expect, test } from 'vitest'
import { resolveModelEffort } from './modelEffort'

const model = { efforts: ['low', 'high'], defaultEffort: 'high' }
const none = { efforts: [] }

test.each([
  [
    'the override, when the model refuses what was asked',
    { requested: 'medium', overrides: { m: 'low' }, model },
    'low',
  ],
  ['the default without an override', { requested: 'medium', model }, 'high'],
  ['the first one, when the default is none of them', { model: { ...model, defaultEffort: 'max' } }, 'low'],
  ['nothing of another model', { requested: 'medium', overrides: { other: 'low' }, model }, 'high'],
  ['nothing inherited', { model, overrides: Object.create({ m: 'low' }) }, 'high'],
  ['no effort for a model without any', { requested: 'high', model: none }, null],
  [
    'what was asked, where nobody knows the efforts',
    { requested: 'high', model: none, noEffortsBehavior: 'requested-first' as const },
    'high',
  ],
])('the effort is %s', (_, request, effort) => {
  // No row sets modelId, so an override counts only under the key m.
  expect(resolveModelEffort({ modelId: 'm', ...request })).toBe(effort)
})
