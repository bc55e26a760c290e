/*
 * Runs findReplacements through a table of requests. A row expects undefined where nothing has to
 * be replaced or nothing fitting is offered, and otherwise the exact ids in the order of
 * suggestion.
 */
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { expect, test } from 'vitest'
import { findReplacements } from './missingModel'

/**
 * Only the id is read by findReplacements, so the name just repeats it.
 */
const provider = (connected: boolean, ...ids: string[]) => ({
  connected,
  suspended: false,
  models: { 'claude-code': ids.map((id): CatalogModel => ({ id, name: id, efforts: [] })) },
})

/**
 * The order counts, as ids of equal rank keep it. For z-ai/glm-4 both z-ai ids come first, and
 * acme/small takes the third place as the first of the rest.
 */
const router = provider(true, 'acme/small', 'kimi-k3', 'z-ai/glm-5.4', 'z-ai/glm-air')
const claude = provider(true, 'claude-opus-5', 'claude-haiku-5')

test.each([
  ['one that is there', 'kimi-k3', [router], undefined],
  ['one with the mark of its large window', 'kimi-k3[1m]', [router], undefined],
  ['one that is offered with its date', 'claude-haiku-5', [provider(true, 'claude-haiku-5-20261001')], undefined],
  ['a rank', 'Sonnet', [router], undefined],
  ['a Claude where there is none', 'claude-opus-4-1', [router], undefined],
  ['a Claude that is no more', 'claude-opus-4-1', [router, claude], ['claude-opus-5', 'claude-haiku-5', 'acme/small']],
  ['another one of the same maker', 'z-ai/glm-4', [router], ['z-ai/glm-5.4', 'z-ai/glm-air', 'acme/small']],
  [
    'one that only a provider without a key has',
    'x',
    [provider(false, 'x'), router],
    ['acme/small', 'kimi-k3', 'z-ai/glm-5.4'],
  ],
  ['anything, before there are models', 'x', [provider(false, 'x')], undefined],
])('a subagent that asks for %s', (_, asked, providers, expected) => {
  expect(findReplacements(asked, providers)).toEqual(expected)
})
