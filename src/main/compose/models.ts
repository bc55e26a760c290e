import { setImmediate as nextTurn } from 'node:timers/promises'
import { createHook } from '@marnu/maker-shared/hook'
import { shippedCatalog } from '@marnu/model-providers/shippedCatalog'
import { registerProviderKeyRequests } from '../foundation/requests/providerKeys'
import { createNetworkFailureTip } from '../foundation/window/menuRequests'
import { createModelProxy } from '../modelProxy'
import { createProviders } from '../providers'
import type { UsedByOthers } from '../spending'
import type { Core } from './core'
import type { Data } from './data'

export type Models = Awaited<ReturnType<typeof createModels>>

/** The providers of models, and the proxy through which agents reach them. */
export async function createModels(core: Core, { localDb, media, captureOwner }: Data) {
  const { userDataDir, accounts, network, router, quit } = core
  const openPage = core.hostRequests.openExternal
  const shipped = shippedCatalog()
  await nextTurn()
  const providers = createProviders({
    userDataDir,
    accounts,
    captureOwner,
    localDb,
    network,
    router,
    openPage,
    shipped,
  })
  quit.onQuit('providers', () => providers.dispose())
  registerProviderKeyRequests({ router, secrets: accounts.secrets, whileKeyChanges: providers.whileKeyChanges })
  const modelProxy = createModelProxy({
    network,
    accounts,
    catalog: providers.catalog,
    providers,
    usageLimitEnd: providers.usageLimitEnd,
    loadImageCodec: media.loadCodec,
    onUnreachable: createNetworkFailureTip(router),
  })
  return {
    providers,
    modelProxy,
    /** Told of what the models here have done for somebody else: the id of another device, or the name of a guest. */
    noteUseForOthers: createHook<(used: UsedByOthers, usedFor: string) => void>(() => {}),
  }
}
