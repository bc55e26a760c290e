import { createHook, type Hook } from '@marnu/maker-shared/hook'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import type { Accounts } from '../accounts/types'
import { Listeners } from '../foundation/listeners'
import type { Logger } from '../foundation/types'
import { untilAborted } from '../foundation/untilAborted'
import type { Providers } from '../providers'
import { withoutVersion } from './endpoint'
import { createStoredKeys } from './storedKeys'
import type { GatewayAccess, GatewayCredentials, GatewayModelEntry } from './types'

export interface GatewayAccessOptions {
  readonly accounts: Pick<Accounts, 'getAppCapabilities' | 'isAppSessionBoundaryPending'> & {
    readonly secrets: Pick<Accounts['secrets'], 'read' | 'write' | 'remove' | 'providerKeys' | 'customProviderSource'>
  }
  readonly providers: Pick<Providers, 'catalog' | 'renewKey' | 'onProvidersChanged'>
  readonly log: Logger
}

export interface OpenGatewayAccess extends GatewayAccess {
  /** Supplied by whoever asks the cloud: resolves with its first answer. */
  readonly firstAnswer: Hook<() => Promise<void>>
  noteModelsApplied(models: readonly GatewayModelEntry[]): void
}

/** How the gateway is reached just now. It costs the start nothing: what asks the cloud loads later. */
export function createGatewayAccess({ accounts, providers, log }: GatewayAccessOptions): OpenGatewayAccess {
  const firstAnswer = createHook<() => Promise<void>>(async () => {})
  const applied = new Listeners<[readonly GatewayModelEntry[]]>('gateway models', log)
  const keys = createStoredKeys(accounts.secrets)
  const findProvider = (id: string) => providers.catalog.getActiveCatalog().providers.find((one) => one.id === id)

  accounts.secrets.customProviderSource.set((id) => {
    const isOfOrganization = findProvider(id)?.source === 'organization'
    return { storedId: id, ...(isOfOrganization && { ownKey: { value: keys.ofProvider(id) } }) }
  })

  function credentials(): GatewayCredentials | null {
    if (accounts.isAppSessionBoundaryPending() || !accounts.getAppCapabilities().canUseMarnuGateway) return null
    const upstream = findProvider(GATEWAY_PROVIDER_ID)?.routing['claude-code']?.upstream
    const apiKey = accounts.secrets.providerKeys.get(GATEWAY_PROVIDER_ID)?.trim()
    return upstream && apiKey ? { baseUrl: withoutVersion(upstream), apiKey } : null
  }

  return {
    firstAnswer,
    noteModelsApplied: (models) => applied.call(models),
    credentials,
    async ready(signal) {
      const known = credentials()
      if (known || !accounts.getAppCapabilities().canUseMarnuGateway) return known
      await untilAborted(firstAnswer.call(), signal)
      return credentials()
    },
    async renew(refusedKey) {
      const renewed = await providers.renewKey(GATEWAY_PROVIDER_ID, refusedKey)
      const current = renewed && credentials()
      return current && current.apiKey === renewed ? current : null
    },
    onCredentialsChanged(listener) {
      let before = JSON.stringify(credentials())
      return providers.onProvidersChanged(() => {
        const now = JSON.stringify(credentials())
        if (now === before) return
        before = now
        listener()
      })
    },
    onModelsApplied: (listener) => applied.add(listener),
  }
}
