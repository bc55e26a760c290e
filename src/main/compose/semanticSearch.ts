import path from 'node:path'
import { storageChannels } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import type { ChatHistoryEmbedder } from '../embeddings'
import { requireBoolean } from '../foundation/arguments'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { Core } from './core'
import type { Data } from './data'
import type { Sessions } from './sessions'

/**
 * Search by meaning, where the user allows it: the texts go to a service for that. Without its address the app knows
 * nothing of it.
 */
export function connectSemanticSearch(core: Core, { captureOwner }: Data, { records }: Sessions): void {
  const { router, accounts, ownerDir, userDataDir, network, quit, log } = core
  const channels = storageChannels.semanticSearch
  const baseUrl = readGatewayAddress(process.env.TOVRA_EMBEDDINGS_URL)
  if (!baseUrl) {
    router.serve(channels, { read: () => null, set: () => null, find: () => [] })
    return
  }
  const settings = createOverrideSettingsFile<{ readonly enabled: boolean }>({
    filePath: () => path.join(ownerDir() ?? userDataDir, 'chat-embedding-settings.json'),
    defaults: { enabled: false },
    normalize: (value) => ({ enabled: isRecord(value) && value.enabled === true }),
    log,
    label: 'chat embedding',
  })
  const readSetting = () => {
    settings.invalidateIfChanged()
    return { enabled: settings.read().enabled, host: baseUrl.host }
  }
  let embedder: Promise<ChatHistoryEmbedder> | undefined
  const stop = async () => {
    const last = embedder
    embedder = undefined
    return last?.catch(() => undefined)
  }
  const start = () => {
    if (embedder || !readSetting().enabled) return
    const owner = captureOwner()
    embedder = import('../embeddings').then(({ createChatHistoryEmbedder }) =>
      createChatHistoryEmbedder(owner, { baseUrl, apiKey: process.env.TOVRA_EMBEDDINGS_KEY, fetch: network.fetch }),
    )
    embedder.catch((error) => log.warn('messages are not embedded', { error }))
  }

  accounts.onStableOwnerPostCommit(() => {
    stop()
      .then((last) => last?.stop())
      .then(start)
      .catch((error) => log.warn('messages are not embedded', { error }))
  })
  quit.onQuit('embeddings', async () => (await stop())?.stop())
  records.onTurnEnded(({ id }) => {
    embedder
      ?.then(async ({ noteTurn }) => {
        await records.whenStored()
        await noteTurn(id)
      })
      .catch((error) => log.warn('what was said is not embedded', { sessionId: id, error }))
  })
  router.serve(channels, {
    read: readSetting,
    async set(_caller, value) {
      const enabled = requireBoolean(value, 'enabled')
      settings.write('enabled', enabled)
      if (enabled) start()
      else await (await stop())?.revoke()
      router.push(channels.onChanged, readSetting())
      return readSetting()
    },
    async find(_caller, request) {
      const current = await embedder
      if (!current) return []
      const { searchByMeaning } = await import('../sessions/requests/searchByMeaning')
      return searchByMeaning(captureOwner(), current, request)
    },
  })
}

/** What the user says travels encrypted, or stays on this computer. */
function readGatewayAddress(address: string | undefined): URL | null {
  if (!address || !URL.canParse(address)) return null
  const url = new URL(address.endsWith('/') ? address : `${address}/`)
  const isLocal = ['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname)
  return url.protocol === 'https:' || (url.protocol === 'http:' && isLocal) ? url : null
}
