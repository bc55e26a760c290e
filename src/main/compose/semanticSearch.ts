/*
 * Connects search by meaning to an embeddings service whose address comes from the environment.
 * With an address, the search loads on demand, is told of each opened owner and gets every ended
 * turn to embed, as long as the user's setting yields an embedder. Without one, the same channels
 * are served with empty answers and no listener is added.
 */
import path from 'node:path'
import { storageChannels } from '@marnu/maker-shared/channels'
import { isSafeUrl } from '@marnu/model-providers/addresses'
import { requireBoolean } from '../foundation/arguments'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/**
 * Search by meaning, where the user allows it: the texts go to a service for that. Without its address the app knows
 * nothing of it.
 */
export function connectSemanticSearch(core: Core, { captureOwner }: Data, { records }: Sessions): void {
  const { router, accounts, ownerDir, userDataDir, network, log } = core
  const channels = storageChannels.semanticSearch
  const baseUrl = readGatewayAddress(process.env.TOVRA_EMBEDDINGS_URL)
  if (!baseUrl) {
    router.serve(channels, { read: () => null, set: () => null, find: () => [] })
    return
  }
  const getSearch = createOnDemand(core)('embeddings', channels, async () => {
    const [{ createSemanticSearch }, { searchByMeaning }] = await Promise.all([
      import('../embeddings/semanticSearch'),
      import('../sessions/requests/searchByMeaning'),
    ])
    const search = createSemanticSearch({
      gateway: { baseUrl, apiKey: process.env.TOVRA_EMBEDDINGS_KEY, fetch: network.fetch },
      captureOwner,
      // A function, because the folder changes with the owner; with no owner it falls back to the
      // common one.
      settingsPath: () => path.join(ownerDir() ?? userDataDir, 'chat-embedding-settings.json'),
    })
    router.serve(channels, {
      read: search.readSetting,
      async set(_caller, value) {
        // Held before the wait, so the change is pushed to the owner who made it.
        const owner = captureOwner()
        await search.allow(requireBoolean(value, 'enabled'))
        owner.push(channels.onChanged, search.readSetting())
        return search.readSetting()
      },
      async find(_caller, request) {
        // Without an embedder nothing is sent out and the result is empty.
        const embedder = search.current()
        return embedder ? searchByMeaning(captureOwner(), embedder, request) : []
      },
    })
    return search
  })

  accounts.onOwnerOpened(() => {
    getSearch()
      .then((search) => search.changeOwner())
      .catch((error) => log.warn('messages are not embedded', { error }))
  })
  records.onTurnEnded(({ id }) => {
    getSearch()
      .then(async ({ current }) => {
        const embedder = current()
        if (!embedder) return
        // The embedder gets only the id of the session, so what was said has to be stored before
        // it is called.
        await records.whenStored()
        await embedder.noteTurn(id)
      })
      .catch((error) => log.warn('what was said is not embedded', { sessionId: id, error }))
  })
}

/** What the user says travels encrypted, or stays on this computer. */
function readGatewayAddress(address = ''): URL | null {
  // The slash at the end keeps the last part of the path when something is resolved against it:
  // "embeddings" against "/v1" gives "/embeddings", against "/v1/" it gives "/v1/embeddings".
  return isSafeUrl(address) ? new URL(address.endsWith('/') ? address : `${address}/`) : null
}
