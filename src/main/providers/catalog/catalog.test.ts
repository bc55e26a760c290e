/*
 * Drives the catalog store through its public methods, with real files in a temporary directory
 * and a stubbed network. Tests set what the network answers and which owner is active, open a
 * store and check what it then holds. Opening a second store over the same directory plays the
 * part of a restart, since only files carry over between the two.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { ModelCatalog } from '@marnu/maker-shared/modelCatalog'
import { shippedCatalog } from '@marnu/model-providers/shippedCatalog'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { createModelCatalogStore, type ModelCatalogStore } from './index'
import { catalogLkgPath } from './lastKnownGood'
import { MAX_ENTRIES_PER_SECTION } from './limits'

const url = 'https://models.test/catalog.json'
let userDataDir: string
/**
 * The stubs read this and the owner at each call, so a test can change either one under a store
 * that is already open.
 */
let answer: () => Promise<Response>
let owner: string | null

beforeEach(() => {
  userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-catalog-'))
  onTestFinished(() => fs.rmSync(userDataDir, { recursive: true, force: true }))
  owner = 'local'
  answer = () => Promise.reject(new Error('offline'))
})

function open(env: Record<string, string> = {}): ModelCatalogStore {
  const store = createModelCatalogStore({
    userDataDir,
    env,
    accounts: {
      getActiveAppSession: () => ({ mode: 'local', dataOwnerId: owner, generation: 1 }),
      ownerScopedUserDataPath: (...segments) => path.join(userDataDir, String(owner), ...segments),
    },
    network: { fetch: () => answer(), getClientEndpoint: () => '' },
  })
  onTestFinished(() => store.dispose())
  return store
}

/** A document with one provider, so that it can be told from what ships. */
function documentOf(year: number): ModelCatalog {
  const shipped = shippedCatalog()
  // The year decides which side wins: 2999 is newer than the registry that ships and 2001 is
  // older. One provider against the four that ship makes the count tell which document is in
  // force.
  const modelRegistry = { schemaVersion: 5, updatedAt: `${year}-01-01T00:00:00Z`, models: [] }
  return { ...shipped, providers: shipped.providers.slice(0, 1), modelRegistry }
}
const serve = (document: unknown) => {
  answer = async () => new Response(JSON.stringify(document))
}
const providerCount = async (store: ModelCatalogStore) => {
  await store.refresh()
  return store.getActiveCatalog().providers.length
}

test('the catalog is there at once and without an address nothing is fetched', async () => {
  answer = () => {
    throw new Error('fetched')
  }
  const store = open()
  const shipped = store.getActiveCatalog()
  await store.refresh()
  expect(store.getActiveCatalog()).toBe(shipped)
  expect(shipped.providers).toHaveLength(4)
})

test('a fetched catalog outlives the network, but not the address that it came from', async () => {
  serve(documentOf(2999))
  expect(await providerCount(open({ TOVRA_MODELS_URL: url }))).toBe(1)
  answer = () => Promise.reject(new Error('offline'))
  // This store starts with the kept copy, which is read before the fetch fails.
  expect(await providerCount(open({ TOVRA_MODELS_URL: url }))).toBe(1)
  // The file name is made from a hash of the address, so another query finds no copy and the four
  // shipped providers remain.
  expect(await providerCount(open({ TOVRA_MODELS_URL: `${url}?other` }))).toBe(4)
})

test('a fetched preset keeps what only this app knows of it', async () => {
  const document = documentOf(2999)
  const [{ id, runtimes } = { id: '', runtimes: {} }] = document.presets
  // Only id, name and runtimes are served, so the key page and rank expected below have to come
  // from the shipped preset with the same id.
  serve({ ...document, presets: [{ id, name: 'Renamed', runtimes }] })
  const store = open({ TOVRA_MODELS_URL: url })
  await store.refresh()
  expect(store.getActiveCatalog().presets).toMatchObject([{ name: 'Renamed', keyPage: expect.any(String), rank: 0 }])
})

test('neither an older document nor a broken one replaces a good one', async () => {
  serve(documentOf(2001))
  expect(await providerCount(open({ TOVRA_MODELS_URL: url }))).toBe(4)
  serve(documentOf(2999))
  const store = open({ TOVRA_MODELS_URL: url })
  expect(await providerCount(store)).toBe(1)
  serve({ providers: [{ id: '../x' }] })
  expect(await providerCount(store)).toBe(1)
  answer = async () => new Response('{}', { status: 503 })
  expect(await providerCount(store)).toBe(1)
})

test('a damaged copy is replaced', async () => {
  fs.writeFileSync(catalogLkgPath(userDataDir, url), '{"version":')
  serve(documentOf(2999))
  await open({ TOVRA_MODELS_URL: url }).refresh()
  answer = () => Promise.reject(new Error('offline'))
  // A count of 1 without network proves that the truncated file was overwritten; left as it was,
  // it would give the shipped 4.
  expect(await providerCount(open({ TOVRA_MODELS_URL: url }))).toBe(1)
})

