import { DEFAULT_VOICE_PREFERENCES, readVoicePreferences } from '@marnu/maker-shared/voice/preferences'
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
  defaults: { ...DEFAULT_VOICE_PREFERENCES, service: null, customAsr: null },
  parse(stored) {
    const members = membersOf(stored)
    const { service, customAsr } = members
    const custom = validateVoiceInputCustomAsrConfig(customAsr)
    const chosen = VOICE_SERVICES.find((known) => known === service) ?? null
    return {
      ...DEFAULT_VOICE_PREFERENCES,
      ...readVoicePreferences(members).preferences,
      service: chosen === 'custom-realtime-asr' && !custom.ok ? null : chosen,
      customAsr: custom.ok ? custom.value : null,
    }
  },
}
