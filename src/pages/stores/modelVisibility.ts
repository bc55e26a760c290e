import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { type DataOwnerPushStamp, isSameOwnerStamp } from '@marnu/maker-shared/owner'
import { modelVisibilityKey } from '@marnu/model-providers/modelVisibility'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { Store } from '../ui/Store'

/** Shown or hidden by the user's word, by visibility key. A model without an entry follows the catalog. */
export type VisibilityOverrides = Readonly<Record<string, boolean>>

export interface ModelTarget {
  readonly agent: AgentKind
  readonly modelId: string
}

export interface ModelVisibilityOptions {
  readonly storage: Pick<Storage, 'getItem' | 'setItem'>
  readonly sync: typeof hostBridge.maker.syncModelVisibility
  /** Runs the change while no other window can make one. */
  readonly withLock: <T>(name: string, change: () => T) => Promise<T>
}

const log = createPageLogger('renderer/model-visibility')
const retryDelays = [250, 500, 1000]
const storageKey = (owner: string) => `marnu.modelVisibility.${owner}`

/**
 * Which models the pickers show. The choice lives in the page's storage, one for all windows; the host gets a copy for the
 * user's linked devices.
 */
export class ModelVisibilityStore extends Store<VisibilityOverrides> {
  readonly #options: ModelVisibilityOptions
  #owner: DataOwnerPushStamp | undefined
  #syncNumber = 0

  constructor(options: ModelVisibilityOptions) {
    super({})
    this.#options = options
  }

  /** Brings the owner's choice into force for a provider list that was just read. False when there is no owner. */
  readonly prepareVisibilityForProviders = (owner: DataOwnerPushStamp): boolean => {
    if (owner.dataOwnerId === null) return false
    if (isSameOwnerStamp(owner, this.#owner)) return true
    this.#owner = owner
    this.replace(this.#read(owner.dataOwnerId))
    void this.#syncVisibilityToHost()
    return true
  }

  /** Another window has changed the storage. */
  readonly readAgain = (): void => {
    const id = this.#owner?.dataOwnerId
    if (id) this.replace(this.#read(id))
  }

  /** False when the choice could not be stored. */
  readonly setModelsVisible = (providerId: string, targets: readonly ModelTarget[], shown: boolean) =>
    this.#mutate((overrides) => ({
      ...overrides,
      ...Object.fromEntries(
        targets.map(({ agent, modelId }) => [modelVisibilityKey(agent, providerId, modelId), shown]),
      ),
    }))

  readonly resetModelsToCatalog = (providerId: string, targets: readonly ModelTarget[]) => {
    const keys = new Set(targets.map(({ agent, modelId }) => modelVisibilityKey(agent, providerId, modelId)))
    return this.#mutate((overrides) => Object.fromEntries(Object.entries(overrides).filter(([key]) => !keys.has(key))))
  }

  /** The storage is read again under the lock, so that no window undoes what another has just written. */
  async #mutate(change: (overrides: VisibilityOverrides) => VisibilityOverrides): Promise<boolean> {
    const owner = this.#owner
    const id = owner?.dataOwnerId
    if (!id) return false
    try {
      return await this.#options.withLock(storageKey(id), () => {
        if (this.#owner !== owner) return false
        const next = change(this.#read(id))
        this.#options.storage.setItem(storageKey(id), JSON.stringify(next))
        this.replace(next)
        void this.#syncVisibilityToHost()
        return true
      })
    } catch (failure) {
      log.warn('model visibility write failed', failure)
      return false
    }
  }

  #read(owner: string): VisibilityOverrides {
    const text = this.#options.storage.getItem(storageKey(owner))
    try {
      const stored: unknown = JSON.parse(text ?? '{}')
      const entries = typeof stored === 'object' && stored !== null ? Object.entries(stored) : []
      return Object.fromEntries(entries.filter(([, shown]) => typeof shown === 'boolean'))
    } catch {
      log.warn('the stored model visibility is damaged and was set aside')
      if (text) this.#options.storage.setItem(`${storageKey(owner)}.damaged`, text)
      return {}
    }
  }

  async #syncVisibilityToHost(): Promise<void> {
    const number = ++this.#syncNumber
    const owner = this.#owner
    if (!owner) return
    for (const delay of [...retryDelays, undefined]) {
      try {
        return await this.#options.sync(owner, this.getSnapshot(), {})
      } catch (failure) {
        if (delay === undefined) return log.warn('the host did not take the model visibility', failure)
        await new Promise((resolve) => setTimeout(resolve, delay))
        if (number !== this.#syncNumber) return
      }
    }
  }
}

export const modelVisibility = new ModelVisibilityStore({
  storage: localStorage,
  sync: (...message) => hostBridge.maker.syncModelVisibility(...message),
  withLock: (name, change) => navigator.locks.request(name, change) as Promise<ReturnType<typeof change>>,
})
window.addEventListener('storage', modelVisibility.readAgain)
