import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { readVoicePreferences } from '@marnu/maker-shared/voice/preferences'
import type { VoiceFailure } from '@marnu/maker-shared/voice/recognition'
import {
  type CustomAsr,
  isNamedServer,
  resolveProviderChain,
  VOICE_SERVICES,
  type VoiceConnectionTest,
  type VoiceInputSettings,
  type VoiceService,
  validateVoiceInputCustomAsrConfig,
} from '@marnu/maker-shared/voice/services'
import { DEFAULT_VOICE_SHORTCUT } from '@marnu/maker-shared/voice/shortcut'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { requireEnum, requireObject, requireString } from '../foundation/arguments'
import type { Network } from '../foundation/network'
import type { SmallSettings } from '../foundation/settings'
import type { Logger } from '../foundation/types'
import type { AsrCandidate } from './fallbackProvider'
import type { FileTranscriber } from './fileTranscription'
import { CONNECT_TIMEOUT_MS } from './limits'
import { createServiceKeys, type VoiceSecrets } from './serviceKeys'
import { findService } from './services'
import { openLine } from './services/line'
import { type AccountVoice, speakWithAccount } from './services/marnu'
import { fileAddressOf, OPENAI_ASR, OPENAI_FILE_MODEL } from './services/openAi'
import { type AsrFailure, VoiceFailureError } from './services/types'

export interface ChosenServiceOptions {
  readonly settings: SmallSettings['voiceInput']
  readonly secrets: VoiceSecrets
  readonly network: Pick<Network, 'connect'>
  readonly log: Pick<Logger, 'info'>
  /** Left out where the app knows no cloud. */
  readonly account?: AccountVoice | undefined
  /** Somebody listens now, or nobody does any more. */
  readonly onChosen: () => void
}

type Servers = VoiceInputSettings['servers']

interface Choice {
  readonly service: VoiceService
  /** Null leaves the one that is stored. */
  readonly apiKey: string | null
  readonly server: CustomAsr | undefined
}

