/*
 * Packs the way to the describing models into one environment variable, as JSON. The settings
 * decide first whether the model needs it; then both backends are resolved side by side and
 * reshaped so that the credential stands apart from the other headers.
 */
import type { VisionBackend } from './backend'
import type { VisionBridgeOptions } from './bridge'
import { shouldBridgeVision, type VisionBackendRef } from './settings'

export const PI_VISION_BRIDGE_ENV = 'MARNU_PI_VISION_BRIDGE'

/** Lets the pi agent describe the images that its own tools read. Nothing when it need not, or can't. */
export async function buildPiVisionBridgeEnv(
  { settings, supportsImageInput, resolveBackend }: Omit<VisionBridgeOptions, 'fetch'>,
  model: string,
  sessionId: string,
): Promise<Record<string, string> | undefined> {
  const current = settings()
  if (!shouldBridgeVision(current, model, supportsImageInput(model))) return undefined
  // A rejection becomes undefined, so a lost fallback doesn't cost the primary.
  const resolve = async (ref: VisionBackendRef | undefined) =>
    ref && (await resolveBackend(ref, sessionId).then(forPi, () => undefined))
  const [primary, fallback] = await Promise.all([resolve(current.primary), resolve(current.fallback)])
  if (!primary) return undefined
  return { [PI_VISION_BRIDGE_ENV]: JSON.stringify({ enabled: true, primary, ...(fallback ? { fallback } : {}) }) }
}

function forPi({ headers, ...backend }: VisionBackend) {
  // Names are lowered first, so that "Authorization" is found however it was written.
  const { authorization, ...others } = Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]),
  )
  return { ...backend, ...(authorization ? { authorization } : {}), headers: others }
}
