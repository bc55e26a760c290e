/*
 * Checks the page's provider list and its record of which models are shown, both built over
 * functions that the test supplies. For the list, prepared answers drive the refreshes, and the
 * tests look at the returned boolean as well as at the snapshot and its problem. For visibility,
 * two stores over one Map act as two windows.
 */
import type { ProviderList } from '@marnu/maker-shared/channels'
import { afterEach, expect, test, vi } from 'vitest'

// Runs before the imports, and the stores are loaded by await import after it, so code that
// touches window while loading finds it.
vi.hoisted(() => {
  const page = { addEventListener: () => {}, hostBridge: { logToMain: () => {} } }
  Object.assign(globalThis, { window: page, localStorage: {} })
})
const { ProviderCatalogStore } = await import('./providerCatalog')
const { ModelVisibilityStore } = await import('./modelVisibility')

afterEach(() => void vi.useRealTimers())

const list = (dataOwnerId: string, name = 'p'): ProviderList =>
  ({ providers: [{ id: name }], dataOwnerId, ownerGeneration: 1 }) as unknown as ProviderList

/**
 * Each call takes the next answer; once they run out, calls reject. The owner is an object so that
 * a test can change it while a request is under way.
 */
function catalog(answers: (() => Promise<ProviderList>)[]) {
  const owner = { id: 'me' }
  const store = new ProviderCatalogStore({
    listProviders: () => answers.shift()?.() ?? Promise.reject(new Error('[INTERNAL] gone')),
    onChanged: () => {},
    currentOwner: () => owner.id,
    prepareVisibility: () => true,
  })
  return { store, owner }
}

test('a failed refresh keeps the last good list and says why', async () => {
  const { store } = catalog([async () => list('me')])
  expect(await store.refreshCatalogSnapshot()).toBe(true)
  expect(await store.refreshCatalogSnapshot()).toBe(false)
  expect(store.getSnapshot()).toMatchObject({ snapshot: { providers: [{ id: 'p' }] }, problem: 'catalog-unavailable' })
})

test('a list that could not be read is asked for again until it is there', async () => {
  vi.useFakeTimers()
  const fail = () => Promise.reject(new Error('[INTERNAL] gone'))
  const { store } = catalog([fail, fail, async () => list('me')])
  await store.refreshCatalogSnapshot()
  expect(store.getSnapshot()).toEqual({ problem: 'catalog-unavailable' })
  // The first failure waits 1000 ms and the second 3000 ms, so the third request, which succeeds,
  // falls at 4000 ms.
  await vi.advanceTimersByTimeAsync(4_000)
  expect(store.getSnapshot().snapshot?.providers).toEqual([{ id: 'p' }])
  // No answers are left, so a retry still planned after the success would fail and bring the
  // problem back.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(store.getSnapshot().problem).toBeUndefined()
})

test('a list that arrives after the owner has changed is never shown', async () => {
  const { store, owner } = catalog([
    async () => {
      // The refresh began under the same owner that the list names; only the second look at the
      // owner, after the answer, finds the difference.
      owner.id = 'other'
      return list('me')
    },
  ])
  expect(await store.refreshCatalogSnapshot()).toBe(false)
  expect(store.getSnapshot()).toEqual({ problem: 'owner-pending' })
})

test('a newer refresh takes the place of the older ones', async () => {
  const { store } = catalog([async () => list('me', 'old'), async () => list('me', 'new')])
  // The second refresh starts a microtask later, when the first has already asked. In the same
  // turn the first would be skipped unasked, and the second would get the old list.
  const results = [store.refreshCatalogSnapshot(), Promise.resolve().then(() => store.refreshCatalogSnapshot())]
  expect(await Promise.all(results)).toEqual([false, true])
  expect(store.getSnapshot().snapshot?.providers).toEqual([{ id: 'new' }])
})

test('who wants to know what has changed also waits for a refresh that came in between', async () => {
  const answers = ['old', 'new'].map((name) => async () => list('me', name))
  const { store } = catalog(answers)
  const caughtUp = store.catchUp().then(() => store.getSnapshot().snapshot?.providers)
  // Lets the first request go out, so that the next refresh outdates it and catchUp has to wait
  // once more.
  await Promise.resolve()
  void store.refreshCatalogSnapshot()
  expect(await caughtUp).toEqual([{ id: 'new' }])
})

function visibilityWindow(storage: Map<string, string>, sync = vi.fn(async () => {})) {
  const store = new ModelVisibilityStore({
    storage: { getItem: (key) => storage.get(key) ?? null, setItem: (key, value) => void storage.set(key, value) },
    sync,
    withLock: async (_, change) => change(),
  })
  store.prepareVisibilityForProviders({ dataOwnerId: 'me', ownerGeneration: 1 })
  return { store, sync }
}

test('two windows do not undo what the other has hidden, and a reset follows the catalog again', async () => {
  const storage = new Map<string, string>()
  const [one, two] = [visibilityWindow(storage), visibilityWindow(storage)]
  await one.store.setModelsVisible('p', [{ agent: 'codex', modelId: 'a' }], false)
  await two.store.setModelsVisible('p', [{ agent: 'pi', modelId: 'b' }], true)
  expect(two.store.getSnapshot()).toEqual({ 'codex:p:a': false, 'pi:p:b': true })
  await two.store.resetModelsToCatalog('p', [{ agent: 'codex', modelId: 'a' }])
  // The reset removed the entry instead of storing true; this window sees that once it reads the
  // shared storage again.
  one.store.readAgain()
  expect(one.store.getSnapshot()).toEqual({ 'pi:p:b': true })
})

test('the host gets the choice even when it takes it only at the fourth time', async () => {
  vi.useFakeTimers()
  const refuse = () => Promise.reject(new Error('not yet'))
  const sync = vi
    .fn(async () => {})
    .mockImplementationOnce(refuse)
    .mockImplementationOnce(refuse)
    .mockImplementationOnce(refuse)
  visibilityWindow(new Map(), sync)
  await vi.advanceTimersByTimeAsync(1749)
  expect(sync).toHaveBeenCalledTimes(3)
  await vi.advanceTimersByTimeAsync(1)
  expect(sync).toHaveBeenCalledTimes(4)
})
