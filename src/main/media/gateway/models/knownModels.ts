/*
 * Holds the gateway's media models and, by model id, either a usable guide or the reason why there
 * is none. Events of the gateway and calls from outside lead to `refresh`, which runs `fetchAll`
 * in a single loop; `fetchAll` gets the list, then the guides, and replaces both together. The
 * lookups at the end answer from that state without a request, so before the first refresh they
 * find nothing. The signal ends the loop, `dispose` the subscriptions.
 */
import type { MediaCapability } from '@marnu/maker-shared/mediaPreferences'
import { recordOf } from '@marnu/maker-shared/records'
import { errorText } from '../../../foundation/errorCode'
import { Listeners } from '../../../foundation/listeners'
import type { Logger } from '../../../foundation/types'
import type { GatewayAccess, GatewayModelEntry, ParseGatewayModels } from '../../../gateway/types'
import {
  fetchMediaInvocationGuide,
  fetchMediaInvocationGuideBatch,
  type GuideUnavailability,
  parseResolvedGuidePayload,
  unavailableFromGuideError,
} from '../guides/guideService'
import type { GuideOperation, ResolvedMediaInvocationGuide } from '../guides/types'
import type { AskModelAccess } from '../types'
import { fetchGatewayMediaModels, isMediaMode } from './gatewayModels'

/** Guides of this name describe the protocol that the fixed client for pictures speaks. */
const LEGACY_MARNU_REQUEST_IMAGE_GUIDE_ID = 'marnu-request-image'

export interface KnownModelsOptions {
  readonly ask: AskModelAccess
  readonly parseModels: ParseGatewayModels
  readonly gateway: Pick<GatewayAccess, 'ready' | 'credentials' | 'onCredentialsChanged' | 'onModelsApplied'>
  readonly signal: AbortSignal
  readonly log: Logger
}

type KnownGuide = ResolvedMediaInvocationGuide | GuideUnavailability

export type KnownModels = ReturnType<typeof createKnownModels>

/** The gateway's media models with their guides, as the cloud told them last. */
export function createKnownModels({ ask, parseModels, gateway, signal, log }: KnownModelsOptions) {
  const listeners = new Listeners<[]>('gateway media models', log)
  let models: readonly GatewayModelEntry[] = []
  let guides: ReadonlyMap<string, KnownGuide> = new Map()
  let refreshing: Promise<void> | undefined
  let isStale = false
  /** What the cloud has told by itself needn't be asked for. */
  let told: readonly GatewayModelEntry[] | undefined

  async function fetchGuides(ids: readonly string[]): Promise<ReadonlyMap<string, KnownGuide>> {
    // One request covers all models. If it fails, the function rejects and `fetchAll` falls back
    // to the earlier guides; faults of single models are caught below and turn into entries, so
    // one bad guide doesn't spoil the rest.
    const { byModel, duplicateModelIds } = await fetchMediaInvocationGuideBatch(ask)
    const found = ids.map(async (id): Promise<readonly [string, KnownGuide]> => {
      try {
        // The batch can't settle which guide belongs to such an id, so the model is asked for by
        // itself.
        if (duplicateModelIds.has(id)) return [id, await fetchMediaInvocationGuide(ask, id)]
        if (byModel.has(id)) return [id, parseResolvedGuidePayload(byModel.get(id), id)]
        return [id, unavailableFromGuideError(id, { code: 'MEDIA_INVOCATION_GUIDE_NOT_FOUND' })]
      } catch (error) {
        const { detail } = recordOf(error)
        log.warn('a media model has no usable guide', { id, detail: detail ?? errorText(error) })
        return [id, unavailableFromGuideError(id, error)]
      }
    })
    return new Map(await Promise.all(found))
  }

  async function fetchAll(given: typeof told): Promise<void> {
    if (!(await gateway.ready(signal))) {
      models = []
      guides = new Map()
      return
    }
    // A told list replaces the request, even an empty one, since ?? doesn't pass over [].
    const fetched = given?.filter(isMediaMode) ?? (await fetchGatewayMediaModels(ask, parseModels))
    // Without guides the fixed clients still serve what they know.
    const known = fetched.length
      ? await fetchGuides(fetched.map(({ id }) => id)).catch((error) => {
          log.warn('the guides of media models cannot be read', { error: errorText(error) })
          return guides
        })
      : new Map<string, KnownGuide>()
    // The user may have signed out during the requests; what they brought is then thrown away.
    // From here to the end there is no await, so no reader sees the new list before its guides are
    // in place.
    if (!gateway.credentials()) return
    models = fetched
    guides = known
  }

  /** One at a time; what changes meanwhile is asked for once more. */
  function refresh(models?: typeof told): Promise<void> {
    isStale = true
    told = models
    refreshing ??= (async () => {
      while (isStale && !signal.aborted) {
        // Cleared before the work, not after it: a refresh called while `fetchAll` waits sets it
        // again and so gets another round, with the latest told list. Clearing it afterwards would
        // lose that call.
        isStale = false
        const before = JSON.stringify([models, [...guides]])
        try {
          await fetchAll(told)
        } catch (error) {
          // Swallowed after the warning, so the promise of `refresh` doesn't reject and the last
          // state stays in use.
          if (!signal.aborted) log.warn('the media models of the gateway cannot be read', { error: errorText(error) })
        }
        if (!signal.aborted && JSON.stringify([models, [...guides]]) !== before) listeners.call()
      }
    })().finally(() => {
      refreshing = undefined
    })
    return refreshing
  }

  const stops = [
    gateway.onModelsApplied((applied) => void refresh(applied)),
    gateway.onCredentialsChanged(() => {
      // What waits for the gateway goes on at once.
      listeners.call()
      // New ones come with a list, which is told as well.
      if (!gateway.credentials()) void refresh()
    }),
  ]

  const guideOf = (modelId: string): ResolvedMediaInvocationGuide | undefined => {
    const found = guides.get(modelId)
    return found && 'guide' in found ? found : undefined
  }

  return {
    list: () => models,
    refresh: () => refresh(),
    onChanged: (listener: () => void) => listeners.add(listener),
    findOperation: (modelId: string, capability: MediaCapability): GuideOperation | undefined =>
      guideOf(modelId)?.guide.operations.find((operation) => operation.capability === capability),
    /** Undefined for a model whose guide can be used. */
    unavailability(modelId: string): GuideUnavailability | undefined {
      // A model without an entry gives undefined too, so undefined alone doesn't prove that there
      // is a guide.
      const found = guides.get(modelId)
      return found && 'errorCode' in found ? found : undefined
    },
    /** Whether its guide describes what the fixed client for pictures speaks. */
    isForImageClient(modelId: string): boolean {
      const { guide } = guideOf(modelId) ?? {}
      if (guide?.guideId !== LEGACY_MARNU_REQUEST_IMAGE_GUIDE_ID) return false
      return guide.operations.some(({ capability }) => capability.startsWith('image.'))
    },
    dispose() {
      // A refresh under way isn't stopped by this; the signal does that.
      for (const stop of stops) stop()
      listeners.clear()
    },
  }
}
