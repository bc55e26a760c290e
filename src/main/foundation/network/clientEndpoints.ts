import type { Logger } from '../types'
import { type EndpointMap, type FetchText, type Realm, resolveDesktopEndpointManifest } from './endpointManifest'

const CLIENT_ENDPOINT_KEYS = [
  'authApiBaseUrl',
  'oauthBrokerApiBaseUrl',
  'modelAccessApiBaseUrl',
  'deviceLinkApiBaseUrl',
  'voiceApiBaseUrl',
  'ossApiBaseUrl',
  'githubApiBaseUrl',
  'heartbeatUrl',
  'slackHookWsUrl',
  'telegramHookWsUrl',
  'xHookWsUrl',
] as const
type ClientEndpointKey = (typeof CLIENT_ENDPOINT_KEYS)[number]

/** They belong to the app and not to the account, so they never follow the account's realm. */
const BUILD_SCOPED_ENDPOINT_KEYS: ReadonlySet<ClientEndpointKey> = new Set([
  'ossApiBaseUrl',
  'githubApiBaseUrl',
  'heartbeatUrl',
])

/** What a build knows by itself. GitHub is nobody's cloud service of ours. */
const BUILT_IN: EndpointMap = { githubApiBaseUrl: 'https://api.github.com' }

export interface ClientEndpointOptions {
  readonly userDataDir: string
  /** Where each realm publishes its addresses. Without one for the build's realm nothing is ever asked. */
  readonly realmManifestBaseUrls?: Readonly<Partial<Record<Realm, string>>>
  readonly buildRealm?: Realm
  readonly crossRealmOrgLoginEnabled?: boolean
}

type EndpointsReady = { readonly ok: true } | { readonly ok: false; readonly reason: string }

export interface ClientEndpoints {
  /** Must have succeeded before the first look-up, unless the build has no cloud address at all. */
  initClientEndpoints(): Promise<EndpointsReady>
  /** The base address of a cloud service; empty where it isn't offered. */
  getClientEndpoint(key: ClientEndpointKey): string
  /** The build's own value, whatever the account's realm. */
  getBuildClientEndpoint(key: ClientEndpointKey): string
  getClientEndpointRealmConfig(): {
    readonly crossRealmOrgLoginEnabled: boolean
    readonly realmManifestBaseUrls: Readonly<Partial<Record<Realm, string>>>
  }
  loadClientEndpointsForRealm(realm: Realm): Promise<EndpointMap>
  setActiveSessionRealm(realm: Realm | null): void
}

export function createClientEndpoints(
  options: ClientEndpointOptions,
  { fetchText, log }: { readonly fetchText: FetchText; readonly log: Logger },
): ClientEndpoints {
  const { userDataDir, realmManifestBaseUrls = {}, buildRealm = 'global', crossRealmOrgLoginEnabled = true } = options
  const byRealm = new Map<Realm, EndpointMap>()
  let build: EndpointMap | undefined = realmManifestBaseUrls[buildRealm] ? undefined : BUILT_IN
  let activeRealm: Realm | null = null

  function getBuildClientEndpoint(key: ClientEndpointKey): string {
    if (!build) {
      throw new Error(
        `client endpoints not initialized (getClientEndpoint('${key}') called before initClientEndpoints)`,
      )
    }
    return build[key] ?? ''
  }

  async function loadClientEndpointsForRealm(realm: Realm): Promise<EndpointMap> {
    const known = byRealm.get(realm)
    if (known) return known
    const baseUrl = realmManifestBaseUrls[realm]
    if (!baseUrl) throw new Error('realm-manifest-url-unavailable')
    const result = await resolveDesktopEndpointManifest({
      userDataDir,
      realm,
      baseUrl,
      fetchText,
      keys: CLIENT_ENDPOINT_KEYS,
    })
    if (!result.ok) throw new Error(result.reason)
    log.info(`realm endpoint discovery source=${result.source} region=${realm}`)
    const endpoints = { ...BUILT_IN, ...result.endpoints }
    byRealm.set(realm, endpoints)
    return endpoints
  }

  return {
    async initClientEndpoints() {
      if (build) return { ok: true }
      try {
        build = await loadClientEndpointsForRealm(buildRealm)
        return { ok: true }
      } catch (error) {
        return { ok: false, reason: (error as Error).message }
      }
    },
    getClientEndpoint(key) {
      const own = getBuildClientEndpoint(key)
      if (!activeRealm || BUILD_SCOPED_ENDPOINT_KEYS.has(key)) return own
      const endpoints = byRealm.get(activeRealm)
      if (!endpoints) throw new Error(`client endpoints for active realm '${activeRealm}' not loaded`)
      return endpoints[key] ?? ''
    },
    getBuildClientEndpoint,
    getClientEndpointRealmConfig: () => ({ crossRealmOrgLoginEnabled, realmManifestBaseUrls }),
    loadClientEndpointsForRealm,
    setActiveSessionRealm(realm) {
      activeRealm = realm
    },
  }
}
