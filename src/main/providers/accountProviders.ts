import { isDeepStrictEqual } from 'node:util'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { parseCatalogDocument } from '@marnu/model-providers/catalogDocument'
import type { Accounts, OwnerScopeKey } from '../accounts/types'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { ModelCatalogStore } from './catalog/types'

export interface AccountProviders {
  /** Takes those of the last time, so that a conversation finds its model before any service has answered. */
  load(): void
  /** Does nothing for an owner who has left. */
  replace(scope: OwnerScopeKey, providers: readonly CatalogProvider[]): void
}

/** The providers that come with the owner's account, or from others. Their keys lie with the other secrets, or elsewhere. */
export function createAccountProviders({
  accounts,
  file,
  setProviders,
  log,
}: {
  readonly accounts: Pick<Accounts, 'isOwnerScopeCurrent' | 'ownerScopedUserDataPath'>
  readonly file: string
  readonly setProviders: ModelCatalogStore['setAccountProviders']
  readonly log: Logger
}): AccountProviders {
  let stored: readonly CatalogProvider[] = []
  const filePath = () => accounts.ownerScopedUserDataPath(file)

  function read(): readonly CatalogProvider[] {
    try {
      const text = readAtomicFileSync(filePath())
      return text === null ? [] : parseCatalogDocument(JSON.parse(text)).providers
    } catch (error) {
      log.warn('the providers of the account are not known yet', { error: errorText(error) })
      return []
    }
  }

  return {
    load() {
      stored = read()
      setProviders(stored)
    },
    replace(scope, providers) {
      if (!accounts.isOwnerScopeCurrent(scope)) return
      setProviders(providers)
      if (isDeepStrictEqual(providers, stored)) return
      stored = providers
      try {
        atomicWriteFileSync(filePath(), JSON.stringify({ providers }))
      } catch (error) {
        log.warn('the providers of the account cannot be kept for later', { error: errorText(error) })
      }
    },
  }
}
