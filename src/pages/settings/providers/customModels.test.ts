/*
 * Checks the edits of a custom provider's models as pure functions from one config to the next.
 * The first test covers adding ids and the way a mode is stored, the second a protocol that is set
 * for one model and taken back.
 */
import type { CustomProviderConfig } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { addModelIds, changeModel, readModelSettings } from './customModels'

test('pasted ids are added once each; a known model keeps its data and takes the mode', () => {
  const known = { id: 'a', name: 'A', mode: 'chat', contextWindow: 5 }
  // The entry without an id stands for a blank row; adding ids drops it.
  const models = [known, { id: '', name: '' }]
  const config: CustomProviderConfig = { id: 'p', name: 'P', runtimes: { pi: { baseUrl: 'https://api.test', models } } }
  const modelsAfter = (text: string, mode: Parameters<typeof addModelIds>[2]) =>
    addModelIds(config, text, mode).runtimes.pi?.models
  // "b" is pasted twice but added once, and empty parts vanish. "inherit" takes the mode "chat"
  // from the known model and leaves its context window.
  expect(modelsAfter('b, a\n\n b ,', 'inherit')).toEqual([
    { id: 'a', name: 'A', contextWindow: 5 },
    { id: 'b', name: 'b' },
  ])
  // Editing has no stored mode of its own: it is generation with images among the input.
  const editor = {
    id: 'b',
    name: 'b',
    mode: 'image_generation',
    modalities: { input: ['text', 'image'], output: ['image'] },
  }
  expect(modelsAfter('b', 'image_edit')).toEqual([known, editor])
  const withEditor = addModelIds(config, 'b', 'image_edit')
  expect(readModelSettings(withEditor, 'b')?.mode).toBe('image_edit')
  expect(addModelIds(withEditor, 'b', 'inherit').runtimes.pi?.models).toEqual([known, { id: 'b', name: 'b' }])
})

test('a model with a protocol of its own goes where its server speaks that, and back', () => {
  const models = [
    { id: 'a', name: 'A' },
    { id: 'b', name: 'B' },
  ]
  const config: CustomProviderConfig = {
    id: 'p',
    name: 'P',
    runtimes: {
      'claude-code': { baseUrl: 'https://api.test/anthropic', models },
      pi: { baseUrl: 'https://api.test/openai', wireProtocol: 'openai-chat', models },
    },
  }
  const settings = readModelSettings(config, 'a')
  if (!settings) throw new Error('the model has no settings')
  const changed = changeModel(config, 'a', { ...settings, protocol: 'openai-chat' })
  // The runtime of pi speaks this protocol at the same origin, so its address is used for
  // claude-code too.
  const route = { baseUrl: 'https://api.test/openai', wireProtocol: 'openai-chat' }
  expect(changed.runtimes['claude-code']?.models).toEqual([
    { id: 'a', name: 'A', api: 'openai-completions', route },
    { id: 'b', name: 'B' },
  ])
  expect(changed.runtimes.pi?.models[0]).toMatchObject({ piApi: 'openai-completions', route })
  // "inherit" removes the route and both api fields, and the unchanged name adds no mark, so the
  // config is equal again.
  expect(changeModel(changed, 'a', settings)).toEqual(config)
})
