/*
 * Fills the memory through rememberModel, forgets one model's effort and checks with rememberedFor
 * what remains.
 */
import { expect, test, vi } from 'vitest'

vi.hoisted(() => {
  const target = { addEventListener: () => {} }
  const storage = { getItem: () => null, setItem: () => {}, removeItem: () => {} }
  Object.assign(globalThis, { window: { ...target, hostBridge: {} }, document: target, localStorage: storage })
})
const { forgetEffort, modelMemory, rememberedFor, rememberModel } = await import('./modelMemory')

test('a forgotten effort is forgotten with every provider, and nothing else is', () => {
  // Null writes to the shared slot codex:*, the others to codex:a and codex:b. Forgetting has to
  // reach all three, since rememberedFor consults the shared one for every provider.
  for (const providerId of [null, 'a', 'b']) rememberModel('codex', providerId, 'm', { effort: 'high', fast: true })
  rememberModel('codex', 'a', 'other', { effort: 'low' })
  rememberModel('pi', 'a', 'm', { effort: 'max' })
  forgetEffort('codex', 'm')
  const memory = modelMemory().getSnapshot()
  for (const providerId of [null, 'a', 'b'])
    expect(rememberedFor(memory, 'codex', providerId, 'm')).toEqual({ fast: true })
  expect(rememberedFor(memory, 'codex', 'a', 'other')).toEqual({ effort: 'low' })
  expect(rememberedFor(memory, 'pi', 'a', 'm')).toEqual({ effort: 'max' })
})
