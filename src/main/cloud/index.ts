/*
 * Builds the accounts side of the app from its parts and joins them in createCloud. Requests from
 * the pages come in through router.serve, are checked here and go on to the login flow, the saved
 * accounts or the account changes. Those work on one session and one set of vault files. When
 * something changes, announce reads the whole state afresh and sends it to the pages and to the
 * listeners in this process. Session and account changes need each other, so the earlier one
 * reaches the later one only through functions that run after createCloud has built both.
 */
import { type AccountRealm, type AuthState, accountChannels, type SavedAccountList } from '@marnu/maker-shared/channels'
import { createHook, type Hook } from '@marnu/maker-shared/hook'
import type { Shell, Unsubscribe } from '../../shell/types'
import { type Accounts, AuthApiError } from '../accounts'
import { requireString } from '../foundation/arguments'
import { systemClock } from '../foundation/clock'
import { errorText } from '../foundation/errorCode'
import type { HostTexts } from '../foundation/hostTexts'
import { Listeners } from '../foundation/listeners'
import { createLogger } from '../foundation/logger'
import type { Network } from '../foundation/network'
import type { Router } from '../foundation/router'
import type { LoadCodec } from '../media'
import { createAccountChanges } from './accountChanges'
import { throwAuthAccountIpcError } from './accountErrors'
import { MarnuAuthClient } from './accountService/client'
import { createAddressDialog } from './addressDialog'
import { readAuthState } from './authState'
import { maybeEnableBetaDefaultForEligibleUser, type UpdateChannel } from './betaDefault'
import { createCanaryFlag } from './canaryFlag'
import { forgetAccountDeletion, requestAccountDeletionChallenge } from './deletionReceipt'
import { createDeviceId } from './deviceId'
import { readLoginAction } from './loginActions'
import { serveProfile } from './profile'
import { serveAvatarUpload } from './profile/avatarUpload'
import { createSavedAccounts, profileOf } from './savedAccounts'
import { type AccessTokens, createServerApi, type ServerApiFetch } from './serverApi'
import { createAccountSession } from './signIn/accountSession'
import { createLoginFlow } from './signIn/loginFlow'
import type { ChangeOwner } from './signIn/ownerChange'
import { createPassports } from './signIn/passports'
import { vaultLockPath } from './storedOwner'
import { createPersistedSession } from './vault/persistedSession'
import { createVaultFiles } from './vault/vaultFiles'

export type { UpdateChannel } from './betaDefault'
export { type AccessTokens, ServerApiError, type ServerApiFetch, type ServerApiOptions } from './serverApi'
export type { ChangeOwner, NextOwner, OwnerChangeRequest } from './signIn/ownerChange'
export { readStoredOwner } from './storedOwner'

/**
 * Each dependency is narrowed to the members used here, so a caller or a test needs to supply no
 * more than these.
 */
export interface CloudOptions {
  readonly shell: Pick<Shell, 'dialogs' | 'opener' | 'clipboard' | 'paths' | 'windows'>
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly accounts: Accounts
  readonly network: Network
  readonly texts: Pick<HostTexts, 't' | 'getResolvedMainLocale'>
  readonly userDataDir: string
  /** For the user's own picture. */
  readonly loadCodec: LoadCodec
  /** Whom users may write to about a bill. */
  readonly billingSupportEmail?: string | null
  /** A second instance on the same user data, which may look at the accounts and change none. */
  readonly passive?: boolean
}

