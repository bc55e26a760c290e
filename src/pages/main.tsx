import './styles/base.css'
import { hostBridge } from './host'
import { logUncaughtErrors } from './log'
import { renderApp } from './shell/boot/renderApp'
import { followAppearancePreference } from './shell/theme/appearance'
import { followThemePreference } from './shell/theme/themePreference'

logUncaughtErrors()
// The router would redirect, but only after its first render, and undo where somebody has gone by then.
if (!location.hash) history.replaceState(null, '', '#/cc-agent')
document.documentElement.dataset.platform = hostBridge.platform
followThemePreference()
followAppearancePreference()
renderApp()
