/*
 * Brings stored settings of unknown shape into a fixed form, dropping what doesn't fit, and
 * decides from that form whether a model's images go to another model.
 */
import { isObject, isText } from '../../shared/json'

export interface VisionBackendRef {
  readonly providerId: string
  readonly modelId: string
}

export interface VisionBridgeSettings {
  readonly enabled: boolean
  /** The models whose images are described by another. Without any: all that are known to see none. */
  readonly targetModels: readonly string[]
  readonly primary?: VisionBackendRef
  readonly fallback?: VisionBackendRef
}

export function readVisionBridgeSettings(stored: unknown): VisionBridgeSettings {
  const { enabled, targetModels, primary, fallback } = isObject(stored) ? stored : ({} as Record<string, unknown>)
  // Trimming comes before the filter for empty ids, so an id of mere blanks drops out, too.
  const models = Array.isArray(targetModels) ? targetModels.filter(isText).map((id) => id.trim()) : []
  return {
    enabled: enabled === true,
    targetModels: models.filter(Boolean),
    ...backend('primary', primary),
    ...backend('fallback', fallback),
  }
}

function backend(name: 'primary' | 'fallback', value: unknown): Partial<VisionBridgeSettings> {
  const { providerId, modelId } = isObject(value) ? value : ({} as Record<string, unknown>)
  // Half a reference is none: without both ids the key is left out.
  return isText(providerId) && isText(modelId) ? { [name]: { providerId, modelId } } : {}
}

export function shouldBridgeVision(
  { enabled, primary, targetModels }: VisionBridgeSettings,
  model: string,
  supportsImageInput: boolean | undefined,
): boolean {
  if (!enabled || !primary) return false
  // A list of targets decides alone. Without one only a definite false counts; undefined bridges
  // nothing.
  return targetModels.length ? targetModels.includes(model) : supportsImageInput === false
}
