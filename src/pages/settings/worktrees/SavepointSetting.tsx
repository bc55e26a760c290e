/*
 * Shows the mode of the savepoints as a select and stores a new choice through the host bridge.
 * The settings come from useSettingsGroup, and the promise of each change goes to its accept
 * function. The current mode also picks the hint below the label.
 */
import { GIT_SAFETY_MODES } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Select } from '../../ui/Select'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { useSettingsGroup } from '../useSettingsGroup'

/** For which projects the files from before a turn are kept. */
export function SavepointSetting() {
  const t = useText()
  const { settings, accept } = useSettingsGroup(hostBridge.gitSafety)
  // Nothing is drawn until the settings are there, so the select never starts with a made-up mode.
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
