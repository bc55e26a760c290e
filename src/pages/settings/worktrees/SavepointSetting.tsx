import { GIT_SAFETY_MODES, type GitSafetySettings } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { notices } from '../../ui/notices'
import { Select } from '../../ui/Select'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'

/** For which projects the files from before a turn are kept. */
export function SavepointSetting() {
  const t = useText()
  const [settings, setSettings] = useState<GitSafetySettings>()
  const accept = (answer: Promise<GitSafetySettings>) =>
    answer.then(setSettings, (failure: unknown) => notices.error(describeFailure(failure)))
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once when shown.
  useEffect(() => void accept(hostBridge.gitSafety.get()), [])
  if (!settings) return null
  const { mode } = settings
  return (
    <SettingGroup title={t('savepoint.setting.title')}>
      <SettingRow label={t('savepoint.setting.keep')} hint={t(`savepoint.setting.hint.${mode}`)}>
        {(label) => (
          <Select
            aria-labelledby={label}
            value={mode}
            onValueChange={(next) => void accept(hostBridge.gitSafety.set({ mode: next }))}
            options={GIT_SAFETY_MODES.map((value) => ({ value, label: t(`savepoint.setting.modes.${value}`) }))}
          />
        )}
      </SettingRow>
    </SettingGroup>
  )
}
