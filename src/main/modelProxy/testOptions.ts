/*
 * Builds the options of a model proxy out of fixed answers, so that a proxy can run without
 * accounts or logins behind it. `optionsFor` puts the given providers into one catalog and joins
 * it with `workingProviders`, which reports each provider as connected and nothing as standing in
 * the way. Callers who need other behaviour spread the result and replace parts of it.
 */
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { createNetwork, type Network } from '../foundation/network'
import type { ModelProxyOptions, RouteCredentials } from './types'

export const workingProviders: RouteCredentials = {
  readLoginHeaders: async () => null,
  isConnected: () => true,
  isProviderRouteMutationInProgress: () => false,
  findOutage: () => undefined,
  startServer: async () => undefined,
  // Callers get a function to call at the end of the answer, so the stub has to return one, too.
  beginAnswer: () => () => {},
  renewKey: async () => null,
  reportLoginRefused() {},
  reportLoginAccepted() {},
  reportProviderUpstreamError() {},
  describesImages: () => true,
  answerElsewhere: { call: async () => Promise.reject(new Error('there is nobody else')) },
  groups: {
    prepare: async () => {},
    pick: () => undefined,
    answer: async () => Promise.reject(new Error('there is no other computer')),
    noteRequest: () => () => {},
    noteLimit: () => undefined,
    noteFailure: () => undefined,
  },
}

/** What a proxy needs to serve these providers to the local owner, for tests and measurements. */
export function optionsFor(
  providers: readonly CatalogProvider[],
  readKey: (providerId: string) => string = () => 'key',
): ModelProxyOptions & { readonly network: Network } {
  // One object serves both getters below, so the active and the selectable catalog can't differ.
  const catalog = { providers, presets: [] }
  return {
    network: createNetwork({ userDataDir: '/nonexistent', env: {} }),
    accounts: {
      // Goes with the check below, which accepts whatever key it gets: to play a change of owner,
      // replace both.
      activeOwnerScopeKey: () => 'local#1',
      isOwnerScopeCurrent: () => true,
      isAppSessionBoundaryPending: () => false,
      getAppCapabilities: () => ({
        canUseMarnuAccountServices: false,
        canUseMarnuGateway: false,
        canUseDeviceLink: false,
      }),
      secrets: {
        readCustomProviderKey: readKey,
        providerKeys: { get: () => null, has: () => false, set: () => false, remove() {} },
      },
    },
    catalog: { getActiveCatalog: () => catalog, getSelectableCatalog: () => catalog },
    providers: workingProviders,
  }
}
