/*
 * Builds the media source of the gateway by creating its parts and handing them to one another.
 * One abort signal goes to the known models and the runs, and the list of known models serves the
 * check before a call, the media service and the source alike. The auth scopes and the runs come
 * first, because the call in steps is built on them, and that call in turn is given to the source.
 * Creation ends with a first refresh of the models, which can hold it up for a limited time.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Accounts } from '../../accounts/types'
import type { Cloud } from '../../cloud'
import { createLogger } from '../../foundation/logger'
import type { Network } from '../../foundation/network'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { GatewayAccess, ParseGatewayModels } from '../../gateway/types'
import type { Providers } from '../../providers/types'
import type { MediaFiles } from '../mediaStore'
import type { MediaSource } from '../types'
import { createGatewayFetch } from './clients/gatewayFetch'
import { createMediaServiceHolder } from './clients/mediaService'
import { MediaInvocationError } from './failures'
import { createGatewaySource, type GatewayMediaModel } from './gatewaySource'
import { createAuthScopes } from './invocations/authScope'
import { createInvocationRuns } from './invocations/runInvocations'
import { FIRST_MODELS_TIMEOUT_MS } from './limits'
import { type CallMarnuMedia, createMarnuMedia } from './marnuMedia'
import { createAvailableModels, shownGatewayModels } from './models/availableModels'
import { fetchGatewayMediaModels, supports } from './models/gatewayModels'
import { createKnownModels } from './models/knownModels'
import type { AskModelAccess } from './types'

export interface GatewayMediaOptions {
  readonly accounts: Pick<Accounts, 'getActiveAppSession' | 'getAppCapabilities'>
  readonly captureOwner: CaptureOwner
  readonly cloud: Pick<Cloud, 'serverApiFetch' | 'getAuthState' | 'getActiveAuthRealm'>
  readonly network: Pick<Network, 'fetch' | 'getClientEndpoint'>
  readonly gateway: GatewayAccess
  readonly parseModels: ParseGatewayModels
  readonly providers: Pick<Providers, 'catalog' | 'isConnected'>
  readonly files: Pick<MediaFiles, 'keep' | 'pathOf'>
}

export interface GatewayMedia extends MediaSource<GatewayMediaModel> {
  /** Any model of the gateway in steps, with a body that fits its guide. */
  readonly callMarnuMedia: CallMarnuMedia
}

/** Pictures and films by the company's gateway, for the owner who is active now. */
export async function createGatewayMedia(options: GatewayMediaOptions): Promise<GatewayMedia> {
  const { accounts, captureOwner, cloud, network, gateway, parseModels, providers, files } = options
  const { fetch } = network
  const log = createLogger('media/gateway')
  const stopped = new AbortController()
  const { signal } = stopped
  // The address is passed as a function, so the endpoint isn't fixed when the gateway media are
  // created.
  const ask: AskModelAccess = (path, more) =>
    cloud.serverApiFetch(path, { ...more, baseUrl: () => network.getClientEndpoint('modelAccessApiBaseUrl') })
  const scopes = createAuthScopes({
    accounts,
    captureOwner,
    // Half an answer counts as none: a realm without a user id gives null, and in cloud mode the
    // scope then fails with CONNECTION_UNAVAILABLE.
    account() {
      const [realm, userId] = [cloud.getActiveAuthRealm(), cloud.getAuthState().user?.id]
      return realm && userId ? { realm, userId } : null
    },
  })
  const known = createKnownModels({ ask, parseModels, gateway, signal, log })
  const askGateway = createGatewayFetch(fetch, gateway)
  const runs = createInvocationRuns({
    ...{ accounts, gateway, scopes, files, fetch, askGateway, signal, log },
    // Works on the list as it stands at the moment of the call, so a model that has left it since
    // the guide was prepared is refused. The same entry must match in id and capability: a listed
    // model that doesn't support this capability is refused too.
    assertStillOffered({ modelId, capability }) {
      const isOffered = shownGatewayModels(providers, known.list()).some(
        (model) => model.id === modelId && supports(model, capability),
      )
      if (isOffered) return
      const message = '该模型或来源已停用或不再支持本次能力，本次生成未发出'
      throw new MediaInvocationError('MODEL_NOT_AVAILABLE', message)
    },
  })
  const fetchModels = () => fetchGatewayMediaModels(ask, parseModels)
  const callMarnuMedia = createMarnuMedia({
    ...{ ask, scopes, runs },
    listAvailableMediaModels: createAvailableModels({ providers, fetchModels, known }),
  })
  const service = createMediaServiceHolder({
    ...{ askGateway, fetch, log },
    // Read again on each call, so credentials that arrive or change later are used.
    baseUrl: () => gateway.credentials()?.baseUrl ?? '',
    // A model that isn't in the shown list counts as disabled, whatever the reason for its
    // absence.
    isModelDisabled: (modelId) => !shownGatewayModels(providers, known.list()).some(({ id }) => id === modelId),
  })
  const source = createGatewaySource({
    ...{ providers, gateway, known, service, fetch, files },
    call: callMarnuMedia,
  })
  // Losing the race doesn't cancel the refresh, which goes on in the background. A refresh that
  // rejects before the timeout makes the creation reject as well. With ref set to false the timer
  // doesn't keep the process alive.
  await Promise.race([known.refresh(), sleep(FIRST_MODELS_TIMEOUT_MS, undefined, { ref: false })])
  return {
    ...source,
    callMarnuMedia,
    dispose() {
      known.dispose()
      stopped.abort()
    },
  }
}
