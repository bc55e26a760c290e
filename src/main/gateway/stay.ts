/*
 * Fetches an owner's gateway credentials and model list, stores the keys, puts the resulting
 * providers into the catalog, and repeats this on a timer until it is ended. Creating a stay asks
 * nothing yet; the first `refresh` starts the cycle. Each round asks for credentials before
 * models, and its outcome decides the status and the delay of the next. `renewKey` takes the same
 * path for a refused key and adds a rotation only where a plain round brought no other key. After
 * each answer the owner is checked again, because they may have changed while the cloud was being
 * asked.
 */
import type { ModelAccessStatus } from '@marnu/maker-shared/channels/modelAccess'
import { type CatalogProvider, type ChargedPrice, GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import type { Accounts, OwnerScopeKey } from '../accounts/types'
import type { ServerApiFetch } from '../cloud'
import type { Clock } from '../foundation/clock'
import { errorCode, errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { Providers } from '../providers'
import { gatewayProvider, organizationProvider } from './catalogProviders'
import { type GrantedCredentials, parseCredentials } from './credentials'
import { type GatewayModel, type ModelList, parseModelsSyncPayload } from './modelList'
import { resolveGatewayAccountCurrency, warnOfMissingPrices } from './prices'
import type { StoredKeys } from './storedKeys'

const FIRST_RETRY_MS = 15_000
const LONGEST_RETRY_MS = 10 * 60_000
/** Prices, models and the account's plan change meanwhile. */
const ASK_AGAIN_MS = 60 * 60_000
/**
 * The least time between two rotations that refused keys can set off.
 */
const ROTATION_INTERVAL_MS = 5 * 60_000

export interface StayOptions {
  readonly accounts: Pick<Accounts, 'isOwnerScopeCurrent'>
  readonly providers: Pick<Providers, 'catalog' | 'replaceAccountProviders' | 'changeRoute' | 'noteNewKey'>
  readonly keys: StoredKeys
  /** Asks the model-access service in the name of whoever is signed in. */
  readonly ask: (path: string, options?: Partial<Parameters<ServerApiFetch>[1]>) => Promise<unknown>
  /**
   * Called only when the state or the tier differs from the one before.
   */
  readonly onStatus: (status: ModelAccessStatus) => void
  readonly onModelsApplied: (models: readonly GatewayModel[]) => void
  readonly clock: Clock
  readonly log: Logger
}

export type GatewayStay = ReturnType<typeof createGatewayStay>

/** Keeps keys and models of one owner in step with the cloud, for as long as their data is open. */
export function createGatewayStay(scope: OwnerScopeKey, options: StayOptions) {
  const { accounts, providers, keys, ask, clock, log } = options
  let status: ModelAccessStatus = { state: 'idle', accountTier: null }
  let failures = 0
  let asking: Promise<void> | undefined
  let cancelTimer = () => {}
  let hasEnded = false
  // The first rotation is never held back, as any time minus this is infinite.
  let rotatedAt = Number.NEGATIVE_INFINITY
  // The last list that was applied. It lets a new key and address take effect before the next list
  // has arrived.
  let list: ModelList | undefined
  // Renewals under way, by the key that was refused.
  const renewals = new Map<string, Promise<string | null>>()
  /** A key that was never this owner's is another one's, and nothing is repeated in this one's name. */
  const ownKeys = new Set<string>()

  const isOver = () => hasEnded || !accounts.isOwnerScopeCurrent(scope)
  const keyOf = (providerId: string) =>
    providerId === GATEWAY_PROVIDER_ID ? keys.ofGateway() : keys.ofProvider(providerId)
  const shownGateway = () => providers.catalog.getActiveCatalog().providers.find(({ id }) => id === GATEWAY_PROVIDER_ID)

  // Keys are only added, never dropped: a request sent with a key that has since been replaced
  // must still be recognised as this owner's in `renewKey`.
  function noteKeys(): void {
    const ofOrganization = providers.catalog.getActiveCatalog().providers.filter((one) => one.source === 'organization')
    for (const id of [GATEWAY_PROVIDER_ID, ...ofOrganization.map((provider) => provider.id)]) {
      const key = keyOf(id)
      if (key) ownKeys.add(key)
    }
  }

  function setStatus(next: ModelAccessStatus): void {
    const isSame = next.state === status.state && next.accountTier === status.accountTier
    // Set before the listener is told, so that whoever calls `status()` from there already sees
    // the new one.
    status = next
    if (!isSame) options.onStatus(next)
  }

  function askLater(delayMs: number): void {
    cancelTimer()
    // At most one timer waits. The check keeps a round that finishes after `end` from starting
    // another. The rejection is dropped because `fail` has already logged it and set the next
    // delay.
    if (!hasEnded) cancelTimer = clock.setTimer(() => void refresh().catch(() => {}), delayMs)
  }

  /** New keys count only together with the address that they are for. */
  async function applyCredentials(granted: GrantedCredentials): Promise<void> {
    const ofOrganization = Object.fromEntries(granted.providers.map(({ providerId, apiKey }) => [providerId, apiKey]))
    await providers.changeRoute(GATEWAY_PROVIDER_ID, async () => {
      // Another change may have come first, and another owner with it.
      if (isOver()) return
      keys.keep({ apiKey: granted.apiKey, ofOrganization })
      noteKeys()
      // In the first round there is no list yet, and the providers are put in place only once the
      // models have come.
      if (list) applyGatewayModels(granted, list)
    })
    if (!isOver()) providers.noteNewKey(GATEWAY_PROVIDER_ID)
  }

  function applyGatewayModels(granted: GrantedCredentials, found: ModelList): void {
    const { catalog, replaceAccountProviders } = providers
    const active = catalog.getActiveCatalog()
    // The earlier currency is read from the provider still in the catalog, so this has to come
    // before `replaceAccountProviders`. If neither source names one, models without a currency of
    // their own get no price.
    const money = resolveGatewayAccountCurrency(found.models, log) ?? lastMoney(shownGateway())
    warnOfMissingPrices(found.models, money, log)
    // An organisation's provider can't take the id of the gateway or of a provider from elsewhere.
    // Those with the source "organization" are excepted because the last round put them there;
    // otherwise the second round would throw out what the first had added.
    const isShipped = (id: string) =>
      active.providers.some((one) => one.id === id && one.source !== 'organization') || id === GATEWAY_PROVIDER_ID
    const ofOrganization = found.providers.flatMap((provider) => {
      const key = granted.providers.find(({ providerId }) => providerId === provider.id)
      return (!isShipped(provider.id) && organizationProvider(provider, key, active)) || []
    })
    replaceAccountProviders(scope, [gatewayProvider(granted.endpoint, found.models, money, active), ...ofOrganization])
    const ids = mediaModelIds(found.models)
    // The providers are already in place here, so a failed migration is only logged and doesn't
    // turn the round into a failure.
    try {
      catalog.disableOverrides.migrateLegacyNamespacedModelDisableOverrides(GATEWAY_PROVIDER_ID, ids)
    } catch (error) {
      log.warn('legacy media model disable override migration failed', { error: errorText(error) })
    }
  }

  function withdraw(): void {
    // Without this, the next credentials would bring the withdrawn models back before a new list
    // had been read.
    list = undefined
    keys.forget()
    providers.replaceAccountProviders(scope, [])
  }

  /** `rotate`: the account gets another key. */
  async function askAll(rotate: boolean): Promise<void> {
    const answer = await ask(
      rotate ? '/api/model-access/credentials/rotate' : '/api/model-access/credentials',
      rotate ? { method: 'POST', body: {} } : {},
    )
    if (isOver()) return
    const granted = parseCredentials(answer)
    // A refusal in the answer is not an error: the round ends normally, and the next one comes
    // after an hour, not after the short retry delay.
    if (granted.status !== 'ok') {
      withdraw()
      setStatus({ state: granted.status, accountTier: null })
      return
    }
    // Applied before the models are asked for, so that new keys hold even if the list then fails.
    await applyCredentials(granted)
    const found = parseModelsSyncPayload(await ask('/api/model-access/models', { headers: CAPABILITIES }))
    if (isOver()) return
    list = found
    applyGatewayModels(granted, found)
    options.onModelsApplied(found.models)
    setStatus({ state: 'ok', accountTier: found.accountTier ?? granted.accountTier })
  }

  /** Those who come while it is under way get its answer. */
  function refresh({ rotate = false } = {}): Promise<void> {
    // A plain call joins the round under way. A rotation can't, since that round may have asked
    // only for the existing key; it waits for its end, good or bad, and then starts its own.
    if (asking && !rotate) return asking
    const before = asking?.catch(() => {}) ?? Promise.resolve()
    // Checked only after the wait, during which the owner may have changed.
    const mine = before
      .then(() => (isOver() ? undefined : askAll(rotate)))
      .then(
        () => {
          failures = 0
          askLater(ASK_AGAIN_MS)
        },
        (error) => {
          if (!isOver()) fail(error)
          throw error
        },
      )
      .finally(() => {
        // A rotation queued behind this round has already put itself into `asking` and must not be
        // cleared away by it.
        if (asking === mine) asking = undefined
      })
    asking = mine
    return mine
  }

  function fail(error: unknown): void {
    const code = errorCode(error)
    log.warn('pelim gateway models sync failed', { code, error: errorText(error) })
    // These two codes withdraw keys and providers. With any other error, such as a lost
    // connection, both stay in use and only the status says "failed".
    const refusal = code === 'MODEL_ACCESS_DISABLED' ? 'disabled' : code === 'ORG_NOT_SUPPORTED' && 'unsupported'
    if (refusal) withdraw()
    setStatus({ state: refusal || 'failed', accountTier: null })
    // The count is raised after use, so the delays are 15, 30, 60, 120, 240 and 480 seconds, then
    // 600 for each further failure. One success starts them anew.
    askLater(Math.min(LONGEST_RETRY_MS, FIRST_RETRY_MS * 2 ** failures++))
  }

  // Tries the mild way first: a plain round, and a rotation only if that left the refused key in
  // place. Failures are swallowed, as the answer depends solely on which key is stored afterwards.
  async function renew(providerId: string, refused: string): Promise<string | null> {
    const newer = () => {
      const key = isOver() ? null : keyOf(providerId)
      return key === refused ? null : key
    }
    // Another device may have rotated the key: then the account has a new one already.
    await refresh().catch(() => {})
    // Only the gateway's key can be rotated; for an organisation's provider the plain round was
    // the whole attempt.
    if (newer() || isOver() || providerId !== GATEWAY_PROVIDER_ID) return newer()
    if (status.state !== 'ok' || clock.now() - rotatedAt < ROTATION_INTERVAL_MS) return null
    // Noted before asking, so that a rotation that fails also counts towards the five minutes.
    rotatedAt = clock.now()
    await refresh({ rotate: true }).catch(() => {})
    return newer()
  }

  // Keys stored before this start are this owner's too, and may be refused before the first round
  // is through.
  noteKeys()
  return {
    status: () => status,
    refresh: () => refresh(),
    /** Asks at once where it would only have asked later. */
    retryNow(): void {
      if (status.state !== 'ok') void refresh().catch(() => {})
    },
    renewKey(providerId: string, refused: string): Promise<string | null> {
      // The order matters: a foreign key gets nothing, a key that was replaced meanwhile is
      // answered without asking the cloud, and a gateway key entered by hand is not renewed.
      if (!ownKeys.has(refused) || isOver()) return Promise.resolve(null)
      const key = keyOf(providerId)
      if (key && key !== refused) return Promise.resolve(key)
      if (providerId === GATEWAY_PROVIDER_ID && keys.isManual()) return Promise.resolve(null)
      // Several requests refused with the same key share one renewal. The entry goes when that
      // settles, so a later refusal can try again.
      const pending = renewals.get(refused) ?? renew(providerId, refused).finally(() => renewals.delete(refused))
      renewals.set(refused, pending)
      return pending
    },
    end(): void {
      // A request already sent is not stopped; `isOver` makes its answer count for nothing.
      hasEnded = true
      cancelTimer()
    },
  }
}

/** The list says what the account pays only to those who can show it. */
const CAPABILITIES = { 'X-Marnu-Model-Capabilities': 'display_pricing' }

const mediaModelIds = (models: readonly GatewayModel[]) =>
  models.flatMap(({ id, mode }) => (mode === 'image_generation' || mode === 'video_generation' ? [id] : []))

/** A list that names no money is in that of the last one. */
function lastMoney(gateway: CatalogProvider | undefined): ChargedPrice['currency'] | null {
  // The first model that carries a price decides. Null where the gateway isn't in the catalog or
  // none of its models has a price.
  const models = Object.values(gateway?.models ?? {}).flat()
  return models.find(({ charged }) => charged)?.charged?.currency ?? null
}
