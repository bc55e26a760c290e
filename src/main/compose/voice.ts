import path from 'node:path'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { voiceInputChannels } from '@marnu/maker-shared/channels'
import type { Cloud } from '../cloud'
import { createLogger } from '../foundation/logger'
import type { Core } from './core'
import type { Models } from './models'
import { createOnDemand } from './onDemand'

/** Speaking instead of typing, once a service is chosen that listens. */
export function connectVoice(
  core: Core,
  { providers }: Models,
  cloud: (() => Promise<Cloud>) | null,
  lookWhatIsInUse: () => Promise<void>,
): void {
  const { shell, router, accounts, settings, network } = core
  const { read, write, remove, providerKeys, readCustomProviderKey } = accounts.secrets

  function keyOfProvider(origin: string): string | null {
    for (const { id, routing } of providers.catalog.getActiveCatalog().providers) {
      for (const agent of AGENT_KINDS) {
        const { upstream = '' } = routing[agent] ?? {}
        const isThere = URL.canParse(upstream) && new URL(upstream).origin === origin
        const key = isThere ? (providerKeys.get(id) ?? readCustomProviderKey(id, agent)) : null
        if (key) return key
      }
    }
    return null
  }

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

  createOnDemand(core)(
    'voice input',
    voiceInputChannels,
    async () => {
      const dictionaryFile = path.join(accounts.ownSettingsDir(), 'voice-dictionary.json')
      const { createVoiceInput, delaySleep } = await import('../voice')
      const log = createLogger('voice-input')
      return createVoiceInput({
        ...{ router, network, log, power: shell.power, settings: settings.voiceInput },
        secrets: { read, write, remove, keyOfProvider },
        ...(account && { account }),
        dictionaryFile,
        delaySleep: () => delaySleep(log),
        onChosen: () => void lookWhatIsInUse(),
      })
    },
    { ofOwner: true },
  )
}
