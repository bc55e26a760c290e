/*
 * Fetches the gateway's model list and decides which media models may be offered.
 * `fetchGatewayMediaModels` keeps the entries whose mode is the generation of images or videos;
 * `filterEnabledGatewayMediaModels` then takes out what the user's switches, an outstanding
 * payment or the wanted capability rule out. Both work on what they are given and store nothing.
 */
import type { MediaCapability } from '@marnu/maker-shared/mediaPreferences'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import {
  bareModelId,
  type DisableOverrides,
  isModelDisabled,
  isProviderDisabled,
  isUniqueBareId,
} from '@marnu/model-providers/disableOverrides'
import { errorText } from '../../../foundation/errorCode'
import type { GatewayModelEntry, ParseGatewayModels } from '../../../gateway/types'
import { MediaModelCatalogError } from '../failures'
import { MEDIA_MODEL_REQUEST_TIMEOUT_MS } from '../limits'
import type { AskModelAccess } from '../types'

const MEDIA_MODELS_PATH = '/api/model-access/models'

export const isMediaMode = ({ mode }: GatewayModelEntry) => mode === 'image_generation' || mode === 'video_generation'

/** The gateway's models that make pictures or films. */
export async function fetchGatewayMediaModels(
  ask: AskModelAccess,
  parseModels: ParseGatewayModels,
): Promise<readonly GatewayModelEntry[]> {
  const answer = await ask(MEDIA_MODELS_PATH, {
    timeoutMs: MEDIA_MODEL_REQUEST_TIMEOUT_MS,
    logLabel: MEDIA_MODELS_PATH,
    headers: { 'X-Marnu-Model-Capabilities': 'display_pricing' },
  })
  // The request stands outside the try: its own failures reach the caller unchanged, and a list
  // that can't be parsed becomes a `MediaModelCatalogError`.
  try {
    return parseModels(answer).filter(isMediaMode)
  } catch (error) {
    throw new MediaModelCatalogError('媒体模型目录当前不可用，请稍后重试或使用其他工具。', errorText(error))
  }
}

/** Those that may be offered, for a capability or for any. */
export function filterEnabledGatewayMediaModels<M extends GatewayModelEntry>(
  models: readonly M[],
  capability: MediaCapability | undefined,
  disabled: DisableOverrides,
): readonly M[] {
  if (isProviderDisabled(disabled, GATEWAY_PROVIDER_ID)) return []
  // Ids of the whole list, taken before the filter, since whether a bare name is unique depends on
  // the models that are dropped too.
  const ids = models.map(({ id }) => id)
  return models.filter((model) => {
    if (model.availability === 'requires_payment' || isDisabled(disabled, model.id, ids)) return false
    return capability ? supports(model, capability) : isMediaMode(model)
  })
}

/** Earlier versions stored the name without its namespace. */
function isDisabled(disabled: DisableOverrides, id: string, ids: readonly string[]): boolean {
  const bare = bareModelId(id)
  const isOff = (name: string) => isModelDisabled(disabled, GATEWAY_PROVIDER_ID, name)
  return isOff(id) || (isOff(bare) && isUniqueBareId(bare, ids))
}

/**
 * For image.edit the mode must be image_generation, with image among both outputs and inputs;
 * video.image_to_video needs video output and image input. Every other capability asks for text
 * input.
 */
export function supports({ mode, modalities }: GatewayModelEntry, capability: MediaCapability): boolean {
  const kind = capability.startsWith('image.') ? 'image' : 'video'
  const takesPictures = capability === 'image.edit' || capability === 'video.image_to_video'
  const isOfKind = mode === `${kind}_generation` && modalities.output.includes(kind)
  return isOfKind && modalities.input.includes(takesPictures ? 'image' : 'text')
}
