import { deviceLinkChannels } from '@marnu/maker-shared/channels'
import type { Shell } from '../../shell/types'
import type { OwnerWork } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import type { HostText, Logger } from '../foundation/types'
import { createRemoteComputers } from './controller'
import { createLinkHost } from './host'
import { createFirstLinks } from './host/firstLinks'
import type { LinkSettingsFile } from './protocol'
import type { DeviceLinkClient, LinkHello } from './types'

export interface ConnectionOptions {
  readonly router: Pick<Router, 'dispatch' | 'onPush'>
  readonly dialogs: Pick<Shell['dialogs'], 'showMessageBox'>
  readonly text: HostText
  /** What this computer says of itself. */
  readonly hello: () => LinkHello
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
    readonly log: Logger
  },
) {
  const { router, hello, log } = options
  const firstLinks = createFirstLinks(options)
  const host = createLinkHost({ client, router, settings, onLinked: firstLinks.note, log })
  const computers = createRemoteComputers({
    ...{ client, settings, hello, log },
    onPush: (push) => owner.push(onRemotePush, push),
    onReadAnew: (news) => owner.push(onReadAnew, news),
  })
  const tellPresence = () => client.sendPresence({ remoteControlEnabled: settings.read().remoteControlEnabled })
  const stops = createStops(log)
  stops.add(
    () => client.stop(),
    computers.dispose,
    host.dispose,
    firstLinks.dispose,
    client.onStatusChange(options.onStatusChange),
    client.onPresence(() => owner.push(onDevicesChanged, undefined)),
  )
  tellPresence()
  client.start()
  return { client, host, computers, tellPresence, dispose: stops.dispose }
}
