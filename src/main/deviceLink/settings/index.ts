import { recordOf } from '@marnu/maker-shared/records'
import type { Accounts } from '../../accounts'
import { withCrossProcessLock } from '../../foundation/locks'
import { createLogger } from '../../foundation/logger'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'

/** What the owner has decided about other devices. Each owner of this computer decides alone. */
export interface DeviceLinkSettings {
  /** The account's other devices may work here. */
  readonly remoteControlEnabled: boolean
  /** Some of them may see the screen, too. */
  readonly remoteDesktopEnabled: boolean
  readonly remoteDesktopDevices: readonly string[]
  /** Devices that may not work here. */
  readonly revokedControllers: readonly string[]
  /** Devices on which this computer is not to work. */
  readonly disabledControlDeviceIds: readonly string[]
}

const DEFAULTS: DeviceLinkSettings = {
  ...{ remoteControlEnabled: false, remoteDesktopEnabled: false, remoteDesktopDevices: [] },
  ...{ revokedControllers: [], disabledControlDeviceIds: [] },
}

export type DeviceLinkSettingsFile = ReturnType<typeof createDeviceLinkSettings>

/** Several apps can run on the same data: each reads what another one has written, and none writes over it. */
export function createDeviceLinkSettings(
  accounts: Pick<Accounts, 'ownerScopedUserDataPath' | 'activeOwnerScopeKey'>,
  waitMs?: number,
) {
  const filePath = () => accounts.ownerScopedUserDataPath('device-link-settings.json')
  const store = createOverrideSettingsFile<DeviceLinkSettings>({
    ...{ filePath, defaults: DEFAULTS, normalize, label: 'device link' },
    log: createLogger('settings'),
    scopeKey: accounts.activeOwnerScopeKey,
    logLoadedValue: false,
  })
  function read(): DeviceLinkSettings {
    store.invalidateIfChanged()
    return store.read()
  }
  const update = (change: (now: DeviceLinkSettings) => Partial<DeviceLinkSettings>): Promise<DeviceLinkSettings> =>
    withCrossProcessLock(
      `${filePath()}.lock`,
      { label: 'device link settings', ...(waitMs !== undefined && { waitMs }) },
      ({ held }) => {
        if (!held) throw new Error('the device link settings are being written by somebody else')
        return store.updateAtomic(({ value }) => change(value))
      },
    )
  return { read, update }
}

function normalize(value: unknown): DeviceLinkSettings {
  const given = recordOf(value)
  return {
    remoteControlEnabled: given.remoteControlEnabled === true,
    remoteDesktopEnabled: given.remoteDesktopEnabled === true,
    remoteDesktopDevices: textsIn(given.remoteDesktopDevices),
    revokedControllers: textsIn(given.revokedControllers),
    disabledControlDeviceIds: textsIn(given.disabledControlDeviceIds),
  }
}

const textsIn = (list: unknown): readonly string[] =>
  Array.isArray(list) ? [...new Set(list.filter((entry) => typeof entry === 'string' && entry !== ''))] : []
