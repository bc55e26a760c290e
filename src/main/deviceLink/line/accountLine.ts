import { hostname } from 'node:os'
import { isSafeUrl } from '@marnu/model-providers/addresses'
import type { Shell } from '../../../shell/types'
import type { Accounts } from '../../accounts'
import type { Cloud } from '../../cloud'
import { createLogger } from '../../foundation/logger'
import type { Network } from '../../foundation/network'
import type { DeviceLinkSettingsFile } from '../settings'
import { createOwnership } from '../settings/ownership'
import type { DeviceLinkClient } from '../types'
import { createDeviceLinkClient } from '.'

const RELAY_PATH = '/api/device-link/ws'

/** The relay of a service; empty for one where others could read along. A token goes there. */
export const relayAddress = (base: string): string =>
  isSafeUrl(base) ? base.replace(/^http/, 'ws').replace(/\/$/, '') + RELAY_PATH : ''

export interface AccountLineOptions {
  readonly shell: Pick<Shell, 'facts'>
  readonly accounts: Pick<Accounts, 'ownerScopedUserDataPath'>
  readonly network: Pick<Network, 'connect' | 'getClientEndpoint'>
  readonly cloud: Pick<Cloud, 'tokens'>
  readonly settings: Pick<DeviceLinkSettingsFile, 'read'>
}

/** The line of whoever is signed in now. It connects once it is started. */
export function createAccountLine({ shell, accounts, network, cloud, settings }: AccountLineOptions): DeviceLinkClient {
  const { platform, version: appVersion } = shell.facts
  return createDeviceLinkClient({
    ...{ network, tokens: cloud.tokens, log: createLogger('device-link') },
    url() {
      try {
        return relayAddress(network.getClientEndpoint('deviceLinkApiBaseUrl'))
      } catch {
        return '' // the addresses of the account's realm are not known yet
      }
    },
    hello: () => ({
      ...{ deviceName: hostname(), platform, appVersion },
      remoteControlEnabled: settings.read().remoteControlEnabled,
    }),
    ownership: createOwnership(accounts.ownerScopedUserDataPath('device-link.lock')),
  })
}
