/*
 * Offers three selects for the limits on worker sessions: a hard limit, a soft limit and the idle
 * minutes before release. Nothing is drawn until the limits are read. Each choice sends the
 * complete set of limits with one field replaced, and `accept` from `useSettingsGroup` takes the
 * host's answer.
 */
import { MOST_WORKERS, type TeamLimits } from '@marnu/maker-shared/teams'
import { hostBridge } from '../host'
import { useText } from '../texts'
import { Select } from '../ui/Select'
import { SettingGroup, SettingRow } from '../ui/SettingRow'
import { useSettingsGroup } from './useSettingsGroup'

/**
 * Counts from 1 up to and including `MOST_WORKERS`; index 0 gives 1, so zero workers can't be
 * picked.
 */
const COUNTS = Array.from({ length: MOST_WORKERS }, (_, index) => index + 1)
/**
 * The 0 is labelled as never and so stands last, after the longest time.
 */
const IDLE_MINUTES = [5, 15, 30, 60, 120, 0]

/** How many sessions may work for another one. */
export function TeamSettings() {
  const t = useText()
  const { settings: limits, accept } = useSettingsGroup({ get: hostBridge.teams.readLimits })
  if (!limits) return null
  // Returns the render function that `SettingRow` calls with its label id. The select works with
  // strings, so a count is turned into text on the way in and back into a number before it is
  // sent.
  const countSelect = (name: keyof TeamLimits, counts: readonly number[]) => (label: string) => (
    <Select
      aria-labelledby={label}
      value={String(limits[name])}
      onValueChange={(count) => void accept(hostBridge.teams.setLimits({ ...limits, [name]: Number(count) }))}
      options={counts.map((count) => ({ value: String(count), label: String(count) }))}
    />
  )
  const { workerSoftLimit, workerIdleReleaseMinutes } = limits
  // The hard limit offers only counts from the soft limit up: with a soft limit of 4 the list
  // starts at 4. The idle select adds the current value to the presets, so a stored 45 appears as
  // an extra option at the end, while a stored 30 is dropped by the `Set` as a duplicate.
  return (
    <SettingGroup title={t('teams.limits.title')}>
      <SettingRow label={t('teams.limits.most')}>
        {countSelect(
          'workerHardLimit',
          COUNTS.filter((count) => count >= workerSoftLimit),
        )}
      </SettingRow>
      <SettingRow label={t('teams.limits.many')} hint={t('teams.limits.manyHint')}>
        {countSelect('workerSoftLimit', COUNTS)}
      </SettingRow>
      <SettingRow label={t('teams.limits.idle')} hint={t('teams.limits.idleHint')}>
        {(label) => (
          <Select
            aria-labelledby={label}
            value={String(workerIdleReleaseMinutes)}
            onValueChange={(minutes) =>
              void accept(hostBridge.teams.setLimits({ ...limits, workerIdleReleaseMinutes: Number(minutes) }))
            }
            options={[...new Set([...IDLE_MINUTES, workerIdleReleaseMinutes])].map((count) => ({
              value: String(count),
              label: count ? t('teams.limits.after', { count }) : t('teams.limits.never'),
            }))}
          />
        )}
      </SettingRow>
    </SettingGroup>
  )
}
