import { textOf } from '@marnu/maker-shared/records'
import {
  VOICE_SERVICES,
  type VoiceInputSettings,
  validateVoiceInputCustomAsrConfig,
} from '@marnu/maker-shared/voice/services'
import type { SettingsGroup } from './settingsGroup'
import { membersOf } from './values'

type StoredVoiceSettings = Omit<VoiceInputSettings, 'withKey'>

/** Who listens, and to what. The keys lie among the secrets. */
export const voiceInput: SettingsGroup<StoredVoiceSettings> = {
  name: 'voice-input',
  whose: 'owner',
  defaults: { service: null, customAsr: null, language: 'auto', microphoneDeviceId: null },
  parse(stored) {
    const { service, customAsr, language, microphoneDeviceId } = membersOf(stored)
    const custom = validateVoiceInputCustomAsrConfig(customAsr)
    const chosen = VOICE_SERVICES.find((known) => known === service) ?? null
    return {
      service: chosen === 'custom-realtime-asr' && !custom.ok ? null : chosen,
      customAsr: custom.ok ? custom.value : null,
      language: textOf(language) ?? 'auto',
      microphoneDeviceId: textOf(microphoneDeviceId) ?? null,
    }
  },
}
