import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { readVoicePreferences } from '@marnu/maker-shared/voice/preferences'
import type { VoiceFailure } from '@marnu/maker-shared/voice/recognition'
import {
  VOICE_SERVICES,
  type VoiceConnectionTest,
  type VoiceInputSettings,
  validateVoiceInputCustomAsrConfig,
} from '@marnu/maker-shared/voice/services'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { requireEnum, requireObject, requireString } from '../foundation/arguments'
import type { Network } from '../foundation/network'
import type { SmallSettings } from '../foundation/settings'
import type { Logger } from '../foundation/types'
import { createServiceKeys, type VoiceSecrets } from './serviceKeys'
import { findService, openLine, type ServiceToAsk, VoiceFailureError } from './services'
import type { AsrProtocol } from './services/types'

export interface ChosenServiceOptions {
  readonly settings: SmallSettings['voiceInput']
  readonly secrets: VoiceSecrets
  readonly network: Pick<Network, 'connect'>
  readonly log: Pick<Logger, 'info'>
  /** Somebody listens now, or nobody does any more. */
  readonly onChosen: () => void
}

interface Choice extends ServiceToAsk {
  /** Null leaves the one that is stored. */
  readonly apiKey: string | null
}

/** Who listens, with which key, and whether that works. */
export function createChosenService({ settings, secrets, network, log, onChosen }: ChosenServiceOptions) {
  const keys = createServiceKeys(secrets)
  const inTurn = createWorkQueue()

  function current(): VoiceInputSettings {
    const stored = settings.read()
    const { customAsr } = stored
    const withKey = VOICE_SERVICES.filter((one) => {
      const found = findService({ service: one, customAsr })
      return found !== undefined && keys.of(found.address) !== null
    })
    return { ...stored, withKey }
  }

  /** Why nobody can be asked, or how it is done. */
  function protocolFor(choice: Choice): AsrProtocol | VoiceFailure {
    const service = findService(choice)
    if (!service) return { reason: 'noService' }
    const key = choice.apiKey ?? keys.of(service.address)
    // A server of the user's own may want none.
    if (key === null && choice.service !== 'custom-realtime-asr') return { reason: 'key' }
    return service.speak(key ?? '', settings.read().language)
  }

  function stored(): Choice | undefined {
    const { service, customAsr } = settings.read()
    return service ? { service, customAsr, apiKey: null } : undefined
  }

  async function connect(protocol: AsrProtocol): Promise<VoiceConnectionTest> {
    const line = new AbortController()
    try {
      await openLine(protocol, { network, signal: line.signal, onNews: () => {}, onLost: () => {} })
      return { ok: true }
    } catch (error) {
      if (!(error instanceof VoiceFailureError)) throw error
      log.info('a speech service was tried in vain', { reason: error.message })
      const { reason, detail } = error.failure
      return { ok: false, failure: { reason, ...(detail ? { detail } : {}) } }
    } finally {
      line.abort()
    }
  }

  return {
    settings: current,
    protocol(): AsrProtocol | VoiceFailure {
      const choice = stored()
      return choice ? protocolFor(choice) : { reason: 'noService' }
    },
    changePreferences(change: unknown): VoiceInputSettings {
      const { preferences, wrong } = readVoicePreferences(requireObject(change, 'change'))
      if (wrong.length) throwIpcError('INVALID_PARAMS', `what ${wrong.join(', ')} should be is not known`)
      settings.writePatch(preferences)
      return current()
    },
    choose(wanted: unknown): VoiceInputSettings {
      if (wanted === null) {
        settings.writePatch({ service: null, customAsr: null })
        keys.forget()
      } else {
        const choice = readChoice(wanted)
        const { service, apiKey } = choice
        const customAsr = choice.customAsr ?? settings.read().customAsr
        const addresses = VOICE_SERVICES.flatMap((one) => findService({ service: one, customAsr })?.address ?? [])
        const address = findService(choice)?.address
        // The key first: without it the choice is worth nothing, and a key alone goes nowhere.
        if (address && apiKey !== null && !keys.keep(address, apiKey, addresses)) {
          throwIpcError('CREDENTIAL_STORE_UNAVAILABLE', 'the key cannot be kept encrypted')
        }
        settings.writePatch({ service, customAsr })
      }
      onChosen()
      return current()
    },
    /** One at a time: a service may refuse a second line, and would look broken. */
    test: (wanted: unknown): Promise<VoiceConnectionTest> =>
      inTurn(() => {
        const choice = wanted === undefined ? stored() : readChoice(wanted)
        const protocol = choice ? protocolFor(choice) : ({ reason: 'noService' } as const)
        return 'reason' in protocol ? { ok: false, failure: protocol } : connect(protocol)
      }),
  }
}

function readChoice(value: unknown): Choice {
  const { service: wanted, apiKey, customAsr } = requireObject(value, 'choice')
  const service = requireEnum(wanted, VOICE_SERVICES, 'service')
  const key = apiKey === undefined ? '' : requireString(apiKey, 'apiKey', { allowEmpty: true, maxLength: 2000 }).trim()
  // It goes into a header, which holds no other signs.
  if (!/^[\x21-\x7e]*$/.test(key)) throwIpcError('INVALID_PARAMS', 'apiKey has signs that no key has')
  const custom = service === 'custom-realtime-asr' ? validateVoiceInputCustomAsrConfig(customAsr) : null
  if (custom && !custom.ok) throwIpcError('INVALID_PARAMS', custom.error)
  return { service, apiKey: key || null, customAsr: custom?.value ?? null }
}
