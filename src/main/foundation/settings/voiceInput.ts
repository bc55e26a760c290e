import { recordOf } from '@marnu/maker-shared/records'
import { DEFAULT_VOICE_PREFERENCES, readVoicePreferences } from '@marnu/maker-shared/voice/preferences'
import {
  isNamedServer,
  NAMED_SERVERS,
  resolveProviderChain,
  VOICE_SERVICES,
  type VoiceInputSettings,
  type VoiceService,
  validateVoiceInputCustomAsrConfig,
} from '@marnu/maker-shared/voice/services'
import type { SettingsGroup } from './settingsGroup'
import { membersOf } from './values'

type StoredVoiceSettings = Omit<VoiceInputSettings, 'withKey' | 'refusals' | 'offered'>

/** Who listens, and to what. The keys lie among the secrets. */
export const voiceInput: SettingsGroup<StoredVoiceSettings> = {
  name: 'voice-input',
  whose: 'owner',
  defaults: { ...DEFAULT_VOICE_PREFERENCES, service: null, standIns: [], servers: {} },
  parse(stored) {
    const members = membersOf(stored)
    const servers = Object.fromEntries(
      NAMED_SERVERS.flatMap((name) => {
        // A server whose configuration fails validation is dropped by itself, and the others stay.
        const server = validateVoiceInputCustomAsrConfig(recordOf(members.servers)[name])
        return server.ok ? [[name, server.value]] : []
      }),
    )
    // A server that the user names is nowhere until its address is known.
    const known = (value: unknown): VoiceService | undefined =>
      VOICE_SERVICES.find((one) => one === value && (!isNamedServer(one) || servers[one]))
    // Unknown entries disappear here, so the first one left can step in below when the stored
    // service is unusable. An empty chain leaves service null.
    const standIns = Array.isArray(members.standIns) ? members.standIns.flatMap((one) => known(one) ?? []) : []
    const [service = null, ...others] = resolveProviderChain(known(members.service) ?? standIns[0] ?? null, standIns)
    // Later spreads win: defaults, then stored preferences, then the services checked above.
    return {
      ...DEFAULT_VOICE_PREFERENCES,
      ...readVoicePreferences(members).preferences,
      ...{ service, standIns: others, servers },
    }
  },
}
