import path from 'node:path'
import { isRecord } from '@marnu/maker-shared/records'
import { MOST_WORKERS, TEAM_LIMIT_DEFAULTS, type TeamLimits } from '@marnu/maker-shared/teams'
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
  const clamp = (name: keyof TeamLimits, least: number) => {
    const wanted = given[name]
    const number = typeof wanted === 'number' && Number.isFinite(wanted) ? wanted : TEAM_LIMIT_DEFAULTS[name]
    return Math.min(MOST_WORKERS, Math.max(least, Math.round(number)))
  }
  const workerSoftLimit = clamp('workerSoftLimit', 1)
  return { workerSoftLimit, workerHardLimit: clamp('workerHardLimit', workerSoftLimit) }
}
