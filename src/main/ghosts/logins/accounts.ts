/*
 * Keeps the OAuth accounts that a user has for a plug-in and hands out access tokens that still
 * hold. Accounts live in the store, and changes to them go through one helper that writes first
 * and tells the listener afterwards. A token request returns the stored token while it is fresh
 * and otherwise renews it, with concurrent callers sharing one renewal. Signing in runs through
 * the browser, asks who the user is, and then adds or replaces an account. Each account remembers
 * the client it was made with, so a change of client makes it count as expired without touching
 * its record.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { GhostOauthDeclaration } from '@marnu/maker-shared/ghosts/manifest'
import type { GhostReauthSuggestion } from '@marnu/maker-shared/ghosts/setup'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { AskNamedHost, SecretAnswer } from '../network'
import type { InstalledGhost } from '../types'
import { MAX_ACCOUNTS, RECHECK_MS } from './limits'
import {
  fetchGhostOauthAvatar,
  fetchGhostOauthIdentity,
  LoginEndedError,
  type OauthClient,
  requestTokens,
  type TokenBundle,
} from './service'
import { type BrowserSignIn, signInWithBrowser } from './signIn'
import type { LoginStore, OauthAccount, OauthLogins } from './store'

export interface OauthAccountsDeps {
  readonly store: LoginStore
  readonly ask: AskNamedHost
  readonly openPage: (address: string) => Promise<unknown>
  readonly onChanged: (ghostKey: string) => void
  readonly log: Logger
  /** Ends with the owner. */
  readonly signal: AbortSignal
  /**
   * Pause before a second look for a token that another instance has stored; RECHECK_MS when left
   * out.
   */
  readonly recheckMs?: number
}

/**
 * Connected and expired add up to all accounts, and expiredByClient is a part of expired. Of three
 * accounts, one flagged as expired and one made with another client, the result is 1 connected, 2
 * expired, 1 expiredByClient.
 */
export interface OauthStatus {
  readonly clientConfigured: boolean
  readonly connected: number
  readonly expired: number
  /** Because the plug-in signs in as another program now. */
  readonly expiredByClient: number
}

export type OauthAccounts = ReturnType<typeof createOauthAccounts>

const refuse = (errorCode: string, message: string) => ({ ok: false, errorCode, message }) as const

export const oauthOf = ({ manifest }: InstalledGhost, secretKey: string): GhostOauthDeclaration | undefined =>
  manifest.network?.secrets?.find(({ key }) => key === secretKey)?.oauth

/** The program as which a plug-in signs in: that of the user's own, else the plug-in's. Brokers are for the app's makers. */
export function clientOf(oauth: GhostOauthDeclaration, { client }: Pick<OauthLogins, 'client'>): OauthClient | null {
  // Comes first, so a declared broker rules out even a client that the user has set.
  if (oauth.tokenBroker) return null
  if (client) return client
  const id = oauth.clientId?.trim()
  return id ? { id, secret: oauth.clientSecret ?? null } : null
}

/**
 * With no client at all the right side is undefined, so an account that carries a client id counts
 * as belonging to another.
 */
const isOfOtherClient = (account: OauthAccount, client: OauthClient | null) => account.clientId !== client?.id

/**
 * Doesn't look at expiresAt: an access token past its time can still be renewed, so that alone
 * doesn't make a login expired.
 */
export const isExpired = (account: OauthAccount, client: OauthClient | null) =>
  account.isExpired || isOfOtherClient(account, client)

