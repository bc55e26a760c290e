import { accountChannels, accountPictureChannels } from '@marnu/maker-shared/channels'
import type { ChangeOwner, Cloud, UpdateChannel } from '../cloud'
import { hasCloud } from '../cloud/addresses'
import type { Core } from './core'
import { createOnDemand } from './onDemand'

/** The company's cloud, null where the app knows no address of one: nothing of it loads then, and pages are told so. */
export function connectCloud(
  core: Core,
  changeOwner: ChangeOwner,
  updateChannel: () => UpdateChannel | null,
): (() => Promise<Cloud>) | null {
  const { shell, router, accounts, network, texts, userDataDir, readySteps } = core
  if (!hasCloud(network.getClientEndpointRealmConfig())) {
    router.handle(accountChannels.account.initialize, () => null)
    router.serveLater(accountChannels, async () => {})
    router.serveLater(accountPictureChannels, async () => {})
    return null
  }
  // A cloud that doesn't answer keeps no other step waiting.
  readySteps.add('cloud addresses', () => void network.initClientEndpoints())
  const getCloud = createOnDemand(core)('cloud', accountChannels, async () => {
    const { createCloud } = await import('../cloud')
    const cloud = createCloud({ shell, router, accounts, network, texts, userDataDir })
    cloud.changeOwner.set(changeOwner)
    cloud.updateChannel.set(updateChannel)
    return cloud
  })
  router.serve(accountPictureChannels, {
    account: {
      async uploadAvatar(_caller, picture) {
        const [{ serverApiFetch }, { uploadAvatar }] = await Promise.all([getCloud(), import('../cloud/pictureUpload')])
        return uploadAvatar(serverApiFetch, () => network.getClientEndpoint('ossApiBaseUrl'), picture)
      },
    },
  })
  return getCloud
}
