import { type ModelAccessStatus, modelAccessChannels } from '@marnu/maker-shared/channels'
import { IpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Accounts } from '../accounts/types'
import { type Cloud, ServerApiError } from '../cloud'
import { type Clock, systemClock } from '../foundation/clock'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { Network } from '../foundation/network'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { Providers } from '../providers'
import type { OpenGatewayAccess } from './access'
import { createGatewayStay, type GatewayStay } from './stay'
import { createStoredKeys } from './storedKeys'

export { parseGatewayModels } from './modelList'
export type * from './types'

export interface GatewayOptions {
  readonly accounts: Pick<Accounts, 'isOwnerScopeCurrent' | 'activeOwnerScopeKey'> & {
    readonly secrets: Pick<Accounts['secrets'], 'read' | 'write' | 'remove' | 'providerKeys'>
  }
  readonly providers: Pick<
    Providers,
    'catalog' | 'replaceAccountProviders' | 'changeRoute' | 'noteNewKey' | 'accountService'
  >
  readonly cloud: Pick<Cloud, 'serverApiFetch' | 'onAuthStateChange'>
  readonly network: Pick<Network, 'getClientEndpoint'>
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly access: Pick<OpenGatewayAccess, 'noteModelsApplied'>
  readonly clock?: Clock
}

export type Gateway = ReturnType<typeof createGateway>

const IDLE: ModelAccessStatus = { state: 'idle', accountTier: null }

/** The models that come with an account of the company's cloud: its keys, its list, and what they cost. */
export function createGateway(options: GatewayOptions) {
  const { accounts, providers, cloud, network, router, captureOwner, access, clock = systemClock } = options
  const log = createLogger('modelAccess')
  const keys = createStoredKeys(accounts.secrets)
  let stay: GatewayStay | undefined

  const ask: Parameters<typeof createGatewayStay>[1]['ask'] = (path, more) =>
    cloud.serverApiFetch(path, {
      baseUrl: () => network.getClientEndpoint('modelAccessApiBaseUrl') ?? '',
      redactErrorDetails: true,
      allowedRedactedErrorCodes: ['MODEL_ACCESS_DISABLED', 'ORG_NOT_SUPPORTED'],
      ...more,
    })

  const stops = [
    providers.accountService.set(() => (stay ? { renewKey: stay.renewKey, refreshModels } : null)),
    cloud.onAuthStateChange(({ isAuthenticated }) => isAuthenticated && stay?.retryNow()),
    router.serve(modelAccessChannels, {
      modelAccess: {
        readStatus: () => stay?.status() ?? IDLE,
        async refresh() {
          await refreshModels()
          return stay?.status() ?? IDLE
        },
      },
    }),
  ]

  async function refreshModels(): Promise<void> {
    await (stay?.refresh() ?? throwIpcError('PERMISSION_DENIED', 'This feature requires a Marnu account.')).catch(
      (error: unknown) => {
        throw mapServerError(error)
      },
    )
  }

  return {
    /** Resolves with the cloud's next answer, whatever it is. */
    nextAnswer: async () => stay?.refresh().catch(() => {}),
    /** Begins for the owner whose data is open now. The answer ends it. */
    beginForOwner(): () => void {
      const owner = captureOwner()
      const mine = createGatewayStay(accounts.activeOwnerScopeKey(), {
        ...{ accounts, providers, keys, ask, clock, log },
        onStatus: (status) => owner.push(modelAccessChannels.modelAccess.onStatusChanged, status),
        onModelsApplied: access.noteModelsApplied,
      })
      stay = mine
      void mine.refresh().catch(() => {})
      return () => {
        mine.end()
        if (stay === mine) stay = undefined
      }
    },
    dispose() {
      stay?.end()
      stay = undefined
      for (const stop of stops) stop()
    },
  }
}

/** Why the cloud gives no models, in the words of the app. */
export function mapServerError(error: unknown): IpcError {
  const { statusCode, code } = error instanceof ServerApiError ? error : {}
  if (statusCode === 503 || code === 'MODEL_ACCESS_DISABLED') {
    return new IpcError('MODEL_ACCESS_DISABLED', '模型访问服务未启用')
  }
  if (statusCode === 403 || code === 'ORG_NOT_SUPPORTED') {
    return new IpcError('MODEL_ACCESS_UNSUPPORTED', '当前企业未开通模型访问')
  }
  return new IpcError('MODEL_ACCESS_FAILED', errorText(error))
}
