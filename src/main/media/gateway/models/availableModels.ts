/*
 * Merges the media models of the user's own providers with those the gateway offers, the own ones
 * first. A call filters the catalog for the own models, then fetches the gateway's entries, passes
 * them through `shownGatewayModels` and looks up which of them can't be called. Nothing is stored
 * between calls, so switches and visibility are read anew each time. A failed fetch is an error
 * only when there are no own models to show.
 */
import type { MediaCapability } from '@marnu/maker-shared/mediaPreferences'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { isModelShown } from '@marnu/model-providers/modelVisibility'
import type { GatewayModelEntry } from '../../../gateway/types'
import type { Providers } from '../../../providers/types'
import { mediaModelsOf } from '../../generation/mediaModels'
import type { GuideUnavailability } from '../guides/guideService'
import { filterEnabledGatewayMediaModels } from './gatewayModels'
import type { KnownModels } from './knownModels'

export interface ListedMediaModel {
  readonly id: string
  readonly provider_id: string
  readonly name: string
  readonly mode: string
}

export interface AvailableModels {
  readonly models: readonly ListedMediaModel[]
  /** Models of the gateway that nobody can call now, with the reason. */
  readonly unavailable: readonly GuideUnavailability[]
}

export interface AvailableModelsOptions {
  readonly providers: Pick<Providers, 'catalog' | 'isConnected'>
  readonly fetchModels: () => Promise<readonly GatewayModelEntry[]>
  readonly known: Pick<KnownModels, 'unavailability'>
}

/** Without what the user has switched off or hidden. */
export function shownGatewayModels(
  { catalog }: Pick<Providers, 'catalog'>,
  models: readonly GatewayModelEntry[],
  capability?: MediaCapability,
): readonly GatewayModelEntry[] {
  const gateway = catalog.getActiveCatalog().providers.find(({ id }) => id === GATEWAY_PROVIDER_ID)
  const choice = catalog.getModelVisibilityMirrorSnapshot(gateway ? [gateway] : [], true)
  const agent = gateway?.agents[0] ?? 'claude-code'
  // Two filters in turn: payment, switches and capability first, then the visibility the user has
  // chosen. A model has to pass both.
  return filterEnabledGatewayMediaModels(models, capability, catalog.disableOverrides.read()).filter((model) =>
    isModelShown(choice, GATEWAY_PROVIDER_ID, agent, model),
  )
}

/** The gateway's media models and those of the user's own providers, in one list. */
export function createAvailableModels({ providers, fetchModels, known }: AvailableModelsOptions) {
  function listOwn(capability?: MediaCapability): readonly ListedMediaModel[] {
    const { catalog, isConnected } = providers
    // These two start from a picture, so a model needs `supportsEdit` for them. For
    // video.image_to_video a model of kind video without it is dropped, while one of kind image
    // already fails the prefix check.
    const takesPictures = capability === 'image.edit' || capability === 'video.image_to_video'
    return mediaModelsOf(catalog.getActiveCatalog().providers, isConnected, catalog.disableOverrides.read())
      .filter(
        ({ kind, supportsEdit }) => !capability || (capability.startsWith(kind) && (supportsEdit || !takesPictures)),
      )
      .map(({ modelId, providerId, name, kind }) => {
        return { id: modelId, provider_id: providerId, name, mode: `${kind}_generation` }
      })
  }

  return async (capability?: MediaCapability): Promise<AvailableModels> => {
    // Read before the try, so that the catch below still has it when the gateway can't be reached.
    const own = listOwn(capability)
    try {
      const offered = shownGatewayModels(providers, await fetchModels(), capability)
      const models = offered.map(({ id, name, mode }) => ({ id, provider_id: GATEWAY_PROVIDER_ID, name, mode }))
      // A model with a reason stays in `models` as well; flatMap drops those without one.
      return { models: [...own, ...models], unavailable: offered.flatMap(({ id }) => known.unavailability(id) ?? []) }
    } catch (error) {
      // The user's own providers have nothing to do with it.
      if (own.length) return { models: own, unavailable: [] }
      throw error
    }
  }
}
