/*
 * Connects the sharing of model providers between accounts, in both directions: shared providers
 * are put among the local ones, and guests get answers from the user's own. One part, created on
 * demand for each owner, does the work and is wired here to the device link, the network, the
 * cloud and the model proxy. Besides its channels, three things call on it: a request to be
 * answered elsewhere, a client of guests, and the opening of an owner's data when devices are
 * linked.
 */
import { providerShareChannels } from '@marnu/maker-shared/channels'
import type { Cloud } from '../cloud'
import { createDeviceId } from '../cloud/deviceId'
import { createLogger } from '../foundation/logger'
import type { Realm } from '../foundation/network'
import { wantsNotifications } from '../notifications/notificationSettings'
import type { Core } from './core'
import type { Data } from './data'
import type { LinkedDevices } from './deviceLink'
import type { Models } from './models'
import { createOnDemand } from './onDemand'

const REALMS: readonly Realm[] = ['cn', 'global']

/** Providers that people with other accounts may use, and those of theirs. Nothing of it loads without an account. */
export function connectProviderShares(
  core: Core,
  { captureOwner }: Data,
  { providers, modelProxy, noteUseForOthers }: Models,
  { link, isLinked, serveGuests }: LinkedDevices,
  cloud: (() => Promise<Cloud>) | null,
): void {
  const { router, shell, texts, accounts, network, readySteps, userDataDir, quit, log } = core
  // Answers for the part until it exists, so asking whether guests are busy loads nothing. The
  // activity calls through the variable and therefore sees the real function once it is assigned
  // below.
  let isBusy = () => false
  quit.addActivity('guests of a provider', () => isBusy())
  // A realm that names no address gives an empty string. A failed load rejects: listRegions turns
  // that into an empty string as well, openRegion passes it on.
  const serviceOf = async (realm: Realm) =>
    (await network.loadClientEndpointsForRealm(realm)).deviceLinkApiBaseUrl ?? ''
  const shares = createOnDemand(core)(
    'provider shares',
    providerShareChannels,
    async () => {
      const [{ answerForGuest, createProviderShares, MAX_RUNS_OF_GUEST }, roads] = await Promise.all([
        import('../providers/shares'),
        import('../deviceLink/models'),
      ])
      const { createModelServing, MODEL_REQUESTS, requestFromDevice, runsOver, tellRunAnswer } = roads
      // Taken once, at creation. Shared providers that arrive late are still filed under the owner
      // this part was made for, not under whoever is active by then.
      const scope = accounts.activeOwnerScopeKey()
      const baseUrlOf = { shares: 'deviceLinkApiBaseUrl', account: 'authApiBaseUrl' } as const
      const reach = async (computer: string) => (await link()).reach(computer)
      const made = createProviderShares({
        ...{ router, shell, providers, reach, text: texts.t, owner: captureOwner() },
        async ask(service, path, options) {
          // Handed over as a function, so the address is not looked up before serverApiFetch asks
          // for it.
          const baseUrl = () => network.getClientEndpoint(baseUrlOf[service])
          return (await cloud?.())?.serverApiFetch(path, { ...options, baseUrl, cache: 'no-store' })
        },
        isNotified: () => wantsNotifications(userDataDir),
        openLine: async () => (await link()).begin(),
        serviceAddress: () => network.getClientEndpoint(baseUrlOf.shares),
        selfDeviceId: createDeviceId(userDataDir)(),
        setProviders: (shared) => providers.replaceSharedProviders(scope, shared),
        askModel: (line, computer, request, signal) =>
          requestFromDevice(runsOver(line, computer, MODEL_REQUESTS), request, signal && { signal }),
        regionsFile: accounts.ownerScopedUserDataPath('provider-share-regions.json'),
        async listRegions() {
          // One that can't be asked, or is none of this build's, has issued no link that could be used.
          const servers = await Promise.all(REALMS.map((realm) => serviceOf(realm).catch(() => '')))
          // Promise.all keeps the order of REALMS, so the index pairs each name with its server.
          // If only the first lookup fails, 'cn' gets an empty server and 'global' keeps its
          // address.
          return REALMS.map((name, index) => ({ name, server: servers[index] ?? '' }))
        },
        async openRegion(name) {
          // Any name but 'cn' is treated as 'global'; 'eu', for instance, would get the global
          // address.
          const [baseUrl, { createForeignLine }] = await Promise.all([
            serviceOf(name === 'cn' ? 'cn' : 'global'),
            import('../deviceLink/line/foreignLine'),
          ])
          return {
            server: baseUrl,
            // The address and the null token come after the spread, so the options of a caller
            // can't replace them.
            ask: async (path, options) => (await cloud?.())?.serverApiFetch(path, { ...options, baseUrl, token: null }),
            openLine: (authorizationScheme, tokens) =>
              createForeignLine({ shell, network, baseUrl, authorizationScheme, tokens }),
          }
        },
        serveModels(admit) {
          const serving = createModelServing({
            admit,
            async answerOthers(request) {
              // Searched anew for each request, in the catalog as it is then. A provider that has
              // left it is passed on as undefined.
              const provider = providers.catalog
                .getActiveCatalog()
                .providers.find(({ id }) => id === request.providerId)
              return answerForGuest(await modelProxy.answerOthers(request), provider)
            },
            maxOfOne: MAX_RUNS_OF_GUEST,
            log: createLogger('provider-shares'),
          })
          // The spread has to come first, so that the wrapped answer replaces the plain one and
          // the rest of serving stays as it is.
          return { ...serving, answer: (...request) => tellRunAnswer(serving.answer(...request)) }
        },
        noteUse: noteUseForOthers.call,
      })
      // Set only once creation has succeeded; until then the quit activity goes on reporting
      // false.
      isBusy = made.isBusy
      return made
    },
    { ofOwner: true },
  )
  providers.answerElsewhere.set(async (...request) => (await shares()).askOwner(...request))
  serveGuests.set((client) => {
    // A failed load is turned into a stop function that does nothing, so whoever ends the serving
    // needs no case for it.
    const serving = shares().then(
      (made) => made.serveGuests(client),
      (error) => {
        log.warn('no guest is let in', { error })
        return () => {}
      },
    )
    // A stop that comes while the part is still loading waits for it: the client is served first
    // and stopped right after.
    return () => void serving.then((stop) => stop())
  })
  accounts.onOwnerOpened(() =>
    readySteps.add('provider shares', async () => {
      // Checked when the step runs. Without linked devices the part is not loaded from here.
      if (isLinked()) await (await shares()).begin()
    }),
  )
}
