/*
 * Describes two settings kept per computer, each a text or null, where null leaves the choice to
 * whoever reads them.
 */
import { textOf } from '@marnu/maker-shared/records'
import type { SettingsGroup } from './settingsGroup'
import { membersOf } from './values'

export interface AndroidSettings {
  /** Null finds one by itself. */
  readonly adbPathOverride: string | null
  /** Null is the device that is connected. */
  readonly defaultDeviceSerial: string | null
}

export const android: SettingsGroup<AndroidSettings> = {
  name: 'android',
  whose: 'computer',
  defaults: { adbPathOverride: null, defaultDeviceSerial: null },
  parse(stored) {
    const { adbPathOverride, defaultDeviceSerial } = membersOf(stored)
    // The two are read independently. A member for which textOf gives undefined or null becomes
    // null, the same as the default.
    return {
      adbPathOverride: textOf(adbPathOverride) ?? null,
      defaultDeviceSerial: textOf(defaultDeviceSerial) ?? null,
    }
  },
}
