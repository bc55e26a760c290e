import './styles/base.css'
import { hasHostBridge, hostBridge } from './host'
import { createPageLogger, logUncaughtErrors } from './log'
import { followAppearancePreference } from './shell/theme/appearance'
import { followThemePreference } from './shell/theme/themePreference'

if (hasHostBridge) start()
else document.body.textContent = 'This page belongs to the Marnu app.'

function start(): void {
  logUncaughtErrors()
  // The router would redirect, but only after its first render, and undo where somebody has gone by then.
  if (!location.hash) history.replaceState(null, '', '#/cc-agent')
  // The views load while the page is painted in its colours, so that a window never flashes.
  const entry = import('./shell/boot/mainEntry')
  document.documentElement.dataset.platform = hostBridge.platform
  followThemePreference()
  followAppearancePreference()
  entry.catch((failure: unknown) => {
    const text = failure instanceof Error ? failure.message : String(failure)
    createPageLogger('renderer/entry').error(`renderer entry load failed: ${text}`)
  })
}
