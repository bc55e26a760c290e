import { hostname } from 'node:os'
import type { Shell } from '../../../shell/types'
import type { AccessTokens } from '../../cloud'
import { createLogger } from '../../foundation/logger'
import type { Network } from '../../foundation/network'
import type { DeviceLinkClient, PeerKey } from '../types'
import { createDeviceLinkClient } from '.'
import { relayAddress } from './accountLine'

export interface ForeignLineOptions {
  readonly shell: Pick<Shell, 'facts'>
  readonly network: Pick<Network, 'connect'>
  readonly baseUrl: string
  /** What proves who the user is there, where no account of theirs is known. */
  readonly authorizationScheme: string
  readonly tokens: Pick<AccessTokens, 'ready'>
}

/** A line to the relay of another region. Nobody works on this computer through it. It connects with the first use. */
export function createForeignLine({ shell, baseUrl, ...options }: ForeignLineOptions) {
  const { platform, version: appVersion } = shell.facts
  const client = createDeviceLinkClient({
    ...options,
    url: () => relayAddress(baseUrl),
    hello: () => ({ ...{ deviceName: hostname(), platform, appVersion }, remoteControlEnabled: false }),
    log: createLogger('device-link'),
  })
  return {
    async reach(peer: PeerKey): Promise<Pick<DeviceLinkClient, 'invoke'>> {
      client.start()
      // What this computer is called is nobody's business there.
      if (!client.isLinkReady(peer)) await client.openLink(peer, { controllerName: '', platform, appVersion })
      return client
    },
    stop: client.stop,
  }
}
