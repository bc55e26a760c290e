import { START_PATH } from './common/places'
import './styles/base.css'
import { followAppearancePreference } from './common/theme/appearance'
import { followThemePreference } from './common/theme/themePreference'
import { renderApp } from './frame/boot/renderApp'
import { startAnew } from './frame/boot/startAnew'
import { hostBridge } from './host'
import { logUncaughtErrors } from './log'
import { account } from './stores/account'
import { initTexts } from './texts'

logUncaughtErrors()
// The router would redirect, but only after its first render, and undo where somebody has gone by then.
if (!location.hash) history.replaceState(null, '', `#${START_PATH}`)
document.documentElement.dataset.platform = hostBridge.platform
account.follow(startAnew)
followThemePreference()
followAppearancePreference()
void initTexts().then(renderApp)
