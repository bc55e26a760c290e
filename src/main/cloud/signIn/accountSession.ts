import type { AccountRealm } from '@marnu/maker-shared/channels'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import type { AuthApiError } from '../../accounts'
import type { Clock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { ResourcePair } from '../accountService/answers'
import { RetryLaterError } from '../accountService/client'
import type { AccessToken, AccessTokens } from '../serverApi'
import type { AccountMetadata } from '../vault/records'
import { bindResourcePairToSavedAccount, replaceResourceSessionIfCurrent } from '../vault/rotation'
import type { VaultFiles } from '../vault/vaultFiles'
import type { ClientFor, Passports } from './passports'
import { AuthRefreshBackoff, isCurable, isFinalRefusal, resolveRefreshFailureAction } from './refreshFailure'

const LONGEST_TIMER_MS = 2_147_483_647
const SHORTEST_LIFE_MS = 30_000

export interface SignedInAccount {
  readonly accountKey: string
  readonly realm: AccountRealm
  readonly metadata: AccountMetadata
}

export interface Refusal {
  readonly account: SignedInAccount
  readonly reason: string
  readonly rejectedRefreshTokens: readonly string[]
}

export interface AccountSessionOptions {
  readonly files: VaultFiles
  readonly passports: Passports
  readonly clientFor: ClientFor
  /** What the vault holds as the active refresh token has changed. */
  readonly onRotated: (refreshToken: string, realm: AccountRealm) => void
  readonly onChanged: () => void
  /** The service has confirmed this sign-in for the first time. */
  readonly onVerified: (account: SignedInAccount) => void
  /** The service has ended the sign-in for good. */
  readonly onRefused: (refusal: Refusal) => void
  readonly clock: Clock
  readonly log: Logger
}

export interface AccountSession {
  current(): SignedInAccount | null
  /** The service has refused the account; its data is still open. */
  isRefused(): boolean
  /** Changes with every sign-in and sign-out. */
  epoch(): number
  readonly tokens: AccessTokens
  /** Without an access token the account counts at once, and one is fetched behind that. */
  begin(account: SignedInAccount, refreshToken: string, pair?: ResourcePair): void
  /** Renews what the vault keeps of an account that isn't in use. Fails where the service refuses it or isn't reached. */
  renewKept(account: SignedInAccount, refreshToken: string): Promise<ResourcePair>
  /** The service tells something new of who it is: a name, a picture. */
  describe(metadata: AccountMetadata): void
  end(): void
}

interface Active {
  account: SignedInAccount
  refreshToken: string
  /** What the vault held last as far as this process knows; only that may be replaced there. */
  storedRefreshToken: string
  accessToken: string | null
  isVerified: boolean
  isRefused: boolean
}

/** The sign-in of this run: who it is, and a token that is kept fresh. */
export function createAccountSession(options: AccountSessionOptions): AccountSession {
  const { files, passports, clientFor, clock, log } = options
  const backoff = new AuthRefreshBackoff(clock.now)
  /** Whoever switches away and back finds a refresh of before under way, with a token that is good for one use. */
  const inOrder = createKeyedQueue()
  let epoch = 0
  let active: Active | null = null
  let refreshing: { readonly epoch: number; readonly done: Promise<string | null> } | undefined
  let cancelTimer = () => {}

  function refresh(of: number): Promise<string | null> {
    if (of !== epoch || !active || active.isRefused || backoff.remaining(of) > 0) return Promise.resolve(null)
    if (refreshing?.epoch === of) return refreshing.done
    const done = refreshNow(of, active).finally(() => {
      if (refreshing?.done === done) refreshing = undefined
    })
    refreshing = { epoch: of, done }
    return done
  }

  async function refreshNow(of: number, session: Active): Promise<string | null> {
    const rejected: string[] = []
    try {
      const pair = await renew(session, rejected)
      // Who signed in meanwhile has tokens of their own.
      if (of !== epoch) return null
      use(session, pair)
      return pair.accessToken
    } catch (error) {
      if (of !== epoch) return null
      if (isFinalRefusal(error)) refuse((error as AuthApiError).code, rejected)
      else retryLater(of, error)
      return null
    }
  }

  const renew = (session: Active, rejected: string[]): Promise<ResourcePair> =>
    inOrder(session.account.accountKey, async () => {
      followVault(session)
      const fetched = await fetchPair(session, rejected)
      await keep(session, fetched)
      return fetched
    })

  /** Another instance, or an earlier stay of the same account, may have used the token at hand and stored the next one. */
  function followVault(session: Active): void {
    const stored = files.readVault()?.resources[session.account.accountKey]?.refreshToken
    if (stored === undefined || stored === session.storedRefreshToken) return
    session.refreshToken = stored
    session.storedRefreshToken = stored
  }

  /** By the token at hand, else by one that another instance has stored, else by the person's own sign-in. */
  async function fetchPair(session: Active, rejected: string[]): Promise<ResourcePair> {
    const { realm, metadata, accountKey } = session.account
    const client = await clientFor(realm)
    for (let token = session.refreshToken; ; ) {
      try {
        return bindResourcePairToSavedAccount(await client.refreshResource(token), realm, metadata)
      } catch (error) {
        rejected.push(token)
        const action = resolveRefreshFailureAction(error, () => {
          const stored = files.readVault()?.resources[accountKey]?.refreshToken
          if (stored === undefined) return undefined
          // It is tried now or was refused already: either way what comes next may replace it.
          session.storedRefreshToken = stored
          return rejected.includes(stored) ? undefined : stored
        })
        if (action.kind === 'replacement-retry') token = action.refreshToken
        else if (isCurable(error)) return reopen(session.account, error)
        else throw error
      }
    }
  }

  async function reopen({ realm, metadata }: SignedInAccount, refusal: unknown): Promise<ResourcePair> {
    try {
      return await passports.openSession(realm, metadata)
    } catch (error) {
      const isOver = isFinalRefusal(error) || (error as { code?: unknown }).code === 'ACCOUNT_REAUTH_REQUIRED'
      throw isOver ? refusal : error
    }
  }

  async function keep(session: Active, pair: ResourcePair): Promise<void> {
    const { accountKey, realm, metadata } = session.account
    try {
      const result = await replaceResourceSessionIfCurrent(files, {
        accountKey,
        expectedRefreshToken: session.storedRefreshToken,
        pair,
        realm,
        passportId: metadata.passportId,
      })
      if (result === 'stored') session.storedRefreshToken = pair.refreshToken
      else log.info('another sign-in to this account is stored, and stays', { result })
    } catch (error) {
      // It is good for this run, and the next refresh stores its own.
      log.warn('a refreshed sign-in could not be stored', { error: errorText(error) })
    }
  }

  function use(session: Active, pair: ResourcePair): void {
    session.refreshToken = pair.refreshToken
    session.accessToken = pair.accessToken
    backoff.clear()
    options.onRotated(session.storedRefreshToken, session.account.realm)
    wait(epoch, Math.max(SHORTEST_LIFE_MS, pair.expiresIn * 800))
    options.onChanged()
    if (!session.isVerified) options.onVerified(session.account)
    session.isVerified = true
  }

  function retryLater(of: number, error: unknown): void {
    const delay = backoff.defer(of, error instanceof RetryLaterError ? error.retryAt : undefined)
    log.warn('the sign-in could not be refreshed yet', { error: errorText(error), delay })
    wait(of, delay)
  }

  function wait(of: number, delay: number): void {
    cancelTimer()
    const slice = Math.min(delay, LONGEST_TIMER_MS)
    cancelTimer = clock.setTimer(() => {
      if (of !== epoch) return
      const left = Math.max(delay - slice, backoff.remaining(of))
      if (left > 0) wait(of, left)
      else void refresh(of)
    }, slice)
  }

  function refuse(reason: string, rejectedRefreshTokens: readonly string[]): void {
    if (!active || active.isRefused) return
    active.isRefused = true
    active.accessToken = null
    cancelTimer()
    options.onChanged()
    options.onRefused({ account: active.account, reason, rejectedRefreshTokens })
  }

  function tokenOf(of: number, session: Active, value: string): AccessToken {
    return {
      value,
      async renew() {
        if (of !== epoch) return null
        // Twenty requests can have been refused with the same token, and one of them has renewed it already.
        if (session.accessToken !== null && session.accessToken !== value) return session.accessToken
        return refresh(of)
      },
    }
  }

  function replace(next: Active | null): void {
    epoch++
    cancelTimer()
    backoff.clear()
    active = next
  }

  const currentToken = () => (active?.accessToken ? tokenOf(epoch, active, active.accessToken) : null)

  return {
    current: () => active?.account ?? null,
    isRefused: () => active?.isRefused ?? false,
    epoch: () => epoch,
    tokens: {
      current: currentToken,
      async ready() {
        if (active && !active.accessToken) await refresh(epoch)
        return currentToken()
      },
      invalidate: (reason) => refuse(reason, active ? [active.refreshToken, active.storedRefreshToken] : []),
    },
    begin(account, refreshToken, pair) {
      replace(withoutAccess(account, refreshToken))
      if (pair && active) use(active, pair)
      else {
        options.onRotated(refreshToken, account.realm)
        options.onChanged()
        void refresh(epoch)
      }
    },
    renewKept: (account, refreshToken) => renew(withoutAccess(account, refreshToken), []),
    describe(metadata) {
      if (!active || JSON.stringify(active.account.metadata) === JSON.stringify(metadata)) return
      active.account = { ...active.account, metadata }
      options.onChanged()
    },
    end() {
      replace(null)
      options.onChanged()
    },
  }
}

const withoutAccess = (account: SignedInAccount, refreshToken: string): Active => ({
  ...{ account, refreshToken, storedRefreshToken: refreshToken },
  ...{ accessToken: null, isVerified: false, isRefused: false },
})
