/*
 * Lays out the less common voice preferences in a details element that starts closed. It keeps no
 * state of its own: a switch shows what the settings say and sends a patch for its one preference,
 * so it moves only when the caller passes new settings. The speaker rows get the same settings and
 * the same way to change them, the usage rows just the service.
 */
import type { VoicePreferences } from '@marnu/maker-shared/voice/preferences'
import type { VoiceInputSettings } from '@marnu/maker-shared/voice/services'
import { useText } from '../../texts'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { SpeakerRows } from './SpeakerRows'
import { UsageRows } from './UsageRows'
import styles from './voice.module.css'

interface AdvancedVoiceSettingsProps {
  readonly settings: VoiceInputSettings
  /**
   * Takes only what differs, such as { muteSystemAudio: true }. It returns nothing, so the rows
   * can't tell whether the change was taken.
   */
  readonly change: (patch: Partial<VoicePreferences>) => void
}

/** What is done around a recording. Most people never change it. */
export function AdvancedVoiceSettings({ settings, change }: AdvancedVoiceSettingsProps) {
  const t = useText()
  return (
    <details className={styles.advanced}>
      <summary>{t('voice.settings.advanced')}</summary>
      <SettingRow label={t('voice.settings.muteOthers')} hint={t('voice.settings.muteOthersHint')}>
        {(label) => (
          <Switch
            aria-labelledby={label}
            checked={settings.muteSystemAudio}
            onCheckedChange={(muteSystemAudio) => change({ muteSystemAudio })}
          />
        )}
      </SettingRow>
      <SettingRow label={t('voice.settings.tones')} hint={t('voice.settings.tonesHint')}>
        {(label) => (
          <Switch
            aria-labelledby={label}
            checked={settings.playInteractionSound}
            onCheckedChange={(playInteractionSound) => change({ playInteractionSound })}
          />
        )}
      </SettingRow>
      <SpeakerRows settings={settings} change={change} />
      <UsageRows service={settings.service} />
    </details>
  )
}