/** Who listens, who stands in, with which keys, and whether that works. */
export function createChosenService(options: ChosenServiceOptions) {
  const { settings, secrets, network, log, account, onChosen } = options
  const keys = createServiceKeys(secrets)
  const inTurn = createWorkQueue()
  /** What the user has to mend, though others may have listened in the meantime. */
  const refusals = new Map<VoiceService, VoiceFailure>()

  const keyOf = (service: VoiceService, servers: Servers): string | null => {
    const found = findService(service, servers)
    return found ? keys.of(found.address) : null
  }
  const addressesOf = (services: readonly VoiceService[], servers: Servers) =>
    services.flatMap((one) => findService(one, servers)?.address ?? [])

  function current(): VoiceInputSettings {
    const stored = settings.read()
    return {
      ...stored,
      withKey: VOICE_SERVICES.filter((one) => keyOf(one, stored.servers) !== null),
      refusals: Object.fromEntries(refusals),
      offered: VOICE_SERVICES.filter((one) => one !== 'marnu' || account?.isOffered()),
    }
  }

  /** Key and address are read for each line: a change counts at once. */
  const candidateFor = (service: VoiceService, choice?: Choice): AsrCandidate => ({
    service,
    async speak(limitMs) {
      const { language, servers: stored } = settings.read()
      if (service === 'marnu') return speakWithAccount(account, language, limitMs)
      const servers = withServer(stored, choice)
      const found = findService(service, servers)
      if (!found) throw new VoiceFailureError({ reason: 'noService' })
      const key = choice?.apiKey ?? keyOf(service, servers)
      // A server of the user's own may want none.
      if (key === null && !isNamedServer(service)) throw new VoiceFailureError({ reason: 'key' })
      return found.speak(key ?? '', language)
    },
  })

  function chain(): readonly VoiceService[] {
    const { service, standIns } = settings.read()
    return resolveProviderChain(service, standIns)
  }

  function store([service, ...standIns]: readonly VoiceService[], servers: Servers): VoiceInputSettings {
    // Before somebody listens, nobody needs keys for it.
    const isFirst = settings.read().service === null
    const shortcut = service ? isFirst && { shortcut: DEFAULT_VOICE_SHORTCUT } : { shortcut: null }
    settings.writePatch({ service: service ?? null, standIns, servers, ...shortcut })
    refusals.clear()
    onChosen()
    return current()
  }

  async function connect({ service, speak }: AsrCandidate): Promise<VoiceConnectionTest> {
    const line = new AbortController()
    try {
      await openLine(await speak(CONNECT_TIMEOUT_MS), {
        ...{ network, log, signal: line.signal, limitMs: CONNECT_TIMEOUT_MS },
        ...{ onNews: () => {}, onLost: () => {} },
      })
      refusals.delete(service)
      return { ok: true }
    } catch (error) {
      if (!(error instanceof VoiceFailureError)) throw error
      log.info('a speech service was tried in vain', { service, reason: error.message })
      return { ok: false, failure: toldOf(error.failure) }
    } finally {
      line.abort()
    }
  }

  function noteOutcome(service: VoiceService, failure: AsrFailure | undefined): void {
    if (!failure) refusals.delete(service)
    else if (!failure.isPassing) refusals.set(service, toldOf(failure))
  }

  /** Who takes whole files: OpenAI, and servers that do all as it does. */
  function fileTranscriber(): FileTranscriber | undefined {
    const { servers } = settings.read()
    for (const service of chain()) {
      const asr = service === 'openai' ? OPENAI_ASR : isNamedServer(service) ? servers[service] : undefined
      const baseUrl = asr && asr.protocol !== 'qwen-realtime' && fileAddressOf(asr.websocketUrl)
      const model = service === 'openai' ? OPENAI_FILE_MODEL : asr?.model
      const apiKey = keyOf(service, servers) ?? (isNamedServer(service) ? '' : null)
      if (baseUrl && model && apiKey !== null) return { baseUrl, model, apiKey }
    }
    return undefined
  }

  return {
    settings: current,
    fileTranscriber,
    noteOutcome,
    /** Who is asked to listen to a run, one after the other. */
    candidates: (): readonly AsrCandidate[] => chain().map((service) => candidateFor(service)),
    changePreferences(change: unknown): VoiceInputSettings {
      const { preferences, wrong } = readVoicePreferences(requireObject(change, 'change'))
      if (wrong.length) throwIpcError('INVALID_PARAMS', `what ${wrong.join(', ')} should be is not known`)
      settings.writePatch(preferences)
      return current()
    },
    /** It takes the place of another one, or stands in for all that are there. */
    choose(wanted: unknown, replaced?: unknown): VoiceInputSettings {
      const choice = readChoice(wanted)
      const { service, apiKey } = choice
      const servers = withServer(settings.read().servers, choice)
      const address = findService(service, servers)?.address
      if (isNamedServer(service) && !address) throwIpcError('INVALID_PARAMS', 'customAsr must be an object')
      // The key first: without it the choice is worth nothing, and a key alone goes nowhere.
      if (address && apiKey !== null && !keys.keep(address, apiKey, addressesOf(VOICE_SERVICES, servers))) {
        throwIpcError('CREDENTIAL_STORE_UNAVAILABLE', 'the key cannot be kept encrypted')
      }
      const [head = service, ...others] = chain().map((one) => (one === replaced ? service : one))
      return store(resolveProviderChain(head, [...others, service]), servers)
    },
    /** Who is not named any more is forgotten, with address and key. */
    arrange(order: unknown): VoiceInputSettings {
      const wanted = Array.isArray(order) ? order : throwIpcError('INVALID_PARAMS', 'order must be a list')
      const known = chain()
      const [head = null, ...others] = wanted.flatMap((one) => known.find((service) => service === one) ?? [])
      const next = resolveProviderChain(head, others)
      const servers = Object.fromEntries(
        Object.entries(settings.read().servers).filter(([name]) => next.some((one) => one === name)),
      )
      keys.keepOnly(addressesOf(next, servers))
      return store(next, servers)
    },
    /** One at a time: a service may refuse a second line, and would look broken. */
    test: (wanted: unknown): Promise<VoiceConnectionTest> =>
      inTurn(() => {
        const choice = readChoice(wanted)
        return connect(candidateFor(choice.service, choice))
      }),
  }
}

const toldOf = ({ reason, detail }: AsrFailure): VoiceFailure => ({ reason, ...(detail ? { detail } : {}) })

const withServer = (servers: Servers, choice: Choice | undefined): Servers =>
  choice?.server ? { ...servers, [choice.service]: choice.server } : servers

function readChoice(value: unknown): Choice {
  const { service: wanted, apiKey, customAsr } = requireObject(value, 'choice')
  const service = requireEnum(wanted, VOICE_SERVICES, 'service')
  const key = apiKey === undefined ? '' : requireString(apiKey, 'apiKey', { allowEmpty: true, maxLength: 2000 }).trim()
  // It goes into a header, which holds no other signs.
  if (!/^[\x21-\x7e]*$/.test(key)) throwIpcError('INVALID_PARAMS', 'apiKey has signs that no key has')
  const isNamed = isNamedServer(service) && customAsr !== undefined
  const server = isNamed ? validateVoiceInputCustomAsrConfig(customAsr) : undefined
  if (server?.ok === false) throwIpcError('INVALID_PARAMS', server.error)
  return { service, apiKey: key || null, server: server?.value }
}
