import { deviceLinkChannels } from '@marnu/maker-shared/channels'
import type { Shell } from '../../shell/types'
import type { OwnerWork } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import type { HostText, Logger } from '../foundation/types'
import { createRemoteComputers } from './controller'
import type { LetGuestIn } from './guests'
import { createLinkHost } from './host'
import { createFirstLinks } from './host/firstLinks'
import type { Mirror } from './mirror'
import type { LinkSettingsFile } from './protocol'
import type { DeviceLinkClient, LinkHello } from './types'

export interface ConnectionOptions {
  readonly router: Pick<Router, 'dispatch' | 'onPush'>
  readonly dialogs: Pick<Shell['dialogs'], 'showMessageBox'>
  readonly text: HostText
  readonly letGuestIn: LetGuestIn
  /** What this computer says of itself. */
  readonly hello: () => LinkHello
  /** Lets in who was let into one thing only. The answer ends it. */
  readonly serveGuests?: (client: DeviceLinkClient) => () => void
  /** Where the devices are noted that have worked here before. */
  readonly knownDevicesFile: () => string
}

export type Connection = ReturnType<typeof connectDevices>

const { onRemotePush, onReadAnew, onDevicesChanged } = deviceLinkChannels.deviceLink

/** Both ends of the line at this computer: it works on others, and they on it. */
export function connectDevices(
  client: DeviceLinkClient,
  settings: LinkSettingsFile,
  owner: OwnerWork,
  options: ConnectionOptions & {
    readonly onStatusChange: () => void
    readonly shutOut: (deviceId: string) => Promise<unknown>
    readonly mirror: Mirror
    readonly log: Logger
  },
) {
  const { hello, mirror, log } = options
  /** Those that have shut this computer out, until they come or change: then they may have let it in again. */
  const refusing = new Set<string>()
  const tellDevices = () => owner.push(onDevicesChanged, undefined)
  const firstLinks = createFirstLinks(options)
  const host = createLinkHost({ ...options, client, settings, onLinked: firstLinks.note })
  const computers = createRemoteComputers({
    ...{ client, settings, hello, mirror, log },
    onPush: (push) => owner.push(onRemotePush, push),
    onReadAnew: (news) => owner.push(onReadAnew, news),
    onRefused(deviceId) {
      if (refusing.has(deviceId)) return
      refusing.add(deviceId)
      void mirror.forget(deviceId)
      tellDevices()
    },
  })
  const tellPresence = () => client.sendPresence({ remoteControlEnabled: settings.read().remoteControlEnabled })
  const stops = createStops(log)
  stops.add(
    () => client.stop(),
    computers.dispose,
    host.dispose,
    firstLinks.dispose,
    options.serveGuests?.(client) ?? (() => {}),
    client.onStatusChange(options.onStatusChange),
    client.onPresence((deviceId) => {
      refusing.delete(deviceId)
      tellDevices()
    }),
  )
  tellPresence()
  client.start()
  const isRefusedBy = (deviceId: string) => refusing.has(deviceId)
  return { client, host, computers, isRefusedBy, tellPresence, dispose: stops.dispose }
}
