/*
 * Checks how a new session gets its model and what survives in the draft of the permission mode.
 * Small provider lists go through listModelRows, as groups for newSessionModel, and drafts come
 * from normalizeNewMakerDraft and withAgentSelection, so the tests cover the draft store and the
 * model choice together.
 */
import type { ProviderView } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'
import { agents, provider } from '../modelSelector/provider.testing'

// vi.hoisted runs ahead of the static imports, so these bare globals exist before the modules
// under test are evaluated. Those are imported dynamically below for the same reason.
vi.hoisted(() => {
  const target = { addEventListener: () => {} }
  Object.assign(globalThis, { window: { ...target, hostBridge: {} }, localStorage: { getItem: () => null } })
})
const { listModelRows } = await import('../modelSelector/modelRows')
const { newSessionModel } = await import('./newSessionSettings')
const { normalizeNewMakerDraft, selectionOf, withAgentSelection } = await import('../../stores/newSessionDraft')

const list = (...providers: ProviderView[]) => listModelRows({ providers, agents, isShown: () => true })
const fresh = normalizeNewMakerDraft(undefined)

test('a new session begins with the last pick while somebody offers it, else with what the catalog proposes', () => {
  const openai = provider('openai', { codex: ['gpt-9', 'gpt-8'] }, 'gpt-8')
  const gateway = provider('gateway', { codex: ['own-model', 'gpt-9'] })
  const picked = withAgentSelection(fresh, 'codex', { model: 'gpt-9', providerId: 'gateway' })
  const begin = (providers: ProviderView[], draft = picked) => newSessionModel(list(...providers), draft)

  expect(begin([openai, gateway])).toEqual({ agent: 'codex', providerId: 'gateway', modelId: 'gpt-9' })
  // The gateway is gone, so the lookup with its id finds nothing; the second one, with a null
  // provider, finds gpt-9 at openai.
  expect(begin([openai])).toEqual({ agent: 'codex', providerId: 'openai', modelId: 'gpt-9' })
  expect(begin([openai, gateway], fresh)).toEqual({ agent: 'codex', providerId: 'openai', modelId: 'gpt-8' })
  // The agent stays, although the catalog would rather begin with another one.
  const claude = provider('anthropic', { 'claude-code': ['claude-9'] }, 'claude-9')
  // gpt-9 is offered by nobody here, so the proposal is first limited to codex, which leaves
  // own-model.
  expect(begin([claude, provider('gateway', { codex: ['own-model'] })])).toMatchObject({ modelId: 'own-model' })
  // Without a codex model the limited proposal is empty, and the one for all agents decides.
  expect(begin([claude])).toMatchObject({ agent: 'claude-code', modelId: 'claude-9' })
  const subscription = { ...provider('plan', { pi: ['paid'] }), access: { kind: 'subscription' } } as const
  expect(begin([openai, subscription], fresh)).toMatchObject({ modelId: 'gpt-8' })
  expect(begin([gateway, subscription], fresh)).toMatchObject({ modelId: 'paid' })
  expect(begin([])).toBeUndefined()
})

test('everything is allowed for one session alone, whatever was kept from earlier ones', () => {
  const edits = withAgentSelection(fresh, 'pi', { permissionMode: 'acceptEdits' })
  const free = withAgentSelection(edits, 'pi', { permissionMode: 'bypassPermissions' })
  // The later bypassPermissions doesn't replace the acceptEdits that was kept before it.
  expect(selectionOf(free, 'pi').permissionMode).toBe('acceptEdits')
  const lastByVendor = { pi: { model: 'm', permissionMode: 'bypassPermissions' } }
  // A stored draft that already holds bypassPermissions is read back as ask.
  expect(selectionOf(normalizeNewMakerDraft({ lastByVendor }), 'pi').permissionMode).toBe('ask')
})
