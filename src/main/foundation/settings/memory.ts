/*
 * Describes an owner's memory settings, in which only a stored true switches maker on and
 * everything else reads as false.
 */
import type { MemorySettings } from '@marnu/maker-shared/channels'
import type { SettingsGroup } from './settingsGroup'
import { membersOf } from './values'

export const memory: SettingsGroup<MemorySettings> = {
  name: 'memory',
  whose: 'owner',
  defaults: { maker: false },
  parse: (stored) => ({ maker: membersOf(stored).maker === true }),
}
