import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'

const DEFAULT_IDLE_MS = 5 * 60_000
const MAX_IDLE_MS = 24 * 60 * 60_000

/** It starts with the app and never rests: its logic and its program alike. */
export const isResident = ({ node }: Pick<GhostManifest, 'node'>): boolean => node?.lifecycle === 'resident'

/** How long its logic and its program stay without work before they rest. */
export function idleLimitOf({ node }: Pick<GhostManifest, 'node'>): number {
  const seconds = node?.idleTimeoutSeconds
  return seconds && seconds > 0 ? Math.min(seconds * 1000, MAX_IDLE_MS) : DEFAULT_IDLE_MS
}
