/*
 * Checks how serviceChoices sorts and groups the shipped catalog for an English and a mainland
 * Chinese user, and that the names at the top get distinct initials.
 */
import type { ProviderView } from '@marnu/maker-shared/channels'
import { shippedCatalog } from '@marnu/model-providers/shippedCatalog'
import { expect, test } from 'vitest'
import { serviceChoices } from './choices'
import { initialsOf } from './initials'

test('the best known services come first, then those of the region; no two of the first look the same', () => {
  const { presets, providers } = shippedCatalog()
  // Built-in providers that are connected are left out of the choices, so all are marked as not
  // connected here.
  const views = providers.map((provider) => ({ ...provider, connected: false })) as unknown as ProviderView[]
  const { services, localServers } = serviceChoices(presets, views, 'en')
  const ids = services.map(({ id }) => id)
  expect(ids.slice(0, 5)).toEqual(['anthropic-api', 'openai-api', 'google', 'xai-api', 'openrouter'])
  expect(ids.indexOf('moonshot')).toBeLessThan(ids.indexOf('moonshot-cn'))
  const chinese = serviceChoices(presets, views, 'zh-CN').services.map(({ id }) => id)
  expect(chinese.indexOf('moonshot-cn')).toBeLessThan(chinese.indexOf('moonshot'))
  expect(localServers.map(({ id }) => id)).toContain('ollama')
  // A set drops duplicates, so nine entries mean that no initials repeat.
  expect(new Set(services.slice(0, 9).map(({ name }) => initialsOf(name))).size).toBe(9)
})
