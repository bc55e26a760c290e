/*
 * Shows one switch bound to a setting of the host and lets it move at once, while the host is
 * still at work. A change is handed to the host, then the setting is read again, and only then is
 * the local wish dropped, so the row goes back to showing the host's answer.
 */
import { useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'

/** Whether the texts of messages may go to the service that finds them by their meaning. Without one there is no row. */
export function SemanticSearchSettings() {
  const t = useText()
  const { read, onChanged, set } = hostBridge.semanticSearch
  const { answer: setting, read: readAgain } = useHostAnswer(read, onChanged)
  // Undefined means no change is under way. False is a real wish, which is why the switch falls
  // back with ?? and not with ||.
  const [wanted, setWanted] = useState<boolean>()
  if (!setting) return null
  const change = async (enabled: boolean) => {
    setWanted(enabled)
    await tellFailure(async () => {
      await set(enabled)
      await readAgain()
    })
    setWanted(undefined)
  }
  return (
    <SettingGroup>
      <SettingRow label={t('storage.meaning.label')} hint={t('storage.meaning.hint', { host: setting.host })}>
        {(label) => (
          <Switch
            aria-labelledby={label}
            checked={wanted ?? setting.enabled}
            onCheckedChange={(enabled) => void change(enabled)}
          />
        )}
      </SettingRow>
    </SettingGroup>
  )
}
