/*
 * Provides short texts from a small model, and names sessions with them after a finished turn.
 * Both parts load together on first use and are disposed together. The request function that is
 * returned goes through the same loader, so its first caller waits for the import.
 */
import { utilityModelChannels } from '@marnu/maker-shared/channels'
import { createHook } from '@marnu/maker-shared/hook'
import type { RequestText, UsedTokens } from '../providers'
import type { Core } from './core'
import type { Data } from './data'
import type { Models } from './models'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Small texts by a small model, and the titles of sessions that it makes. It loads with the first one. */
export function connectUtilityModel(
  core: Core,
  { captureOwner }: Data,
  { providers, modelProxy }: Models,
  { records, coordinator }: Sessions,
) {
  const { router, network, texts, quit, accounts, log } = core
  const noteUse = createHook<(used: UsedTokens) => void>(() => {})
  const smallJobs = createOnDemand(core)('utility model', utilityModelChannels, async () => {
    const [{ createUtilityModel }, { createSessionTitles }] = await Promise.all([
      import('../providers/utilityModel'),
      import('../sessions/titles'),
    ])
    const utilityModel = createUtilityModel({
      settingsDir: accounts.ownSettingsDir,
      router,
      network,
      modelProxy,
      providers,
      // A key stored for the provider as a whole wins; the one for this kind of agent is looked up
      // only where that is missing.
      readKey: ({ providerId, agentKind }) =>
        accounts.secrets.providerKeys.get(providerId) ?? accounts.secrets.readCustomProviderKey(providerId, agentKind),
      noteUse: noteUse.call,
    })
    const titles = createSessionTitles({
      captureOwner,
      router,
      coordinator,
      records,
      requestText: utilityModel.requestText,
      locale: texts.getResolvedMainLocale,
    })
    return {
      utilityModel,
      titles,
      // The titles go first, since they ask the utility model for their texts.
      dispose() {
        titles.dispose()
        utilityModel.dispose()
      },
    }
  })
  records.onTurnEnded(({ id }, { kind }) => {
    // A turn that ended in another way names nothing, and no module is loaded while the app shuts
    // down.
    if (kind !== 'done' || quit.isShuttingDown()) return
    // Taken before the loading, which may last: the title then belongs to the owner of the turn
    // even if another has signed in meanwhile.
    const owner = captureOwner()
    smallJobs()
      .then(({ titles }) => titles.nameAfterTurn(id, owner))
      .catch((error) => log.warn('a session keeps its first title', { sessionId: id, error }))
  })
  const requestText: RequestText = async (request) => (await smallJobs()).utilityModel.requestText(request)
  return {
    /** For whatever wants a short text of a model. */
    requestText,
    /** Told of every request that has cost something. For whoever keeps the account. */
    noteUse,
  }
}
