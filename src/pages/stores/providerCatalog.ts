import type { ProviderList, ProviderView } from '@marnu/maker-shared/channels'
import type { DataOwnerPushStamp } from '@marnu/maker-shared/owner'
import { useEffect } from 'react'
import { bridgeOfDevice, hostBridge, linkedDevices } from '../host'
import { extractIpcError } from '../ipcError'
import { createPageLogger } from '../log'
import { Store } from '../ui/Store'
import { useStore } from '../ui/useStore'
import { appSession } from './appSession'
import { forEachComputer, useComputerInView } from './devices/ComputerInView'
import { modelVisibility } from './modelVisibility'

/** Everything that the pickers know of providers and their models. */
interface CatalogSnapshot extends DataOwnerPushStamp {
  readonly providers: readonly ProviderView[]
  /** As the host knows it. For this computer the page itself knows it better. */
  readonly modelVisibilityOverrides?: ProviderList['modelVisibilityOverrides']
}

export interface CatalogState {
  /** The last good one; none until the first list has arrived. */
  readonly snapshot?: CatalogSnapshot
  /** Why the latest refresh brought nothing. */
  readonly problem?: 'owner-pending' | 'preferences-unavailable' | 'catalog-unavailable'
}

export interface CatalogSources {
  readonly listProviders: () => Promise<ProviderList>
  readonly onChanged: (listener: () => void) => void
  readonly currentOwner: () => string | undefined
  readonly prepareVisibility: (owner: DataOwnerPushStamp) => boolean
}

const log = createPageLogger('renderer/provider-catalog')
/** A list that could not be read is asked for again; nothing else may ever do that. */
const RETRY_MS = [1_000, 3_000, 10_000, 30_000]

/** The page's own copy of the host's provider list. */
export class ProviderCatalogStore extends Store<CatalogState> {
  readonly #sources: CatalogSources
  #queue: Promise<unknown> = Promise.resolve()
  #latest = 0
  #isFollowing = false
  #failures = 0

  constructor(sources: CatalogSources) {
    super({})
    this.#sources = sources
  }

  /** Reads the list and keeps it fresh from now on, as long as the page lives. */
  readonly follow = (): void => {
    if (this.#isFollowing) return
    this.#isFollowing = true
    this.#sources.onChanged(() => void this.refreshCatalogSnapshot())
    void this.refreshCatalogSnapshot()
  }

  /** True when a new snapshot is in force; a newer refresh takes the place of the older ones. Never rejects. */
  readonly refreshCatalogSnapshot = (): Promise<boolean> => {
    const number = ++this.#latest
    const result = this.#queue.then(() => number === this.#latest && this.#load(number))
    this.#queue = result
    return result
  }

  /** For who reads the snapshot next: resolves when it holds what the host knows by now, also where a newer refresh read it. */
  readonly catchUp = async (): Promise<void> => {
    void this.refreshCatalogSnapshot()
    for (let last: Promise<unknown> | undefined; last !== this.#queue; ) {
      last = this.#queue
      await last
    }
  }

  async #load(number: number): Promise<boolean> {
    const owner = this.#sources.currentOwner()
    try {
      const snapshot = await this.#sources.listProviders()
      const { dataOwnerId, ownerGeneration } = snapshot
      if (number !== this.#latest) return false
      if (dataOwnerId !== owner || this.#sources.currentOwner() !== owner) return this.#keep('owner-pending')
      if (!this.#sources.prepareVisibility({ dataOwnerId, ownerGeneration }))
        return this.#keep('preferences-unavailable')
      this.#failures = 0
      this.replace({ snapshot })
      return true
    } catch (failure) {
      const code = extractIpcError(failure)?.code ?? 'UNKNOWN'
      log.warn('local catalog snapshot refresh failed; keeping last valid snapshot', code)
      if (number !== this.#latest) return false
      this.#tryAgainLater(number)
      return this.#keep('catalog-unavailable')
    }
  }

  #tryAgainLater(number: number): void {
    const delay = RETRY_MS[Math.min(this.#failures++, RETRY_MS.length - 1)]
    setTimeout(() => number === this.#latest && void this.refreshCatalogSnapshot(), delay)
  }

  #keep(problem: CatalogState['problem']): false {
    const { snapshot } = this.getSnapshot()
    this.replace({ ...(snapshot ? { snapshot } : {}), problem })
    return false
  }
}

export const providerCatalog = new ProviderCatalogStore({
  listProviders: () => hostBridge.maker.listProviders(),
  onChanged: (listener) => {
    hostBridge.maker.onProvidersChanged(listener)
    appSession.subscribe(listener)
  },
  currentOwner: () => appSession.getSnapshot().dataOwnerId,
  prepareVisibility: modelVisibility.prepareVisibilityForProviders,
})

const catalogOf = forEachComputer(providerCatalog, (deviceId) => {
  const { maker } = bridgeOfDevice(deviceId)
  return new ProviderCatalogStore({
    // It answers for the account that is signed in there, which is the one that is signed in here.
    listProviders: async () => ({ ...(await maker.listProviders()), dataOwnerId: deviceId }),
    onChanged: (listener) => {
      maker.onProvidersChanged(listener)
      linkedDevices.onReturn(deviceId, listener)
    },
    currentOwner: () => deviceId,
    prepareVisibility: () => true,
  })
})

/** The catalog for a view, that of its computer; the first one that asks starts it. */
export function useProviderCatalog(): CatalogState {
  const catalog = catalogOf(useComputerInView())
  useEffect(() => catalog.follow(), [catalog])
  return useStore(catalog)
}