test('changes of several layers are told once, with the new catalog in force', async () => {
  const store = open()
  const seen: (string | undefined)[] = []
  store.onChanged((catalog) => seen.push(catalog.providers.at(-1)?.name))
  store.setUserProviders([{ id: 'own', name: 'Old', runtimes: {} }])
  store.setUserProviders([{ id: 'own', name: 'New', runtimes: {} }])
  store.setDiscoveredModels('openai', 'codex', [{ id: 'm', name: 'M', contextWindow: 9 }], { source: 'account' })
  // A plain list does not overrule the window that the account gave, so 9 stands and 5 is dropped.
  store.setDiscoveredModels('openai', 'codex', [{ id: 'm', name: 'M', contextWindow: 5 }], { source: 'list' })
  // Asking between the changes and the notice already sees them, as each change drops the merged
  // catalog at once.
  expect(store.getCatalogModelContextWindow('openai', 'codex', 'chatgpt/m[1m]', 'chatgpt/')).toBe(9)
  // The notice was queued as a microtask by the first change, so it runs before this await goes
  // on.
  await Promise.resolve()
  expect(seen).toEqual(['New'])
})

test('what is switched off stays off for this owner, and comes back when a removal fails', () => {
  const store = open()
  const { disableOverrides } = store
  disableOverrides.setProviderDisabled('xai', true)
  disableOverrides.setModelsDisabled('anthropic', ['claude-opus-5-6', ''], true)
  // Each call opens a new store, so the answer comes from the owner's file and not from memory.
  const disabled = () =>
    open()
      .getActiveCatalog()
      .providers[0]?.models['claude-code']?.filter((model) => model.disabled)
  expect(disabled()).toHaveLength(1)
  expect(
    open()
      .getSelectableCatalog()
      .providers.map(({ id }) => id),
  ).not.toContain('xai')
  const restore = disableOverrides.stageProviderDisableOverridesClear('anthropic')
  expect(disabled()).toHaveLength(0)
  expect(restore()).toBe(true)
  expect(disabled()).toHaveLength(1)
  owner = null
  expect(disabled()).toHaveLength(0)
})

test('a full list of disabled models drops only what is new to it', () => {
  const { disableOverrides } = open()
  const ids = Array.from({ length: MAX_ENTRIES_PER_SECTION }, (_, index) => `m${index}`)
  disableOverrides.setModelsDisabled('p', ids, true)
  // m1 is already in the list and needs no room, while late would be entry 5001 and is dropped.
  disableOverrides.setModelsDisabled('p', ['m1', 'late'], true)
  const { disabledModels } = disableOverrides.read()
  expect([Object.keys(disabledModels).length, 'p:m1' in disabledModels, 'p:late' in disabledModels]).toEqual([
    5000,
    true,
    false,
  ])
})

test('the shown models are known once a page has told them, strict choices included', async () => {
  const store = open()
  const { providers } = store.getActiveCatalog()
  expect(() => store.getModelVisibilityMirrorSnapshot(providers)).toThrow('MODEL_VISIBILITY_NOT_READY')
  const ready = store.whenModelVisibilityReady()
  const key = 'claude-code:anthropic:claude-opus-5-6'
  const follows = 'claude-code:anthropic:claude-sonnet-5-6'
  // A listed key keeps its value, a key that follows the catalog stays undefined, and a model
  // named in neither gets the fallback false. The value yes is no boolean and is left out.
  expect(
    store.setModelVisibilityMirror({ [key]: true, odd: 'yes' }, { fallback: false, followCatalogKeys: [follows] }),
  ).toBe(true)
  await ready
  const shown = store.getModelVisibilityMirrorSnapshot(providers)
  expect([shown[key], shown[follows], shown['codex:xai:grok-4.3'], shown.odd]).toEqual([
    true,
    undefined,
    false,
    undefined,
  ])
})

test('a provider whose login was refused stays in the list unless the user removed it', async () => {
  const { presentations } = open()
  await presentations.setProviderPresentation('openai', { name: 'Work' })
  await presentations.setProviderPresentation('xai', { removed: true })
  // openai has no removed flag yet and gets false; xai already has true, which must survive.
  for (const id of ['openai', 'xai']) await presentations.retainInvalidatedProviderPresentation(id)
  const read = (id: string) => open().presentations.readProviderPresentation(id)
  expect([read('openai'), read('xai')]).toEqual([{ name: 'Work', removed: false }, { removed: true }])
  await expect(presentations.setProviderPresentation('a:b', {})).rejects.toThrow('Invalid provider id')
})
