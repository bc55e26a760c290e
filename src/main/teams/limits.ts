/*
 * Keeps the user's team limits in a settings file in the user data folder. Whatever the file holds
 * is made usable: a value that is missing or no finite number gives way to its default, then it is
 * rounded and forced into its range.
 */
import path from 'node:path'
import { isRecord } from '@marnu/maker-shared/records'
import { MOST_IDLE_MINUTES, MOST_WORKERS, TEAM_LIMIT_DEFAULTS, type TeamLimits } from '@marnu/maker-shared/teams'
import { createLogger } from '../foundation/logger'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'

/** How many workers a team may have, as the user has set it. */
export const createTeamLimits = (userDataDir: string) =>
  createOverrideSettingsFile<TeamLimits>({
    filePath: () => path.join(userDataDir, 'collaboration-settings.json'),
    defaults: TEAM_LIMIT_DEFAULTS,
    normalize: normalizeTeamLimits,
    log: createLogger('settings'),
    label: 'collaboration',
  })

function normalizeTeamLimits(value: unknown): TeamLimits {
  const given = isRecord(value) ? value : {}
  const clamp = (name: keyof TeamLimits, least: number, most: number) => {
    const wanted = given[name]
    const number = typeof wanted === 'number' && Number.isFinite(wanted) ? wanted : TEAM_LIMIT_DEFAULTS[name]
    return Math.min(most, Math.max(least, Math.round(number)))
  }
  // Comes first because it is the least that the hard limit may be: a soft limit of 3 with a hard
  // limit of 2 gives 3 for both.
  const workerSoftLimit = clamp('workerSoftLimit', 1, MOST_WORKERS)
  return {
    workerSoftLimit,
    workerHardLimit: clamp('workerHardLimit', workerSoftLimit, MOST_WORKERS),
    workerIdleReleaseMinutes: clamp('workerIdleReleaseMinutes', 0, MOST_IDLE_MINUTES),
  }
}
