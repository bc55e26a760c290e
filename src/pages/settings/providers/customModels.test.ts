import type { CustomProviderConfig } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { addModelIds } from './customModels'

test('pasted ids are added once each; a known model keeps its data and takes the mode', () => {
  const known = { id: 'a', name: 'A', mode: 'chat', contextWindow: 5 }
  const models = [known, { id: '', name: '' }]
  const config: CustomProviderConfig = { id: 'p', name: 'P', runtimes: { pi: { baseUrl: 'https://api.test', models } } }
  const modelsAfter = (text: string, mode: Parameters<typeof addModelIds>[2]) =>
    addModelIds(config, text, mode).runtimes.pi?.models
  expect(modelsAfter('b, a\n\n b ,', 'inherit')).toEqual([
    { id: 'a', name: 'A', contextWindow: 5 },
    { id: 'b', name: 'b' },
  ])
  expect(modelsAfter('b', 'image_generation')).toEqual([known, { id: 'b', name: 'b', mode: 'image_generation' }])
})
