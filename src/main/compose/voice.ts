/*
 * Connects voice input with the keys, account, sessions and devices of the app. Three parts load
 * separately: the one that mutes other sound, the one around voice with its models and statistics,
 * and the input itself, which loads the other two when it starts. The last two belong to an owner.
 * At launch only a folder of muted outputs is looked at, and for each opened owner the input is
 * loaded early if he has chosen a service.
 */
import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import { aroundVoiceChannels, type DeepLinkAction, voiceInputChannels } from '@marnu/maker-shared/channels'
import type { Cloud } from '../cloud'
import { createLogger } from '../foundation/logger'
import type { RequestText } from '../providers'
import { readLastAnswer } from '../sessions/rows/said'
import type { ReadDraft } from '../voice'
import type { DictionaryTransport } from '../voice/dictionary/exchange'
import type { Core } from './core'
import type { Data } from './data'
import type { LinkedDevices } from './deviceLink'
import type { Models } from './models'
import { createOnDemand, loadOnce, whenThere } from './onDemand'
import type { Sessions } from './sessions'

interface VoiceHelpers {
  /**
   * Null where the app has no cloud; the account is then left out of what voice input can use.
   */
  readonly cloud: (() => Promise<Cloud>) | null
  /** Tidies what was heard. */
  readonly requestText: RequestText
  readonly devices: LinkedDevices
  readonly lookWhatIsInUse: () => Promise<void>
  readonly showInWindow: (action: DeepLinkAction) => Promise<void>
}

