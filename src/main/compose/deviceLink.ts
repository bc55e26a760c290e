import { hostname } from 'node:os'
import path from 'node:path'
import { deviceLinkChannels } from '@marnu/maker-shared/channels'
import { createHook } from '@marnu/maker-shared/hook'
import type { Cloud } from '../cloud'
import type { DeviceLine } from '../deviceLink'
import type { ObjectStoreOptions } from '../deviceLink/files/objectStore'
import { letNobodyIn } from '../deviceLink/guests'
import { createDeviceLinkSettings } from '../deviceLink/settings'
import { createKeepAwake } from '../deviceLink/settings/keepAwake'
import type { DeviceLinkClient, SessionNews } from '../deviceLink/types'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'

/**
 * The other devices of the account, once a page asks for them; without being asked only where the owner lets them work on
 * this computer.
 */
export function connectDeviceLink(core: Core, { captureOwner }: Data, cloud: (() => Promise<Cloud>) | null) {
  const { router, shell, texts, accounts, network, readySteps, userDataDir, log } = core
  const accountLine = cloud && lineOfAccount(core, cloud)
  const { platform, version: appVersion } = shell.facts
  /** Who works without an account has no other devices. */
  const lineOf = () => (accounts.getActiveAppSession().mode === 'cloud' ? accountLine : null)
  const baseUrl = () => network.getClientEndpoint('deviceLinkApiBaseUrl')
  const ask: ObjectStoreOptions['ask'] = async (path, options) =>
    (await cloud?.())?.serverApiFetch(path, { ...options, baseUrl, cache: 'no-store' })
  /** Who comes into a session that the owner shares, each with an account of his own. */
  const letGuestIn = createHook(letNobodyIn)
  /** Guests of a provider have a road of their own. */
  const serveGuests = createHook<(client: DeviceLinkClient) => () => void>(() => () => {})
  /** What ends with a device that is shut out; null: with all of them. */
  const onShutOut = new Set<(deviceId: string | null) => Promise<unknown>>()
  const deviceLink = createOnDemand(core)(
    'device link',
    deviceLinkChannels,
    async () => {
      const { createDeviceLink } = await import('../deviceLink')
      return createDeviceLink({
        ...{ router, captureOwner, dialogs: shell.dialogs, text: texts.t, line: lineOf() },
        hello: () => ({ controllerName: hostname(), platform, appVersion }),
        letGuestIn: letGuestIn.call,
        askDirectory: (path, options = {}) => ask(path, options),
        serveGuests: serveGuests.call,
        knownDevicesFile: () => accounts.ownerScopedUserDataPath('linked-devices.json'),
        ownerDir: accounts.ownerScopedUserDataPath,
        beginningsFile: accounts.ownerScopedUserDataPath('begun-elsewhere.json'),
        onShutOut: (deviceId) => Promise.all([...onShutOut].map((end) => end(deviceId))),
      })
    },
    { ofOwner: true },
  )
  if (accountLine) {
    readySteps.add('copies of other computers', async () => {
      const { removeMirrorRests } = await import('../deviceLink/mirror/mirrorFiles')
      await removeMirrorRests(path.join(userDataDir, 'owners'))
    })
  }
  accounts.onOwnerOpened(() =>
    readySteps.add('device link', async () => {
      const isOpen = lineOf()?.settings.read().remoteControlEnabled ?? false
      // Also for an owner who follows another one.
      await accountLine?.keepAwakeFor(isOpen)
      if (isOpen) await (await deviceLink()).begin()
    }),
  )
  const tellPhones = (news: readonly SessionNews[]) => {
    if (!lineOf()?.settings.read().remoteControlEnabled) return
    deviceLink()
      .then((link) => link.tellPhones(news))
      .catch((error) => log.warn('phones were not told of a session', { error }))
  }
  const hooks = { letGuestIn, serveGuests, onShutOut }
  /** The script of the pages that hold direct lines. */
  const linePage = path.join(shell.paths.app, 'dist/bridge/linePage.js')
  return { tellPhones, link: deviceLink, ask, baseUrl, linePage, isLinked: () => lineOf() !== null, ...hooks }
}

export type LinkedDevices = ReturnType<typeof connectDeviceLink>

/** The line through the account's cloud, with what its owner has decided about other devices. */
function lineOfAccount({ shell, texts, accounts, network, userDataDir, quit }: Core, cloud: () => Promise<Cloud>) {
  const settings = createDeviceLinkSettings(accounts)
  const reason = () => texts.t('systemIntegration.keepAwake')
  const awake = createKeepAwake({ power: shell.power, userDataDir, reason })
  /** Nobody needs it awake who may not work on it. */
  const keepAwakeFor = (isOpen: boolean) => (isOpen ? awake.begin() : awake.dispose())
  let client: DeviceLinkClient | undefined
  shell.power.on('resume', () => client?.connectNow('resume'))
  quit.onQuit('keep awake', awake.dispose)
  return {
    settings: {
      read: () => ({ ...settings.read(), keepAwake: awake.isActive() }),
      async change(patch) {
        await keepAwakeFor((await settings.update(patch)).remoteControlEnabled)
      },
      async setKeepAwake(isWanted) {
        if (settings.read().remoteControlEnabled) await awake.set(isWanted)
      },
    },
    keepAwakeFor,
    async open() {
      const [{ createAccountLine }, signedIn] = await Promise.all([import('../deviceLink/line/accountLine'), cloud()])
      await network.initClientEndpoints()
      client = createAccountLine({ shell, accounts, network, cloud: signedIn, settings })
      return client
    },
  } satisfies DeviceLine & { keepAwakeFor(isOpen: boolean): Promise<void> }
}
