import { accountChannels, accountPictureChannels, appOwnerChannels } from '@marnu/maker-shared/channels'
import type { ChangeOwner, Cloud, UpdateChannel } from '../cloud'
import { hasCloud } from '../cloud/addresses'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'

/** Right before a sign-in ends for good. The data of its owner is closed, and his services still answer. */
export type OnSignOut = (accountKey: string) => Promise<void>

/** The company's cloud, null where the app knows no address of one: nothing of it loads then, and pages are told so. */
export function connectCloud(
  core: Core,
  { media }: Data,
  changeOwner: ChangeOwner,
  updateChannel: () => UpdateChannel | null,
  onSignOut: OnSignOut,
): (() => Promise<Cloud>) | null {
  const { shell, router, accounts, network, texts, userDataDir, readySteps } = core
  const { readOwner, whenOpened } = appOwnerChannels.account
  if (!hasCloud(network.getClientEndpointRealmConfig())) {
    router.handle(readOwner, () => null)
    router.handle(accountChannels.account.initialize, () => null)
    for (const tree of [accountChannels, accountPictureChannels, { whenOpened }])
      router.serveLater(tree, async () => {})
    return null
  }
  const whoseData = () => {
    const { dataOwnerId, generation } = accounts.getActiveAppSession()
    return { dataOwnerId, ownerGeneration: generation }
  }
  router.handle(readOwner, whoseData)
  // Like most requests it is held back until the data of the start is open.
  router.handle(whenOpened, whoseData)
  // A cloud that doesn't answer keeps no other step waiting.
  readySteps.add('cloud addresses', () => void network.initClientEndpoints())
  const channels = { ...accountChannels, picture: accountPictureChannels }
  return createOnDemand(core)('cloud', channels, async () => {
    const { createCloud } = await import('../cloud')
    const billingSupportEmail = process.env.TOVRA_BILLING_SUPPORT_EMAIL?.trim() || null
    const cloud = createCloud({
      ...{ shell, router, accounts, network, texts, userDataDir, billingSupportEmail, loadCodec: media.loadCodec },
    })
    cloud.changeOwner.set(changeOwner)
    cloud.updateChannel.set(updateChannel)
    cloud.removeCopies.set(async (accountKey) => {
      const { removeMirror } = await import('../deviceLink/mirror/mirrorFiles')
      await removeMirror(accounts.ownerDir(accountKey))
      await onSignOut(accountKey)
    })
    return cloud
  })
}
