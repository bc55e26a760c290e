/*
 * Answers the channel that asks what is left for the keys of the providers in use. For each of
 * them `quotaOf` looks for a key and a service that can tell, then shares one remembered promise
 * among those who ask within a minute. The gateway is read through `askGateway`, which can renew a
 * refused key; other services go through `ask` and the table of quota services. Failures become
 * null on the way and are dropped from the list.
 */
import { accountUsageChannels, type KeyQuota } from '@marnu/maker-shared/channels'
import { type CatalogProvider, GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { hostMatches, parseProviderUrl } from '@marnu/model-providers/addresses'
import { isProviderDisabled } from '@marnu/model-providers/disableOverrides'
import type { Accounts } from '../accounts'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { Network } from '../foundation/network'
import type { Router } from '../foundation/router'
import { timeLimit } from '../foundation/timeLimit'
import { untilAborted } from '../foundation/untilAborted'
import type { Providers } from '../providers'
import { readGatewayBudget } from './gatewayBudget'
import { QUOTA_SERVICES } from './quotaServices'

export interface AccountUsageOptions {
  readonly router: Pick<Router, 'serve'>
  readonly accounts: Pick<Accounts, 'secrets'>
  readonly providers: Pick<Providers, 'catalog' | 'renewKey'>
  readonly fetch: Network['fetch']
  readonly now?: () => number
}

const FRESH_MS = 60_000
const TIMEOUT_MS = 10_000
/** What is left for the user's own keys doesn't wait longer for the account's gateway. */
const GATEWAY_PATIENCE_MS = 3_000

/**
 * Sets a 401 apart from other failures, since only then can a renewed key help.
 */
class RefusedKeyError extends Error {
  override readonly message = 'HTTP 401'
}

/**
 * Holds the promise instead of its result, so callers that come while a request is running join
 * it.
 */
interface Asked {
  readonly at: number
  readonly key: string
  readonly quota: Promise<KeyQuota | null>
}

/** What is left for the keys that the user has entered, as their services tell it. */
export function createAccountUsage({ router, accounts, providers, fetch, now = Date.now }: AccountUsageOptions) {
  const log = createLogger('account-usage')
  const asked = new Map<string, Asked>()

  // Null at once means that there is nobody to ask; a promise of null means that the service named
  // no limit or failed.
  function quotaOf(provider: CatalogProvider): Promise<KeyQuota | null> | null {
    const { id, auth, routing } = provider
    const isGateway = id === GATEWAY_PROVIDER_ID
    if (auth.method !== 'apiKey' && !isGateway) return null
    // The first route with both a usable address and a key decides, so a provider used by several
    // agents is asked once.
    for (const [agent, { upstream }] of Object.entries(routing)) {
      const url = parseProviderUrl(upstream)
      // The gateway needs no known domain, as it is recognised by its id. For others the host must
      // match before the key is even read.
      const domain = url && Object.keys(QUOTA_SERVICES).find((one) => hostMatches(url.hostname, one))
      const key = (isGateway || domain) && readKey(provider, agent)
      if (!key || !url) continue
      const before = asked.get(id)
      // A changed key is asked about at once. With the same key an answer 59,999 ms old is reused
      // and one of 60,000 ms is not.
      if (before?.key === key && now() - before.at < FRESH_MS) return before.quota
      const answer = isGateway
        ? readGatewayBudget(provider, askGateway(upstream, key), new Date(now()))
        : ask(id, url.origin, domain ?? '', key)
      // Caught before it is stored, so one failing service can't reject the whole list, and a
      // failure too is kept for the minute.
      const quota = answer.catch((error) => {
        log.info('nobody says what is left for a key', { providerId: id, error: errorText(error) })
        return null
      })
      asked.set(id, { at: now(), key, quota })
      return quota
    }
    return null
  }

  const askGateway = (upstream: string, key: string) => async (path: string) => {
    // The paths asked for start at the root of the gateway: an upstream ending in `/v1` loses that
    // part before `/v2/user/info` is added.
    const address = upstream.replace(/\/v1$/, '') + path
    try {
      return await read(address, key)
    } catch (error) {
      // Renews after a 401 alone and tries once more. A second failure goes to the caller, so this
      // can't loop.
      const renewed = error instanceof RefusedKeyError && (await providers.renewKey(GATEWAY_PROVIDER_ID, key))
      if (!renewed) throw error
      return read(address, renewed)
    }
  }

  const readKey = ({ id, source }: CatalogProvider, agent: string) =>
    source === 'builtin' ? accounts.secrets.providerKeys.get(id) : accounts.secrets.readCustomProviderKey(id, agent)

  async function read(address: string, key: string): Promise<unknown> {
    const response = await fetch(address, {
      headers: { accept: 'application/json', authorization: `Bearer ${key}` },
      // The key is for this server alone.
      redirect: 'error',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    if (response.ok) return response.json()
    // The body of a failed answer is never read, so it is cancelled to free the connection.
    await response.body?.cancel()
    throw response.status === 401 ? new RefusedKeyError() : new Error(`HTTP ${response.status}`)
  }

  async function ask(providerId: string, origin: string, domain: string, key: string): Promise<KeyQuota | null> {
    const service = QUOTA_SERVICES[domain]
    if (!service) return null
    const found = service.read(await read(origin + service.path, key), new Date(now()))
    if (!found) return null
    const { windows, ...more } = found
    return { providerId, usage: { windows, updatedAtMs: now() }, ...more }
  }

  const stop = router.serve(accountUsageChannels, {
    accountUsage: {
      async readKeyQuotas() {
        const { disableOverrides, getActiveCatalog } = providers.catalog
        const disabled = disableOverrides.read()
        // Read anew for each question, so a provider switched off meanwhile vanishes even when its
        // answer is still remembered.
        const inUse = getActiveCatalog().providers.filter(({ id }) => !isProviderDisabled(disabled, id))
        const quotas = await Promise.all(
          inUse.map((provider) => {
            const quota = quotaOf(provider)
            if (!quota || provider.id !== GATEWAY_PROVIDER_ID) return quota
            // The next one who asks gets the late answer.
            return untilAborted(quota, timeLimit(GATEWAY_PATIENCE_MS)).catch(() => null)
          }),
        )
        return quotas.flatMap((quota) => quota ?? [])
      },
    },
  })
  return { dispose: stop }
}
