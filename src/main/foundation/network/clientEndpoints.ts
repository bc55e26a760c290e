import { errorText } from '../errorCode'
import type { Logger } from '../types'
import {
  type EndpointMap,
  type FetchText,
  type Realm,
  readSavedEndpoints,
  resolveDesktopEndpointManifest,
} from './endpointManifest'

export type { EndpointMap, Realm }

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
  'termsPageUrl',
  'privacyPageUrl',
] as const
export type ClientEndpointKey = (typeof CLIENT_ENDPOINT_KEYS)[number]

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

/**
 * A start never waits for the addresses: what was saved counts at once, and until a realm has told its addresses none of
 * its services is offered.
 */
export interface ClientEndpoints {
  /** Loads the build's own addresses. Saved ones are answered at once and renewed behind that. */
  initClientEndpoints(): Promise<EndpointsReady>
  /** The base address of a cloud service; empty where it isn't offered. */
  getClientEndpoint(key: ClientEndpointKey): string
  /** The build's own value, whatever the account's realm. */
  getBuildClientEndpoint(key: ClientEndpointKey): string
  getClientEndpointRealmConfig(): {
    readonly buildRealm: Realm
    readonly crossRealmOrgLoginEnabled: boolean
    readonly realmManifestBaseUrls: Readonly<Partial<Record<Realm, string>>>
  }
  loadClientEndpointsForRealm(realm: Realm): Promise<EndpointMap>
  /** That realm's addresses have to be loaded first: nothing meant for one realm may ever go to the other. */
  setActiveSessionRealm(realm: Realm | null): void
}

export function createClientEndpoints(
  options: ClientEndpointOptions,
  { fetchText, log }: { readonly fetchText: FetchText; readonly log: Logger },
): ClientEndpoints {
  const { userDataDir, realmManifestBaseUrls = {}, buildRealm = 'global', crossRealmOrgLoginEnabled = true } = options
  /** What was saved, null when that is nothing, and what was fetched since. */
  const byRealm = new Map<Realm, EndpointMap | null>()
  const fetching = new Map<Realm, Promise<EndpointMap>>()
  const fetched = new Set<Realm>()
  let activeRealm: Realm | null = null

  function knownEndpoints(realm: Realm): EndpointMap | null {
    const known = byRealm.get(realm)
    if (known !== undefined) return known
    const baseUrl = realmManifestBaseUrls[realm]
    const saved = baseUrl ? readSavedEndpoints({ userDataDir, realm, baseUrl, keys: CLIENT_ENDPOINT_KEYS }) : null
    byRealm.set(realm, saved && { ...BUILT_IN, ...saved })
    return byRealm.get(realm) ?? null
  }

  async function fetchEndpoints(realm: Realm, baseUrl: string): Promise<EndpointMap> {
    const result = await resolveDesktopEndpointManifest({
      userDataDir,
      realm,
      baseUrl,
      fetchText,
      keys: CLIENT_ENDPOINT_KEYS,
    })
    if (!result.ok) throw new Error(result.reason)
    log.info(`realm endpoint discovery source=${result.source} region=${realm}`)
    if (result.source === 'network') fetched.add(realm)
    const endpoints = { ...BUILT_IN, ...result.endpoints }
    byRealm.set(realm, endpoints)
    return endpoints
  }

  async function loadClientEndpointsForRealm(realm: Realm): Promise<EndpointMap> {
    const baseUrl = realmManifestBaseUrls[realm]
    if (!baseUrl) throw new Error('realm-manifest-url-unavailable')
    const known = knownEndpoints(realm)
    if (known && fetched.has(realm)) return known
    let fresh = fetching.get(realm)
    if (!fresh) {
      fresh = fetchEndpoints(realm, baseUrl).finally(() => fetching.delete(realm))
      fetching.set(realm, fresh)
    }
    if (!known) return fresh
    fresh.catch((error) => log.warn('the saved cloud addresses stay in use', { realm, reason: errorText(error) }))
    return known
  }

  const getBuildClientEndpoint = (key: ClientEndpointKey) => (knownEndpoints(buildRealm) ?? BUILT_IN)[key] ?? ''

  return {
    async initClientEndpoints() {
      if (!realmManifestBaseUrls[buildRealm]) return { ok: true }
      try {
        await loadClientEndpointsForRealm(buildRealm)
        return { ok: true }
      } catch (error) {
        return { ok: false, reason: errorText(error) }
      }
    },
    getClientEndpoint(key) {
      if (!activeRealm || BUILD_SCOPED_ENDPOINT_KEYS.has(key)) return getBuildClientEndpoint(key)
      const endpoints = knownEndpoints(activeRealm)
      if (!endpoints) throw new Error(`client endpoints for active realm '${activeRealm}' not loaded`)
      return endpoints[key] ?? ''
    },
    getBuildClientEndpoint,
    getClientEndpointRealmConfig: () => ({ buildRealm, crossRealmOrgLoginEnabled, realmManifestBaseUrls }),
    loadClientEndpointsForRealm,
    setActiveSessionRealm(realm) {
      activeRealm = realm
    },
  }
}
