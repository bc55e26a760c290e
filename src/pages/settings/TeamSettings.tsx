import { MOST_WORKERS, type TeamLimits } from '@marnu/maker-shared/teams'
import { useEffect, useState } from 'react'
import { hostBridge } from '../host'
import { describeFailure, useText } from '../texts'
import { notices } from '../ui/notices'
import { Select } from '../ui/Select'
import { SettingGroup, SettingRow } from '../ui/SettingRow'

const COUNTS = Array.from({ length: MOST_WORKERS }, (_, index) => index + 1)

/** How many sessions may work for another one. */
export function TeamSettings() {
  const t = useText()
  const [limits, setLimits] = useState<TeamLimits>()
  const accept = (answer: Promise<TeamLimits>) =>
    answer.then(setLimits, (failure) => notices.error(describeFailure(failure)))
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once when shown.
  useEffect(() => void accept(hostBridge.teams.readLimits()), [])
  if (!limits) return null
  const countSelect = (name: keyof TeamLimits, counts: readonly number[]) => (label: string) => (
    <Select
      aria-labelledby={label}
      value={String(limits[name])}
      onValueChange={(count) => void accept(hostBridge.teams.setLimits({ ...limits, [name]: Number(count) }))}
      options={counts.map((count) => ({ value: String(count), label: String(count) }))}
    />
  )
  const { workerSoftLimit } = limits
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
    </SettingGroup>
  )
}
