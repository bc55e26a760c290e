/*
 * Keeps, for the active owner, the last usage report of each provider's subscription. Reports come
 * in through note, either pushed from outside or fetched by refresh when a window asks, and pass
 * through change, which updates the map in memory, tells windows and writes to the owner's
 * database. The login notes drop figures that belong to another login, and load fills the map from
 * the database without overwriting what is already known. Because asking and loading are
 * asynchronous, both check the owner again before they use a result.
 */
import { createHash, randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { agentLoginChannels, type SubscriptionAccount } from '@marnu/maker-shared/channels'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import {
  type SubscriptionUsage,
  type UsageWindow,
  usageLimitEnd,
  windowsOfModel,
} from '@marnu/maker-shared/subscriptionUsage'
import { isProviderId } from '@marnu/model-providers/catalogDocument'
import type { Accounts, OwnerScopeKey } from '../accounts/types'
import { requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { Logger } from '../foundation/types'
import type { LocalDb } from '../localDb'
import type { UsageReport } from './types'

export interface SubscriptionUsagesOptions {
  readonly accounts: Pick<Accounts, 'activeOwnerScopeKey' | 'isOwnerScopeCurrent' | 'getActiveAppSession'>
  readonly captureOwner: CaptureOwner
  readonly localDb: Pick<LocalDb, 'getCurrentDbClientSnapshot'>
  readonly router: Pick<Router, 'serve'>
  /** Lets the program that keeps the login ask its service. */
  readonly ask: (providerId: string) => Promise<UsageReport | null>
  readonly now: () => number
  readonly log: Logger
}

export interface SubscriptionUsages {
  note(providerId: string, report: UsageReport): void
  /** What was used under one login says nothing of the next one. */
  noteLogin(providerId: string, account: SubscriptionAccount | null): void
  /** The same where nobody knows whose login it is. */
  noteOtherLogin(providerId: string): void
  /** When the used-up subscription allows work with this model again. */
  limitEnd(providerId: string, model: string): number | null
  /** How much of what limits the work with this model is used; undefined when nobody knows. */
  usedPercent(providerId: string, model: string): number | undefined
  load(scope: OwnerScopeKey): Promise<void>
  dispose(): void
}

interface Known extends SubscriptionUsage {
  /** By this the login is known again. */
  readonly account?: string
}

/** Under these names the last report of each is stored. */
const STORED_AS: Readonly<Record<string, string>> = { anthropic: 'claude-code', openai: 'codex', xai: 'xai' }
/**
 * Counts from the later of the last report and the last question. After a failed question at 0 ms,
 * a refresh at 59,999 ms returns at once and one at 60,000 ms asks again.
 */
const FRESH_MS = 60_000

/** How much of each subscription is used, for the owner whose turn it is. */
export function createSubscriptionUsages(options: SubscriptionUsagesOptions): SubscriptionUsages {
  const { accounts, captureOwner, localDb, router, ask, now, log } = options
  const { usage: channels } = agentLoginChannels.maker
  const asking = new Map<string, Promise<void>>()
  const askedAt = new Map<string, number>()
  let owner: { readonly scope: OwnerScopeKey; readonly known: Map<string, Known> } | undefined
  // Marks of the present logins by provider id: a shortened hash of the email, or a random id for
  // an unknown login. They are kept apart from the owner's map, so replacing that map leaves them
  // in place.
  const logins = new Map<string, string>()

  /** Nobody sees what another owner has used. */
  function current(): Map<string, Known> {
    // Without an owner each call gives a new empty map, so whatever is written into it is lost and
    // the identity check in refresh fails.
    if (accounts.getActiveAppSession().dataOwnerId === null) return new Map()
    if (!owner || !accounts.isOwnerScopeCurrent(owner.scope)) {
      owner = { scope: accounts.activeOwnerScopeKey(), known: new Map() }
    }
    return owner.known
  }

  const read = (providerId: string): SubscriptionUsage | null => {
    const { windows, updatedAtMs } = current().get(providerId) ?? {}
    // The account mark is left out here, so windows never receive it.
    return windows && updatedAtMs ? { windows, updatedAtMs } : null
  }

  function change(providerId: string, next: Known | undefined): void {
    const known = current()
    const before = known.get(providerId)
    if (next) known.set(providerId, next)
    else known.delete(providerId)
    // The time is not compared: a report with equal figures makes the entry fresh in memory, but
    // causes no push and no write. The stored time can therefore lag behind.
    if (isDeepStrictEqual([before?.windows, before?.account], [next?.windows, next?.account])) return
    captureOwner().push(channels.onSubscriptionChanged, { providerId, usage: read(providerId) })
    store(providerId, next).catch((error) =>
      log.warn('the use of a subscription could not be stored', { providerId, error: errorText(error) }),
    )
  }

  async function store(providerId: string, known: Known | undefined): Promise<void> {
    const name = STORED_AS[providerId]
    const snapshot = localDb.getCurrentDbClientSnapshot()
    // The open database must belong to the active owner, or one owner's figures would land in
    // another's. Providers without a stored name live in memory only.
    if (!name || snapshot?.userId !== accounts.getActiveAppSession().dataOwnerId) return
    if (!known) await snapshot.client.exec('DELETE FROM account_usage_snapshots WHERE agent_kind = ?', [name])
    else {
      const sql = 'INSERT OR REPLACE INTO account_usage_snapshots (agent_kind, snapshot) VALUES (?, ?)'
      await snapshot.client.exec(sql, [name, JSON.stringify(known)])
    }
  }

  function note(providerId: string, { windows, isComplete }: UsageReport): void {
    // An empty partial report says nothing and is ignored, while an empty complete one replaces
    // the known windows with none.
    if (!windows.length && !isComplete) return
    const before = isComplete ? [] : (current().get(providerId)?.windows ?? [])
    // A partial report replaces windows by id and keeps the rest: with a and b known, a report of
    // b alone gives the old a followed by the new b.
    const kept = before.filter(({ id }) => !windows.some((window) => window.id === id))
    const account = logins.get(providerId)
    change(providerId, { windows: [...kept, ...windows], updatedAtMs: now(), ...(account && { account }) })
  }

  async function refresh(providerId: string): Promise<void> {
    const { updatedAtMs = 0 } = current().get(providerId) ?? {}
    // One that has no answer is not asked each time, either.
    if (now() - Math.max(updatedAtMs, askedAt.get(providerId) ?? 0) < FRESH_MS) return
    // Set before the question goes out, so that a failure or a null answer also counts as asked.
    askedAt.set(providerId, now())
    const login = logins.get(providerId)
    const known = current()
    try {
      const report = await ask(providerId)
      // The owner or the login may have changed during the wait. A change of owner shows as a
      // different map object, a change of login as a different mark; in both cases the answer is
      // dropped.
      if (report && known === current() && login === logins.get(providerId)) note(providerId, report)
    } catch (error) {
      log.info('nobody says what is left of a subscription', { providerId, error: errorText(error) })
    }
  }

  const requireProvider = (value: unknown) => {
    const id = requireString(value, 'provider id')
    return isProviderId(id) ? id : ''
  }
  const stopServing = router.serve(channels, {
    getSubscription: (_caller, id) => read(requireProvider(id)),
    async refreshSubscription(_caller, id) {
      const providerId = requireProvider(id)
      // Simultaneous calls share one question. The cleanup in finally runs as a later microtask,
      // so it comes after the set below even when refresh returns early.
      const running = asking.get(providerId) ?? refresh(providerId).finally(() => asking.delete(providerId))
      asking.set(providerId, running)
      await running
      return read(providerId)
    },
  })

  return {
    note,
    noteLogin(providerId, account) {
      const mark = account?.email && createHash('sha256').update(account.email).digest('hex').slice(0, 16)
      askedAt.delete(providerId)
      // An account without an email leaves the earlier mark and the known figures as they are;
      // only a null account removes them.
      if (mark) logins.set(providerId, mark)
      else if (!account) logins.delete(providerId)
      const known = current().get(providerId)
      // Both marks are needed to tell two logins apart, so figures noted without a mark are kept.
      const isOther = mark && known?.account && known.account !== mark
      if (known && (!account || isOther)) change(providerId, undefined)
    },
    noteOtherLogin(providerId) {
      askedAt.delete(providerId)
      // A random id matches no stored mark, so load passes over marked figures and a running
      // refresh discards its answer.
      logins.set(providerId, randomUUID())
      if (current().has(providerId)) change(providerId, undefined)
    },
    limitEnd(providerId, model) {
      const usage = read(providerId)
      return usage && usageLimitEnd(usage, model, now())
    },
    usedPercent(providerId, model) {
      const usage = read(providerId)
      return usage ? windowsOfModel(usage, model, now())[0]?.usedPercent : undefined
    },
    async load(scope) {
      const snapshot = localDb.getCurrentDbClientSnapshot()
      const rows = await snapshot?.client.query<{ agent_kind: string; snapshot: string }>(
        'SELECT agent_kind, snapshot FROM account_usage_snapshots',
      )
      // The rows were read while the owner could still change; without this check they could enter
      // the next owner's map.
      if (!accounts.isOwnerScopeCurrent(scope)) return
      for (const [providerId, name] of Object.entries(STORED_AS)) {
        const stored = parseKnown(rows?.find(({ agent_kind }) => agent_kind === name)?.snapshot)
        const login = logins.get(providerId)
        const isOther = login && stored?.account && stored.account !== login
        // A report that arrived during the query is newer than the row and wins. Setting the map
        // directly avoids a push and a needless write back.
        if (stored && !isOther && !current().has(providerId)) current().set(providerId, stored)
      }
    },
    dispose: () => stopServing(),
  }
}

function parseKnown(text: string | undefined): Known | undefined {
  const { windows, updatedAtMs, account } = parseJsonRecord(text) ?? {}
  if (!Array.isArray(windows) || typeof updatedAtMs !== 'number') return undefined
  // Drops single malformed windows and keeps the others. NaN, for example, becomes null in JSON
  // and fails the number check. Other fields are not checked, so the cast below takes them on
  // trust.
  const sound = windows.filter((one) => isRecord(one) && typeof one.id === 'string' && Number.isFinite(one.usedPercent))
  return { windows: sound as UsageWindow[], updatedAtMs, ...(typeof account === 'string' && { account }) }
}