/** Accounts of services that the user has signed in to for a plug-in. */
export function createOauthAccounts(deps: OauthAccountsDeps) {
  const { store, ask, openPage, onChanged, log, signal, recheckMs = RECHECK_MS } = deps
  // Renewals under way, by plug-in, key and account. Only these are held in memory.
  const refreshes = new Map<string, Promise<SecretAnswer>>()

  const accessOf = (ghost: InstalledGhost, until = signal) => ({
    ...{ ask, hosts: ghost.manifest.network?.hosts ?? [], signal: until },
  })

  async function change(ghostKey: string, secretKey: string, next: (logins: OauthLogins) => OauthLogins) {
    await store.changeLogins(ghostKey, secretKey, next)
    // Reached only when the store has taken the change, so a listener that reads again sees the
    // new state.
    onChanged(ghostKey)
  }

  // Patches by id within the current list. An account removed in the meantime matches nothing and
  // isn't brought back.
  const changeAccount = (ghostKey: string, secretKey: string, id: string, patch: Partial<OauthAccount>) =>
    change(ghostKey, secretKey, (logins) => ({
      ...logins,
      accounts: logins.accounts.map((account) => (account.id === id ? { ...account, ...patch } : account)),
    }))

  // Without an accountId the usual account is meant. The result is undefined when no account has
  // that id.
  const find = (ghost: InstalledGhost, secretKey: string, accountId?: string) => {
    const logins = store.loginsOf(ghost.key, secretKey)
    return logins.accounts.find(({ id }) => id === (accountId ?? logins.usualId))
  }

  // Refusals come back as answers, from the most lasting reason to the least: no OAuth declared, a
  // broker, no account, another client. Only then is the age of the token considered.
  async function freshToken(ghost: InstalledGhost, secretKey: string, accountId?: string): Promise<SecretAnswer> {
    const oauth = oauthOf(ghost, secretKey)
    if (!oauth) return refuse('NO_ACCOUNT', 'nobody signs in with this key')
    if (oauth.tokenBroker) return refuse('BROKER_FORBIDDEN', 'this plug-in may not use a token broker')
    const client = clientOf(oauth, store.loginsOf(ghost.key, secretKey))
    const account = find(ghost, secretKey, accountId)
    if (!account) return refuse('NO_ACCOUNT', 'the user has not signed in yet')
    if (!client || isOfOtherClient(account, client)) {
      return refuse('AUTH_EXPIRED', 'the plug-in signs in as another program now: the user has to sign in again')
    }
    // A null expiresAt means no known end. Otherwise the end must lie ahead: a token with
    // expiresAt 1000 is renewed when the clock reads 1000. An account flagged as expired is tried
    // again too, if it has a refresh token.
    const isFresh = !account.isExpired && (account.expiresAt === null || account.expiresAt > Date.now())
    if (isFresh) return { ok: true, value: account.accessToken }
    const key = [ghost.key, secretKey, account.id].join('\n')
    const running = refreshes.get(key)
    if (running) return running
    // Nothing is awaited between the lookup and the set, so two callers can't both start a renewal
    // and send the same refresh token twice. The finally callback runs later than the set, and
    // afterwards a new call may try again, even after a failure.
    const refresh = refreshToken(ghost, secretKey, oauth, client, account).finally(() => refreshes.delete(key))
    refreshes.set(key, refresh)
    return refresh
  }

  async function refreshToken(
    ghost: InstalledGhost,
    secretKey: string,
    oauth: GhostOauthDeclaration,
    client: OauthClient,
    account: OauthAccount,
  ): Promise<SecretAnswer> {
    const { id, refreshToken: sent } = account
    const ended = refuse('AUTH_EXPIRED', 'the login has run out: the user has to sign in again')
    if (!sent) {
      // Written only the first time; later calls would otherwise store the same flag and notify
      // listeners on every request.
      if (!account.isExpired) await changeAccount(ghost.key, secretKey, id, { isExpired: true })
      return ended
    }
    try {
      const fields = { grant_type: 'refresh_token', refresh_token: sent }
      const tokens = await requestTokens(accessOf(ghost), oauth, client, fields)
      const { accessToken, refreshToken, expiresAt } = tokens
      // The user may have signed out, or in again, meanwhile.
      const now = find(ghost, secretKey, id)
      // The refresh token serves as a version mark. If it differs now, a newer login is in place:
      // its access token is returned and the tokens just fetched are dropped, so they don't
      // overwrite it. If the account is gone, the login has ended.
      if (now?.refreshToken !== sent) return now ? { ok: true, value: now.accessToken } : ended
      await changeAccount(ghost.key, secretKey, id, { accessToken, refreshToken, expiresAt, isExpired: false })
      return { ok: true, value: accessToken }
    } catch (error) {
      log.warn('a login of a plug-in could not be renewed', { ghostKey: ghost.key, secretKey, error: errorText(error) })
      // Only LoginEndedError is taken as the end of the login. After any other failure the account
      // stays as it is, so a later call can renew it.
      if (!(error instanceof LoginEndedError)) {
        return refuse('REFRESH_FAILED', 'the login could not be renewed for the moment')
      }
      const rotated = await readRotated(ghost, secretKey, id, sent)
      if (rotated) return { ok: true, value: rotated.accessToken }
      // Flagged only after both looks for a successor found none, and only while the store reports
      // itself current.
      if (store.isCurrent()) await changeAccount(ghost.key, secretKey, id, { isExpired: true })
      return ended
    }
  }

  /** Another instance of the app may have used this refresh token first: then its successor is stored, or will be at once. */
  async function readRotated(ghost: InstalledGhost, secretKey: string, id: string, sent: string) {
    const readNewer = () => {
      const account = find(ghost, secretKey, id)
      return account && account.refreshToken !== sent ? account : undefined
    }
    const newer = readNewer()
    if (newer) return newer
    // Ending the owner's signal rejects this wait. The caller is already in its catch block, so
    // the rejection goes on to whoever asked for the token.
    await wait(recheckMs, undefined, { signal })
    return readNewer()
  }

  // Finds a name and picture for a new login. The name is the display name, else the label, else
  // the identity that came with the tokens; without a declared identity no request is made for
  // either.
  async function describe(
    ghost: InstalledGhost,
    oauth: GhostOauthDeclaration,
    tokens: TokenBundle,
    until: AbortSignal,
  ) {
    const access = accessOf(ghost, until)
    const known = oauth.identity && (await fetchGhostOauthIdentity(access, oauth.identity, tokens.accessToken))
    const avatar = known?.avatarUrl ? await fetchGhostOauthAvatar(access, known.avatarUrl) : null
    return { label: known?.display ?? known?.label ?? tokens.identity, avatarDataUrl: avatar }
  }

  return {
    freshToken,

    statusOf(ghost: InstalledGhost, secretKey: string): OauthStatus {
      const oauth = oauthOf(ghost, secretKey)
      const logins = store.loginsOf(ghost.key, secretKey)
      const client = oauth ? clientOf(oauth, logins) : null
      const expired = logins.accounts.filter((account) => isExpired(account, client))
      return {
        clientConfigured: client !== null,
        connected: logins.accounts.length - expired.length,
        expired: expired.length,
        expiredByClient: expired.filter((account) => isOfOtherClient(account, client)).length,
      }
    },

    async signIn(ghost: InstalledGhost, secretKey: string, until: AbortSignal): Promise<void> {
      const oauth = oauthOf(ghost, secretKey)
      const client = oauth && clientOf(oauth, store.loginsOf(ghost.key, secretKey))
      if (!oauth || !client) throw new Error('the plug-in does not say as which program it signs in')
      const wanted: BrowserSignIn = { oauth, client, openPage, signal: until }
      const tokens = await signInWithBrowser(wanted, (fields) =>
        requestTokens(accessOf(ghost, until), oauth, client, fields),
      )
      const { label, avatarDataUrl } = await describe(ghost, oauth, tokens, until)
      const { accessToken, refreshToken, expiresAt } = tokens
      await change(ghost.key, secretKey, (logins) => {
        // Checked inside the change, at the last moment before storing: a sign-in cancelled while
        // the identity was being fetched throws here and leaves the accounts as they were.
        until.throwIfAborted()
        // Who signs in again means the same account; without a name, the one that has run out.
        const former = logins.accounts.find((one) => (label ? one.label === label : isExpired(one, client)))
        const account = {
          ...{ id: former?.id ?? randomUUID(), label, avatarDataUrl, clientId: client.id },
          ...{ accessToken, refreshToken, expiresAt, isExpired: false, insufficientScopes: [] },
        }
        const others = logins.accounts.filter((one) => one !== former)
        // Counts the accounts besides the one being replaced, so signing in again works with a
        // full list: with a limit of 5 and 5 stored, a known label leaves 4 others, while a new
        // one leaves 5 and is refused.
        if (others.length >= MAX_ACCOUNTS) throw new Error(`at most ${MAX_ACCOUNTS} accounts`)
        // A replaced account keeps its id and its place in the list; a new one goes to the end.
        // Either becomes the usual one.
        const accounts = former ? logins.accounts.map((one) => (one === former ? account : one)) : [...others, account]
        return { ...logins, accounts, usualId: account.id }
      })
    },

    disconnect: (ghostKey: string, secretKey: string, accountId: string) =>
      change(ghostKey, secretKey, (logins) => ({
        ...logins,
        accounts: logins.accounts.filter(({ id }) => id !== accountId),
      })),

    setUsual: (ghostKey: string, secretKey: string, accountId: string) =>
      change(ghostKey, secretKey, (logins) => ({ ...logins, usualId: accountId })),

    // Accounts are left in place. Those made with another client count as expired from now on, and
    // count again if that client is set back. Null returns to the client of the manifest.
    setClient: (ghostKey: string, secretKey: string, client: OauthClient | null) =>
      change(ghostKey, secretKey, (logins) => ({ ...logins, client })),

    /** What a service has refused for want of rights. Only rights that the manifest names count. */
    async reportInsufficientScopes(ghost: InstalledGhost, secretKey: string, reported: readonly string[]) {
      const account = find(ghost, secretKey)
      if (!account) return false
      const declared = oauthOf(ghost, secretKey)?.scopes ?? []
      const before = account.insufficientScopes
      // Builds on what was known and drops scopes no longer declared. With a, b and c declared, a
      // known and b and x reported, the result is a and b, which is stored; the same report again
      // gives 'unchanged' and no write.
      const missing = declared.filter((scope) => before.includes(scope) || reported.includes(scope))
      if (missing.length === before.length && missing.every((scope) => before.includes(scope))) return 'unchanged'
      await changeAccount(ghost.key, secretKey, account.id, { insufficientScopes: missing })
      return 'stored'
    },

    // Looks at the usual account of each key, in manifest order, and stops at the first that lacks
    // scopes.
    findReauthSuggest(ghost: InstalledGhost): Omit<GhostReauthSuggestion, 'item'> | undefined {
      for (const { key, oauth } of ghost.manifest.network?.secrets ?? []) {
        const missingScopes = (oauth && find(ghost, key)?.insufficientScopes) ?? []
        if (missingScopes.length) return { ghostKey: ghost.key, secretKey: key, missingScopes }
      }
      return undefined
    },
  }
}
