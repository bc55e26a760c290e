import { randomUUID } from 'node:crypto'
import type {
  CustomProviderConfig,
  CustomProviderSave,
  CustomProviderSaved,
} from '@marnu/maker-shared/channels/providers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { Accounts, OwnerScopeKey } from '../accounts/types'
import type { Logger } from '../foundation/types'
import type { LocalDb } from '../localDb'
import type { DbClient } from '../localDb/types'
import type { ModelCatalogStore } from './catalog/types'
import { parseCustomProviderConfig } from './customProviderConfig'
import {
  createCustomProvider,
  deleteCustomProvider,
  listCustomProviders,
  readCustomProvider,
  updateCustomProvider,
  updateCustomProviderIfUnchanged,
} from './customProviderRows'
import type { ProviderCredentials } from './providerCredentials'
import type { RouteMutations } from './routeMutations'

export interface CustomProvidersOptions {
  readonly accounts: Pick<Accounts, 'activeOwnerScopeKey' | 'isOwnerScopeCurrent' | 'getActiveAppSession'>
  readonly localDb: Pick<LocalDb, 'getCurrentDbClientSnapshot'>
  readonly catalog: Pick<ModelCatalogStore, 'getActiveCatalog' | 'setUserProviders' | 'disableOverrides'>
  readonly credentials: ProviderCredentials
  /** Takes the provider's login away; the answer brings it back. */
  readonly removeLogin: (providerId: string) => () => boolean
  readonly mutations: RouteMutations
  readonly onRemoved: (providerId: string) => void
  readonly log: Logger
  readonly now: () => number
}

export interface CustomProviders {
  /** With its headers, for editing; its keys stay where they are. */
  get(providerId: string): Promise<CustomProviderConfig | null>
  /** A provider without an id is a new one. `mustBeNew`: fails rather than change one that is there. */
  save(save: CustomProviderSave, rule?: { readonly mustBeNew: boolean }): Promise<CustomProviderSaved>
  /** Gives agents new keys. `check` throws when the provider is no longer what the caller takes it for. */
  replaceKeys(providerId: string, apiKeys: NonNullable<CustomProviderSave['apiKeys']>, check: () => void): Promise<void>
  /** Removes the provider with its keys, its headers and what was switched off of it. */
  remove(providerId: string): Promise<void>
  /** Takes over what was found out about the models, unless the provider was edited meanwhile. */
  replaceIfUnchanged(expected: CustomProviderConfig, next: CustomProviderConfig): Promise<boolean>
  loadIntoCatalog(scope: OwnerScopeKey): Promise<void>
}

/** The providers that the active owner has added. */
export function createCustomProviders(options: CustomProvidersOptions): CustomProviders {
  const { accounts, localDb, catalog, credentials, removeLogin, mutations, onRemoved, log, now } = options
  const inOrder = createWorkQueue()
  let loadedScope: OwnerScopeKey | undefined

  /** The database of the owner of this moment, and the test that it still is the one. */
  function openOwner() {
    const scope = accounts.activeOwnerScopeKey()
    const snapshot = localDb.getCurrentDbClientSnapshot()
    if (!snapshot || snapshot.userId !== accounts.getActiveAppSession().dataOwnerId) {
      return throwIpcError('PRECONDITION_FAILED', 'the local database is not ready')
    }
    const assertCurrent = () => {
      if (!accounts.isOwnerScopeCurrent(scope)) throwIpcError('PRECONDITION_FAILED', 'the data owner changed')
    }
    return { scope, client: snapshot.client, assertCurrent }
  }

  /** One after another, so that an older state never replaces a newer one. */
  function refreshCatalog(scope: OwnerScopeKey, client: DbClient): Promise<void> {
    return inOrder(async () => {
      const configs = await listCustomProviders(client, log)
      if (!accounts.isOwnerScopeCurrent(scope)) return
      loadedScope = scope
      catalog.setUserProviders(configs.map(credentials.hydrateHeaders))
    })
  }

  /** Writes keys and row together or neither of them. */
  async function write(
    client: DbClient,
    next: CustomProviderConfig,
    stored: CustomProviderConfig | undefined,
    apiKeys: NonNullable<CustomProviderSave['apiKeys']>,
    assertCurrent: () => void,
  ): Promise<void> {
    const undo = credentials.apply(next, stored, apiKeys)
    try {
      if (!stored) await createCustomProvider(client, next, now())
      else if (!(await updateCustomProvider(client, next.id, next, now()))) {
        throwIpcError('NOT_FOUND', 'the provider does not exist any more')
      }
    } catch (error) {
      // The secrets of another owner are not ours to touch.
      assertCurrent()
      undo()
      throw error
    }
  }

  return {
    async get(providerId) {
      const { client, assertCurrent } = openOwner()
      const config = await readCustomProvider(client, providerId)
      assertCurrent()
      return config ? credentials.hydrateHeaders(config) : null
    },

    async save(save, { mustBeNew } = { mustBeNew: false }) {
      const { provider, apiKeys = {} } = save
      const next = parseCustomProviderConfig({ ...provider, id: provider.id || randomUUID() })
      if (catalog.getActiveCatalog().providers.some(({ id, source }) => id === next.id && source !== 'user')) {
        throwIpcError('INVALID_PARAMS', `provider id '${next.id}' belongs to a built-in provider`)
      }
      const { scope, client, assertCurrent } = openOwner()
      return mutations.run(next.id, async () => {
        assertCurrent()
        const stored = await readCustomProvider(client, next.id)
        assertCurrent()
        if (mustBeNew) {
          if (stored) throwIpcError('ALREADY_EXISTS', 'the provider id is already in use')
          // What an earlier provider of this name may have left behind is not meant for this one.
          credentials.removeAll(next.id)
        }
        await write(client, next, stored, apiKeys, assertCurrent)
        await refreshCatalog(scope, client)
        return { ok: true, id: next.id }
      })
    },

    async replaceKeys(providerId, apiKeys, check) {
      const { scope, client, assertCurrent } = openOwner()
      await mutations.run(providerId, async () => {
        assertCurrent()
        const stored = await readCustomProvider(client, providerId)
        assertCurrent()
        if (!stored) return throwIpcError('NOT_FOUND', 'the provider does not exist any more')
        check()
        credentials.apply(stored, stored, apiKeys)
        await refreshCatalog(scope, client)
      })
    },

    async remove(providerId) {
      const { scope, client, assertCurrent } = openOwner()
      await mutations.run(providerId, async () => {
        assertCurrent()
        const restoreLogin = removeLogin(providerId)
        await deleteCustomProvider(client, providerId).catch((error) => {
          restoreLogin()
          throw error
        })
        assertCurrent()
        try {
          credentials.removeAll(providerId)
          catalog.disableOverrides.clearProviderDisableOverrides(providerId)
          onRemoved(providerId)
        } finally {
          await refreshCatalog(scope, client)
        }
      })
    },

    async replaceIfUnchanged(expected, next) {
      const { scope, client } = openOwner()
      const written = await updateCustomProviderIfUnchanged(client, expected.id, expected, next, now())
      if (written) await refreshCatalog(scope, client)
      return written
    },

    async loadIntoCatalog(scope) {
      if (!accounts.isOwnerScopeCurrent(scope)) return
      if (loadedScope !== scope) catalog.setUserProviders([])
      await refreshCatalog(scope, openOwner().client)
    },
  }
}
