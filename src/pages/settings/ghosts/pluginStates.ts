/*
 * Picks a single line about a plug-in's condition. The order of the tests is the order of
 * importance, as the first match hides the rest.
 */
import type { GhostState, InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import type { Translate } from '../../texts'

/** Why it doesn't work as it should; undefined when all is well. */
export function describeState(t: Translate, plugin: InstalledGhostView, state: GhostState): string | undefined {
  // Tested before isEnabled, so a retired plug-in says so even when it is switched off.
  if (plugin.retirement) return t('settings.ghosts.states.retired')
  if (!plugin.isEnabled) return undefined
  if (state === 'crashed' || state === 'fused') return t('settings.ghosts.panelError.crashed')
  if (plugin.oauthAuthorizationExpired) return t('settings.ghosts.states.loginEnded')
  if (plugin.hasLoginRunOut) return t('chat.pluginSetup.expired')
  return plugin.oauthScopeStale ? t('settings.ghosts.detail.oauthScopeStale') : undefined
}