export interface Cloud {
  /** Asks a service of the cloud in the name of whoever is signed in. */
  readonly serverApiFetch: ServerApiFetch
  /** Opens the data of the stored sign-in, which is verified behind that. Later calls only answer the state. */
  initialize(): Promise<AuthState>
  getAuthState(): AuthState
  onAuthStateChange(listener: (state: AuthState) => void): Unsubscribe
  getAccessToken(): string | undefined
  /** For connections that stay open. */
  readonly tokens: Pick<AccessTokens, 'ready'>
  /** The page on which whoever signs in shows to be human. */
  captchaAddress(): Promise<string>
  /**
   * Undefined while the session has no account, just as with the access token.
   */
  getActiveAuthRealm(): AccountRealm | undefined
  /** Ends the sign-in because the service has said that it is over. */
  invalidateSession(reason: string): void
  /** Supplied by whoever can exchange the data of one owner for that of another; without it nobody can sign in. */
  readonly changeOwner: Hook<ChangeOwner>
  /** Supplied by the updates: some accounts follow the beta channel unless they choose otherwise. */
  readonly updateChannel: Hook<() => UpdateChannel | null>
  /** Supplied by whoever keeps something of an account on this computer that goes when it signs out. */
  readonly removeCopies: Hook<(accountKey: string) => Promise<void>>
  dispose(): void
}

