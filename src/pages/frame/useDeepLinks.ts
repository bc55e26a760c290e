/*
 * Fetches from the host the actions that were opened from outside and leads each one to the page
 * or the store that deals with it. The effect asks once at its start and again whenever the host
 * reports an arrival. Several actions are shown one after the other, in the order in which they
 * were handed over.
 */
import type { DeepLinkAction } from '@marnu/maker-shared/channels'
import { baseName } from '@marnu/maker-shared/paths'
import { useEffect } from 'react'
import { useNavigate } from 'react-router'
import { NEW_SESSION_PATH, PLUGINS_PATH, pluginPath } from '../common/places'
import { installFromPackage } from '../common/plugins/installPlugin'
import { providerLinks, shareLinks } from '../common/providerLinks'
import { sessionFiles } from '../common/sessionFiles/sessionFiles'
import { settingsPath } from '../common/settingsPath'
import { sharing } from '../common/sharedTasks/sharing'
import { useOpenSessionLink } from '../common/useOpenSessionLink'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { chooseNewSessionPlace } from '../stores/newSessionPlace'
import { translate } from '../texts'
import { notices } from '../ui/notices'
import { isMainWindow } from './boot/isMainWindow'

const log = createPageLogger('deep-links')

/** Shows in the main window what somebody outside the app has opened with it. Nothing is sent or run by that. */
export function useDeepLinks(): void {
  const navigate = useNavigate()
  const openSessionLink = useOpenSessionLink()
  useEffect(() => {
    if (!isMainWindow) return
    const show = (action: DeepLinkAction) => {
      switch (action.type) {
        case 'new-session':
          chooseNewSessionPlace(action.workingDir)
          return void navigate(NEW_SESSION_PATH)
        case 'session':
          return openSessionLink(action.href)
        case 'shared-session':
          return sharing.join(action.link)
        case 'settings': {
          const { connect, tab } = action
          // A provider to connect goes before the tab. The ampersand continues a query, so
          // settingsPath has to give a path that already has one.
          return void navigate(
            connect === undefined ? settingsPath(tab) : `${settingsPath('providers')}&connect=${connect}`,
          )
        }
        case 'provider-import':
          providerLinks.offer(action.link)
          return void navigate(settingsPath('providers'))
        case 'provider-share':
          shareLinks.offer(action.link)
          return void navigate(settingsPath('providers'))
        case 'plugin-install':
          // The list of plugins shows at once, while the package is still being installed.
          void navigate(PLUGINS_PATH)
          return void installFromPackage(action.filePath).then((plugin) => {
            // The user may have gone elsewhere in the meantime. Only if the list is still open
            // does the new plugin's page take its place.
            if (plugin && location.hash === `#${PLUGINS_PATH}`) void navigate(pluginPath(plugin.key))
          })
        case 'share-import':
          return sessionFiles.open(action.filePath)
        case 'refused': {
          // A refused link brings a name that is shown as it is. For the other reasons the name is
          // cut down to its last part, without the folders.
          const name = action.reason === 'link' ? action.name : baseName(action.name)
          notices.warning(translate(`systemIntegration.refused.${action.reason}`, { name }))
        }
      }
    }
    const take = () =>
      hostBridge.deepLinks.take().then(
        (actions) => actions.forEach(show),
        (error: unknown) => log.warn('what was opened from outside is not shown', { error }),
      )
    // Asks for what came in before this page was listening, such as the link that started the app.
    void take()
    // The report only says that something is there, and take fetches it. What onArrived returns
    // ends the listening when the effect is cleaned up.
    return hostBridge.deepLinks.onArrived(() => void take())
  }, [navigate, openSessionLink])
}