/** Speaking instead of typing, once a service is chosen that listens. */
export function connectVoice(
  core: Core,
  { captureOwner }: Data,
  { providers }: Models,
  { records }: Sessions,
  { cloud, requestText, devices, lookWhatIsInUse, showInWindow }: VoiceHelpers,
): void {
  const { shell, router, accounts, settings, network, texts, readySteps, userDataDir } = core
  // The look at launch and the module that mutes must mean the same folder, or what was left muted
  // would not be found.
  const mutedDir = path.join(userDataDir, 'voice-muted-outputs')
  const { read, write, remove, providerKeys, readCustomProviderKey } = accounts.secrets

  // Finds a key that the user already has for a service, by comparing where the providers send
  // their requests. Scheme, host and port must agree; the path plays no part. A provider that fits
  // but has no key doesn't end the search, and null means that none had one.
  function keyOfProvider(origin: string): string | null {
    for (const { id, routing } of providers.catalog.getActiveCatalog().providers) {
      for (const agent of AGENT_KINDS) {
        // An agent without a route here gets an empty address, which can't be parsed and so never
        // fits.
        const { upstream = '' } = routing[agent] ?? {}
        const isThere = URL.canParse(upstream) && new URL(upstream).origin === origin
        const key = isThere ? (providerKeys.get(id) ?? readCustomProviderKey(id, agent)) : null
        if (key) return key
      }
    }
    return null
  }

  // An empty text means that the account can't be used for voice just now: nobody is signed in
  // with the right to it, or the address can't be told.
  function accountAddress(): string {
    try {
      const isSignedIn = accounts.getAppCapabilities().canUseMarnuAccountServices
      return isSignedIn ? network.getClientEndpoint('voiceApiBaseUrl') : ''
    } catch {
      return '' // the addresses of the account's realm are not known yet
    }
  }
  const account = cloud && {
    isOffered: () => accountAddress() !== '',
    clientVersion: shell.facts.version,
    // The address is passed as a function, not as a text, so it is worked out for the request and
    // not when voice is connected.
    async ask(path: string, body: object, timeoutMs: number) {
      const { serverApiFetch } = await cloud()
      return serverApiFetch(path, {
        method: 'POST',
        body,
        baseUrl: accountAddress,
        timeoutMs,
        redactErrorDetails: true,
      })
    },
  }

  /** Nothing for what is to become a session. */
  const readDraft: ReadDraft = async (draftId) => {
    // Held before the first wait, so the last answer is read from the database of the owner who
    // began, even if another takes over in between.
    const { db } = captureOwner()
    const found = await records.inputRecords.readCreateOptions(draftId)
    if (!found) return {}
    const { agentKind, providerId = null, model } = found
    const replyToMessage = await readLastAnswer(db, draftId)
    // Without a last answer the field is left out entirely rather than set to an empty value.
    return { session: { agentKind, providerId, model }, ...(replyToMessage ? { replyToMessage } : {}) }
  }

  // Shared by the ready step and voice input, which thus work with one loaded instance.
  const loadOtherSound = loadOnce(async () => {
    const { createOtherSound } = await import('../voice/sound')
    return createOtherSound({ notesDir: mutedDir, env: process.env, log: createLogger('voice-input') })
  })
  // What a kill has left muted. Whoever doesn't speak pays a look at one folder.
  readySteps.add('muted sound', () =>
    whenThere(
      () => isReachable(mutedDir),
      loadOtherSound,
      (sound) => sound.restoreLeft(),
    ),
  )

  const onDemand = createOnDemand(core)
  // Voice input awaits this as well, for the owner's voice and for what happens with recordings,
  // so it loads with either of the two.
  const loadAround = onDemand(
    'around voice',
    aroundVoiceChannels,
    async () => {
      const { createAroundVoice } = await import('../voice/around')
      const { createModelFolder } = await import('../voice/speaker/models')
      const { createVoiceStatistics } = await import('../voice/statistics')
      const log = createLogger('voice-input')
      return createAroundVoice({
        ...{ router, log, settings: settings.voiceInput, statistics: createVoiceStatistics(accounts, log) },
        ...{ startHelper: shell.startHelper, fetch: network.fetch, secrets: { read, write, remove } },
        models: createModelFolder(path.join(userDataDir, 'voice-models')),
      })
    },
    { ofOwner: true },
  )

  const voiceInput = onDemand(
    'voice input',
    voiceInputChannels,
    async () => {
      // Asked for inside the loader, when an owner is active: each has a dictionary in his own
      // settings folder.
      const dictionaryFile = path.join(accounts.ownSettingsDir(), 'voice-dictionary.json')
      const { createOverlayPlace, createVoiceInput, delaySleep } = await import('../voice')
      const log = createLogger('voice-input')
      const { ownVoice, onRecorded } = await loadAround()
      // Recordings can lie on another device; the store fetches and removes them through the
      // linked devices.
      const { createObjectStore } = await import('../deviceLink/files/objectStore')
      const store = createObjectStore({ ask: devices.ask, fetch: network.fetch, log: createLogger('device-files') })
      return createVoiceInput({
        ...{ router, network, log, power: shell.power, settings: settings.voiceInput },
        recordings: { download: store.readRecording, remove: store.removeRemote },
        secrets: { read, write, remove, keyOfProvider },
        ...(account && { account }),
        dictionaryFile,
        ...(devices.isLinked() && { otherComputers: dictionaryLine(await devices.link()) }),
        delaySleep: () => delaySleep(log),
        requestText,
        readDraft,
        ...{ ownVoice, onRecorded, surroundings: await loadOtherSound() },
        // Not awaited, so choosing a service doesn't wait for the look at what is in use.
        onChosen: () => void lookWhatIsInUse(),
        elsewhere: {
          ...{ otherPrograms: shell.otherPrograms, windows: shell.windows },
          place: createOverlayPlace(userDataDir, log),
          openSettings: () => showInWindow({ type: 'settings', tab: 'voice' }),
          notify: (kind) =>
            void shell.notifications.show({ title: BRAND_NAME, body: texts.t(`voice.elsewhere.notice.${kind}`) }),
        },
      })
    },
    { ofOwner: true },
  )
  // The keys that begin a dictation count from the start.
  const isChosen = async () => settings.voiceInput.read().service !== null
  // Added anew for each owner who opens, because the choice of a service is read from the settings
  // then. Nothing is left to do once it has loaded, hence the empty last function.
  accounts.onOwnerOpened(() => readySteps.add('voice input', () => whenThere(isChosen, voiceInput, () => {})))
}

/**
 * The other computer is called under the name of the channel that this app serves itself, so both
 * ends agree on it.
 */
const { receiveState } = voiceInputChannels.voiceInput.dictionary

const dictionaryLine = (link: Awaited<ReturnType<LinkedDevices['link']>>): DictionaryTransport => ({
  listOnlineDesktopDevices: async () => (await link.openComputers()).map(({ deviceId }) => deviceId),
  onOnline: link.onOnline,
  // The frame is wrapped in a list because `invoke` takes the arguments of the call; the answer is
  // dropped.
  sendState: async (deviceId, frame) => void (await link.invoke(deviceId, receiveState.name, [frame])),
})