/** The accounts with the company's cloud, and the way to its services. Loaded only where the app knows its addresses. */
export function createCloud(options: CloudOptions): Cloud {
  // The passive flag goes on to the vault files, the saved accounts and the account changes, and
  // is checked here for the mirror and for mutationAllowed. A new part that writes account data
  // has to be given it too.
  const { shell, router, accounts, network, texts, userDataDir, loadCodec, passive = false } = options
  const { billingSupportEmail = null } = options
  const log = createLogger('cloud')
  const { secrets } = accounts
  const realms = network.getClientEndpointRealmConfig()
  const deviceId = createDeviceId(userDataDir)
  const listeners = new Listeners<[AuthState]>('auth state', log)
  // Until somebody supplies the hooks, their defaults answer: no exchange of owners, no update
  // channel, and no copies to remove.
  const changeOwner = createHook<ChangeOwner>(async () => 'not-available')
  const updateChannel = createHook<() => UpdateChannel | null>(() => null)
  const removeCopies = createHook<(accountKey: string) => Promise<void>>(async () => {})

  // Both ways of having no address, a failed lookup and an answer without one, end in the same
  // AuthApiError with status 0, so callers have one kind of error to deal with.
  async function clientFor(region: AccountRealm): Promise<MarnuAuthClient> {
    const { authApiBaseUrl: baseUrl } = await network.loadClientEndpointsForRealm(region).catch((error) => {
      throw new AuthApiError('AUTH_SERVICE_UNAVAILABLE', 0, errorText(error))
    })
    if (!baseUrl) throw new AuthApiError('AUTH_SERVICE_UNAVAILABLE', 0, `No account service in ${region}`)
    // Each call makes a new client, so a language changed in the meantime counts from the next
    // call on.
    const locale = texts.getResolvedMainLocale()
    return new MarnuAuthClient({
      ...{ baseUrl, region, locale, deviceId: deviceId(), clientType: 'desktop' },
      fetch: network.fetch,
    })
  }

  const files = createVaultFiles({
    secrets,
    passive,
    log,
    lockPath: vaultLockPath(userDataDir),
    now: Date.now,
  })
  const persisted = createPersistedSession({ secrets, files, buildRealm: realms.buildRealm, log })
  const passports = createPassports(files, clientFor)
  const canary = createCanaryFlag(userDataDir, log)

  // The variable changes is declared further down. Naming it inside an arrow function is fine,
  // because it is read only when the callback runs; passing changes.expireRuntimeAuth directly
  // would throw a ReferenceError here.
  const session = createAccountSession({
    ...{ files, passports, clientFor, clock: systemClock, log },
    // A passive instance uses the session but does not mirror a rotated refresh token.
    onRotated: (refreshToken, realm) => !passive && persisted.mirror(refreshToken, realm),
    onChanged: () => void announce(),
    onVerified: ({ accountKey }) => void followFlags(accountKey),
    onRefused: (refusal) => void changes.expireRuntimeAuth(refusal),
  })
  // Takes its tokens from the session, which therefore has to exist before it.
  const serverApiFetch = createServerApi({ fetch: network.fetch, tokens: session.tokens, log })
  // An account counts as current only while the app session is in cloud mode and the session has
  // an account; otherwise the key is null and no saved account is taken for the open one. The key
  // is a function because both can change between two lists.
  const saved = createSavedAccounts({
    ...{ files, passports, clientFor, passive, now: Date.now, log, renewKept: session.renewKept },
    // Whose data could not be opened may try again.
    currentKey: () => (accounts.getActiveAppSession().mode === 'cloud' && session.current()?.accountKey) || null,
    // The token is handed in with its realm, because the account that is logged out need not be
    // the one the session holds now.
    logOutAtService: async (realm, token) => {
      const { authApiBaseUrl: baseUrl = '' } = await network.loadClientEndpointsForRealm(realm)
      const body = { deviceId: deviceId() }
      return serverApiFetch('/api/auth/logout', { method: 'POST', body, baseUrl, token, skipAutoRefresh: true })
    },
  })

  // Runs after a sign-in is verified, without anybody waiting for it. The epoch is noted at the
  // start, and isCurrent turns false as soon as the session has another one, so the steps that are
  // given it can tell that their answer belongs to an earlier sign-in.
  async function followFlags(accountKey: string): Promise<void> {
    const epoch = session.epoch()
    const isCurrent = () => session.epoch() === epoch
    const baseUrl = () => network.getClientEndpoint('oauthBrokerApiBaseUrl')
    const fetchFlags = () => serverApiFetch('/api/user/feature-flags', { baseUrl })
    const found = await canary.sync(accountKey, { isCurrent, fetchFlags })
    // The state contains the canary flag, so a synced one has to be announced for pages and
    // listeners to see it.
    if (found?.kind === 'synced') announce()
    // Without the flag for beta, or with no channel supplied, the user's update channel is left
    // alone.
    const channel = found?.defaultEnableBeta ? updateChannel.call() : null
    if (!channel) return
    // A failure turns into its text and is logged in place of the result, so this step cannot make
    // the promise reject.
    const beta = await maybeEnableBetaDefaultForEligibleUser(channel, isCurrent).catch(errorText)
    log.info('beta channel by default', { beta })
  }

  function getAuthState(): AuthState {
    // With nobody signed in there is no key, and both questions that depend on one are answered
    // with false without being asked.
    const accountKey = session.current()?.accountKey
    return readAuthState({
      ...{ accounts, session, deviceId: deviceId() },
      isCanary: accountKey !== undefined && canary.read(accountKey),
      isOpening: changes.isOpening(),
      hasSignInEnded: changes.hasSignInEnded(),
      accountDeletionRestored: accountKey !== undefined && changes.hasRestoredDeletion(accountKey),
    })
  }

  // The state is read once, so pages and listeners get the same one even if it changes between the
  // two calls.
  function announce(): void {
    const state = getAuthState()
    router.push(accountChannels.account.onStateChanged, state)
    listeners.call(state)
  }

  // Owns the moves from one account to another: restoring, signing in, switching, logging out and
  // working locally all go through this one object.
  const changes = createAccountChanges({
    ...{ files, persisted, saved, session, passive, log },
    changeOwner: changeOwner.call,
    onChanged: announce,
    onDeletionRestored: (accountKey) => forgetAccountDeletion(secrets, accountKey),
    // When copies cannot be removed, the rejection is logged and goes no further, so signing out
    // does not fail because of it.
    onSignOut: (accountKey) =>
      removeCopies
        .call(accountKey)
        .catch((error) => log.error('copies of an account stay', { error: errorText(error) })),
    setRealm: network.setActiveSessionRealm,
  })

  // A finished login is completed by changes.signIn, so this has to come after the account
  // changes.
  const login = createLoginFlow({
    ...{ clientFor, realms, complete: changes.signIn, log },
    browser: {
      openExternal: (address) => shell.opener.openExternal(address),
      // Looks the window up at the moment it is needed; if no window is labelled main, nothing
      // happens.
      comeToFront: () =>
        void shell.windows
          .all()
          .find(({ label }) => label === 'main')
          ?.focus(),
      log,
    },
    ensureAddresses: createAddressDialog({ shell, network, t: texts.t, log }),
    whenSettled: changes.whenSettled,
    canKeepCredentials: () => secrets.isCredentialEncryptionAvailable(),
    onChanged: (state) => router.push(accountChannels.account.login.onStateChanged, state),
  })

  // Calls that come while a restore is running wait for that same one, so two pages starting
  // together cause a single restore. It is cleared on success and on failure alike, so a later
  // call that still finds no account starts a new one.
  let restoring: Promise<void> | undefined
  async function initialize(): Promise<AuthState> {
    if (!session.current()) {
      restoring ??= changes.restore().finally(() => {
        restoring = undefined
      })
      await restoring
    }
    return getAuthState()
  }

  // A passive instance shows the same list but tells the page that it may not change it.
  const listOf = (found: SavedAccountList['accounts']): SavedAccountList => ({
    accounts: found,
    mutationAllowed: !passive,
  })
  // Turns account errors into errors for the page. It sees only the promise it is given: an
  // account key refused by keyOf throws before that and reaches the page as it is.
  const told = <T>(work: Promise<T>): Promise<T> => work.catch(throwAuthAccountIpcError)
  const keyOf = (value: unknown) => requireString(value, 'accountKey', { maxLength: 200 })
  const stopUploads = serveAvatarUpload({ router, network, serverApiFetch })
  const stop = router.serve(accountChannels, {
    account: {
      initialize,
      login: {
        getState: login.getLoginState,
        act: async (_, action) => login.act(readLoginAction(action)),
        // The two pages are offered together or not at all: if either address is missing, the
        // answer is null.
        getStatement() {
          const terms = network.getBuildClientEndpoint('termsPageUrl')
          const privacy = network.getBuildClientEndpoint('privacyPageUrl')
          return terms && privacy ? { terms, privacy } : null
        },
      },
      listSaved: async () => listOf(saved.list()),
      // Inside this handler accounts is the fresh list and hides the outer Accounts object. The
      // entry marked as current also updates the description the session holds, so that both show
      // the same profile.
      async syncSaved() {
        const accounts = await told(saved.syncSavedAccounts())
        const current = accounts.find(({ isCurrent }) => isCurrent)
        if (current) session.describe(profileOf(current))
        return listOf(accounts)
      },
      // The state is read after the switch has finished, so the page receives the outcome along
      // with the answer.
      switchTo: async (_, accountKey) => told(changes.switchTo(keyOf(accountKey)).then(getAuthState)),
      cancelSwitch: changes.cancelSwitch,
      logOut: async (_, accountKey) => told(changes.logOut(keyOf(accountKey)).then(getAuthState)),
      workLocally: () => told(changes.workLocally().then(getAuthState)),
      ...serveProfile({ shell, session, loadCodec, t: texts.t, billingSupportEmail }),
      requestDeletionChallenge: () => told(requestAccountDeletionChallenge({ session, clientFor, secrets })),
    },
  })

  return {
    serverApiFetch,
    initialize,
    getAuthState,
    onAuthStateChange: (listener) => listeners.add(listener),
    // The realm is asked for on each call, since it can change during a login. The leading slash
    // replaces the whole path of the base address: one ending in /api/v1 still leads to /captcha
    // on that host. Without a base address the promise rejects.
    async captchaAddress() {
      const { authApiBaseUrl } = await network.loadClientEndpointsForRealm(login.realm())
      return new URL('/captcha', authApiBaseUrl).href
    },
    getAccessToken: () => session.tokens.current()?.value,
    tokens: session.tokens,
    getActiveAuthRealm: () => session.current()?.realm,
    invalidateSession: (reason) => session.tokens.invalidate(reason),
    changeOwner,
    updateChannel,
    removeCopies,
    // The handlers go first, so no page can start anything while the rest is taken down. The
    // listeners go last, so whatever the steps before still announce reaches them.
    dispose() {
      stop()
      stopUploads()
      login.resetLoginFlowState()
      session.end()
      listeners.clear()
    },
  }
}
