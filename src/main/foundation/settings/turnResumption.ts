/*
 * Describes one switch for the whole computer, which is on unless a stored boolean says otherwise.
 */
import { settingsChannels, type TurnResumptionSettings } from '@marnu/maker-shared/channels'
import { requireBoolean } from '../arguments'
import type { SettingsGroup } from './settingsGroup'
import { booleanOr, membersOf } from './values'

/** Whether turns that were cut off go on by themselves. */
export const turnResumption: SettingsGroup<TurnResumptionSettings> = {
  name: 'interrupted-turn-auto-resume',
  defaults: { enabled: true },
  parse: (stored) => ({ enabled: booleanOr(membersOf(stored).enabled, true) }),
  whose: 'computer',
  pages: {
    channels: settingsChannels.turnResumption,
    // A page gets no fallback to true here: its value goes through requireBoolean, so a malformed
    // change is not taken for switching on.
    parsePatch: (change) => ({ enabled: requireBoolean(membersOf(change).enabled, 'enabled') }),
  },
}
