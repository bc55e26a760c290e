import { debugLog } from '../../stores/debugLog'
import { useText } from '../../texts'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { useStore } from '../../ui/useStore'

/** The root of the page tells the host, also after each start. */
export function DebugNetworkLogRow() {
  const t = useText()
  const isOn = useStore(debugLog)
  return (
    <SettingRow label={t('settings.about.debugLogLabel')} hint={t('settings.about.debugLogDescription')}>
      {(label) => <Switch aria-labelledby={label} checked={isOn} onCheckedChange={debugLog.set} />}
    </SettingRow>
  )
}
