/*
 * Runs the cloud part as a whole against a service started for each test, with real account files
 * in a folder of its own. Starting the app several times on the same folder plays successive runs,
 * and what one run stored is all that the next one knows. Tests set faults on the service, act
 * through the handlers that the cloud registers, and then look at the auth state, the files and
 * the requests received. Accounts can be opened only after a test has allowed it by setting how
 * the owner of the data changes.
 */
import fs from 'node:fs'
import path from 'node:path'
import type {
  AuthState,
  accountChannels,
  LoginAction,
  LoginAnswer,
  SavedAccountList,
} from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createAccounts, type SecretFiles } from '../accounts'
import { makeEncryption, makeUserData } from '../accounts/testAccounts'
import { closeLogging, configureLogging } from '../foundation/logger'
import { createNetwork } from '../foundation/network'
import { type ChangeOwner, createCloud, readStoredOwner } from '.'
import { startCloud, type TestCloud } from './testing'

const encryption = makeEncryption()
let service: TestCloud
let home: string

beforeEach(async () => {
  service = await startCloud({ realms: ['cn', 'global'] })
  home = makeUserData()
  // The logs go under the same folder, so the test that searches it for tokens reads them too.
  configureLogging({ logsDir: path.join(home, 'logs') })
})
afterEach(async () => {
  await closeLogging()
  await service.close()
})

type Call = (...args: unknown[]) => Promise<unknown>

/** The app's part of it all, on the files of `userDataDir`. The owner of the data changes as the app would do it. */
function startApp(userDataDir = home, watch = (secrets: SecretFiles) => secrets) {
  const real = createAccounts({ userDataDir, encryption })
  // What the watcher returns is laid over the real secrets, so a test can wrap single writers and
  // leave the rest as they are.
  const accounts = { ...real, secrets: { ...real.secrets, ...watch(real.secrets) } }
  accounts.commitActiveAppSession('local')
  const network = createNetwork({ userDataDir, env: {}, realmManifestBaseUrls: service.urls, buildRealm: 'global' })
  // Addresses meant for the browser are collected here, and the test decides whether and how to
  // visit them.
  const opened: string[] = []
  // Filled while the cloud is being created, when it registers its handlers; the check below fails
  // at once if that didn't happen.
  let served: { readonly account: Record<string, Call>; readonly login: Record<'getState' | 'act', Call> } | undefined
  const cloud = createCloud({
    ...{ accounts, network, userDataDir, loadCodec: async () => undefined },
    texts: { t: (key) => key, getResolvedMainLocale: () => 'en' },
    shell: {
      dialogs: { showMessageBox: async () => 2 } as never,
      ...{ clipboard: {} as never, paths: {} as never, windows: { all: () => [] } as never },
      opener: { openExternal: async (address: string) => void opened.push(address) } as never,
    },
    router: {
      push: () => {},
      serve: (_channels, handlers) => {
        const { account } = handlers as unknown as { account: Record<string, Call> }
        served = { account, login: account.login as never }
        return () => {}
      },
    },
  })
  // Several tests dispose the cloud themselves to play the end of a run, so disposing has to bear
  // a second call.
  onTestFinished(() => {
    cloud.dispose()
    network.dispose()
  })
  if (!served) throw new Error('nothing is served')
  const { account: call, login } = served
  // Plays the app's part in a change of owner: first the commit that came with the request, then
  // the session of the next owner. Only an account has an owner id; the other kinds are passed on
  // by name.
  const changeOwner: ChangeOwner = async ({ next, commit }) => {
    await commit()
    if (next.kind === 'account') accounts.commitActiveAppSession('cloud', next.ownerId)
    else accounts.commitActiveAppSession(next.kind)
    return 'done'
  }
  const act = (action: LoginAction) => login.act({}, action) as Promise<LoginAnswer>
  const getLogin = () => login.getState({}) as Promise<LoginAnswer>
  return {
    ...{ cloud, accounts, opened, act },
    // Tests pass their own function to hold the change back, watch it or spoil it. Without this
    // call a sign-in ends in ACCOUNTS_NOT_AVAILABLE.
    allowAccounts: (change = changeOwner) => cloud.changeOwner.set(change),
    changeOwner,
    getLogin,
    // Gives undefined for a name that isn't served, which is why a caller that handles the promise
    // directly writes a question mark first.
    ask: (name: keyof typeof accountChannels.account, ...args: unknown[]) => call[name]?.({}, ...args),
    /** With a code that was mailed. */
    async signIn(email: string): Promise<LoginAnswer> {
      await getLogin()
      await act({ type: 'request-code', kind: 'email', identifier: email })
      // The last mail is the one just asked for, so people who sign in one after another in a test
      // don't get each other's codes.
      return act({ type: 'verify-code', code: service.state.mailbox.at(-1)?.code ?? '' })
    },
  }
}

/**
 * A request that needs an access token. After the service has ended access, it is what sets off a
 * refresh.
 */
const flags = (cloud: ReturnType<typeof startApp>['cloud']) =>
  cloud.serverApiFetch('/api/user/feature-flags', { baseUrl: service.urls.global ?? '' })

// The only sign-in here without leave to open accounts. The code itself is right, so the refusal
// comes from the missing owner change.
test('until accounts can have data of their own nobody signs in, and nothing of the attempt stays', async () => {
  const app = startApp()
  expect(await app.signIn('ada@example.com')).toMatchObject({ success: false, code: 'ACCOUNTS_NOT_AVAILABLE' })
  expect(app.cloud.getAuthState()).toMatchObject({ mode: 'local', user: null, isAuthenticated: false })
  // The folder itself must be missing: an empty one would already be a trace of the attempt.
  expect(fs.existsSync(path.join(home, 'safe-storage'))).toBe(false)
})

test('a mailed code signs in; the next start opens the account without a network and asks for a token then', async () => {
  const first = startApp()
  first.allowAccounts()
  // Spaces and capitals around the address must not matter: the account is still named ada.
  expect(await first.signIn(' Ada@Example.com ')).toEqual({ success: true, state: { step: 'done' } })
  expect(first.cloud.getAuthState()).toMatchObject({ mode: 'cloud', isAuthenticated: true, user: { name: 'ada' } })
  const { accountKey } = first.cloud.getAuthState().user ?? {}
  first.cloud.dispose()

  // The refresh gets no answer in this run, so whatever the start returns must come from the
  // stored files.
  service.fail('/api/auth/refresh', { kind: 'hang' })
  const next = startApp()
  next.allowAccounts()
  expect(await next.cloud.initialize()).toMatchObject({ dataOwnerId: accountKey, user: { accountKey } })
  // The account is open while its token is still outstanding, so callers have to cope with an open
  // account that has none.
  expect(next.cloud.getAccessToken()).toBeUndefined()
  next.cloud.dispose()

  service.heal('/api/auth/refresh')
  const last = startApp()
  last.allowAccounts()
  await last.cloud.initialize()
  // The start doesn't wait for the token, hence the polling here.
  await vi.waitFor(() => expect(last.cloud.getAccessToken()).toBeDefined())
  await expect(flags(last.cloud)).resolves.toMatchObject({ data: {} })
})

test('until the next owner’s data is open, nobody is told that it is his', async () => {
  const app = startApp()
  let before: AuthState | undefined
  app.allowAccounts(async (request) => {
    const done = await app.changeOwner(request)
    // Looks at the one moment that matters: the data has changed hands, but the change hasn't yet
    // reported that it is done. A state read now must still say that it is pending.
    before = app.cloud.getAuthState()
    return done
  })
  await app.signIn('ada@example.com')
  expect(before).toMatchObject({ ownerBoundaryPending: true })
  expect(app.cloud.getAuthState()).toMatchObject({ ownerBoundaryPending: false, isAuthenticated: true })
})

test('tokens stand in no log and in no plain file', async () => {
  const app = startApp()
  app.allowAccounts()
  await app.signIn('ada@example.com')
  // Forces a refresh, so that the tokens it brings are among those searched for as well.
  service.state.endAccess()
  await flags(app.cloud)
  // The second round ends in a refusal, which takes the code through its error paths, where a
  // careless log line would be likeliest.
  service.fail('/api/auth/refresh', { kind: 'status', status: 401, code: 'SESSION_REVOKED' })
  service.state.endAccess()
  await expect(flags(app.cloud)).rejects.toMatchObject({ code: 'UNAUTHORIZED', statusCode: 401 })
  await closeLogging()
  // The bare word Bearer catches a whole header written to a log, even if its token isn't in the
  // list.
  const secrets = [...service.state.grants.keys(), 'Bearer ', ...service.state.mailbox.map(({ code }) => code)]
  for (const { headers } of service.requests) {
    if (headers.authorization) secrets.push(headers.authorization.slice('Bearer '.length))
  }
  const files = fs.readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  // Without a log file the search below would pass while proving nothing about logs.
  expect(files.some(({ name }) => name.startsWith('main-'))).toBe(true)
  for (const { parentPath, name } of files) {
    const text = fs.readFileSync(path.join(parentPath, name), 'utf8')
    // Comparing the list of hits with an empty one makes a failure show which secret was found.
    expect(secrets.filter((secret) => text.includes(secret))).toEqual([])
  }
})

test('twenty refused requests cause one refresh, and none is repeated in the name of who has signed in since', async () => {
  const app = startApp()
  app.allowAccounts()
  await app.signIn('ada@example.com')
  service.state.endAccess()
  // All twenty go out with the same ended token. Each must still get its answer, though the
  // service sees a single refresh.
  const answers = await Promise.all(Array.from({ length: 20 }, () => flags(app.cloud)))
  expect(answers).toHaveLength(20)
  expect(service.count('/api/auth/refresh')).toBe(1)

  service.state.endAccess()
  // The delay of 300 ms leaves time for bob to sign in before ada's request is refused.
  service.fail('/api/user/feature-flags', { kind: 'late', delayMs: 300, times: 1 })
  const late = flags(app.cloud)
  await app.signIn('bob@example.com')
  // Repeating it with bob's token would succeed and give ada's caller an answer about bob, so the
  // refusal has to reach the caller.
  await expect(late).rejects.toMatchObject({ statusCode: 401 })
})

test('who switches away and back during a refresh uses no token twice', async () => {
  const app = startApp()
  app.allowAccounts()
  await app.signIn('bob@example.com')
  const bob = app.cloud.getAuthState().user?.accountKey
  await app.signIn('ada@example.com')
  const ada = app.cloud.getAuthState().user?.accountKey
  service.state.endAccess()
  service.fail('/api/auth/refresh', { kind: 'late', delayMs: 300, times: 1 })
  // Its outcome doesn't matter here, but a rejection that nobody handles would fail the run.
  const late = flags(app.cloud).catch(() => {})
  // The two sign-ins asked for no refresh, so a count of one means that the late one is under way
  // before the switches begin.
  await vi.waitFor(() => expect(service.count('/api/auth/refresh')).toBe(1))
  await app.ask('switchTo', bob)
  await app.ask('switchTo', ada)
  await vi.waitFor(() => expect(app.cloud.getAccessToken()).toBeDefined())
  await late
  const used = service.requests.filter((one) => one.path === '/api/auth/refresh').map(({ body }) => body.refreshToken)
  // The late refresh and two more. If the switch back to ada had sent the token that the late one
  // was already using, there would be three requests but only two different tokens.
  expect(used).toHaveLength(3)
  expect(new Set(used).size).toBe(3)
})

test('a refresh whose answer was lost costs no sign-in', async () => {
  const first = startApp()
  first.allowAccounts()
  await first.signIn('ada@example.com')
  service.state.endAccess()
  service.fail('/api/auth/refresh', { kind: 'cut', times: 1 })
  // The request itself fails, as there is no new token, but a lost answer is no verdict on the
  // sign-in, so the account isn't told to sign in again.
  await expect(flags(first.cloud)).rejects.toMatchObject({ statusCode: 401 })
  expect(first.cloud.getAuthState().mustSignInAgain).toBe(false)
  first.cloud.dispose()

  const next = startApp()
  next.allowAccounts()
  await next.cloud.initialize()
  // The next run has only the stored files to go by, and must get a token from them without the
  // user's help.
  await vi.waitFor(() => expect(next.cloud.getAccessToken()).toBeDefined())
  await flags(next.cloud)
})

test('whatever moment a second sign-in is killed at, the next start finds one account with an unused token', async () => {
  const first = startApp()
  first.allowAccounts()
  await first.signIn('ada@example.com')
  first.cloud.dispose()

  const moments: string[] = []
  // Copies the folder as a kill at this moment would leave it. Each copy is later started like an
  // app of its own.
  const keep = () => {
    const copy = makeUserData()
    fs.cpSync(home, copy, { recursive: true })
    // Its holder is this process, which lives on. That of a dead one is taken over.
    fs.rmSync(path.join(copy, 'auth-account-vault.lock'), { force: true })
    moments.push(copy)
  }
  const watched = startApp(home, (secrets) => {
    // Copies before and after each change to the secrets, so every state between two of these
    // writes is covered. The second copy follows as soon as the work returns; a promise would not
    // have settled by then.
    const around =
      <Args extends unknown[], R>(work: (...args: Args) => R) =>
      (...args: Args) => {
        keep()
        const result = work(...args)
        keep()
        return result
      }
    return {
      ...secrets,
      writeSafe: around(secrets.writeSafe),
      writeAtomicSafe: around(secrets.writeAtomicSafe),
      removeSafe: around(secrets.removeSafe),
      removeAtomicSafeOrThrow: around(secrets.removeAtomicSafeOrThrow),
    }
  })
  watched.allowAccounts()
  await watched.signIn('bob@example.com')
  watched.cloud.dispose()

  // The service turns each refresh down without using up the token, so the grant can be looked at
  // as the copy left it.
  service.fail('/api/auth/refresh', { kind: 'status', status: 503 })
  const found: string[] = []
  for (const copy of moments) {
    // All copies talk to the same service, so only the requests from here on belong to this one.
    const before = service.requests.length
    const app = startApp(copy)
    app.allowAccounts()
    const { user } = await app.cloud.initialize()
    await vi.waitFor(() =>
      expect(service.requests.slice(before).some(({ path }) => path.endsWith('/refresh'))).toBe(true),
    )
    const token = String(
      service.requests.slice(before).find(({ path }) => path.endsWith('/refresh'))?.body.refreshToken,
    )
    // The token sent must belong to the very membership that was opened and must be unused. A copy
    // that paired bob with ada's token would fail here.
    expect(service.state.grants.get(token)).toMatchObject({ membershipId: user?.id, isUsed: false })
    found.push(user?.name ?? 'nobody')
    app.cloud.dispose()
  }
  // A set keeps the order of first appearance: the early copies open ada and later ones bob. A
  // copy that opened no account would add nobody to the list.
  expect([...new Set(found)]).toEqual(['ada', 'bob'])
})

test('a page that calls back without the state ends nothing; the browser that knows it signs in', async () => {
  service.state.addPerson('ada@example.com')
  const app = startApp()
  app.allowAccounts()
  await app.getLogin()
  // Not awaited, because it settles only when the browser has called back. The slash in the id
  // must be escaped, or it would split the path in two.
  const signingIn = app.act({ type: 'open-browser', kind: 'social', id: 'git/hub' })
  await vi.waitFor(() => expect(app.opened).toHaveLength(1))
  const page = new URL(app.opened[0] ?? '')
  expect(page.pathname).toBe('/api/auth/social/git%2Fhub/authorize')
  const callback = page.searchParams.get('redirect_uri')
  // Anything on the computer can call the local address, so a wrong state gets a 400 and the
  // sign-in goes on waiting.
  expect((await fetch(`${callback}?error=access_denied&state=guessed`)).status).toBe(400)
  expect((await fetch(new URL('/favicon.ico', callback ?? ''))).status).toBe(404)
  // The same callback still works after the two stray calls, which shows that they ended nothing.
  expect(await service.browse(page.href)).toBe(200)
  expect(await signingIn).toEqual({ success: true, state: { step: 'done' } })

  await app.getLogin()
  const refused = app.act({ type: 'open-browser', kind: 'social', id: 'github' })
  await vi.waitFor(() => expect(app.opened).toHaveLength(2))
  // This time the denial comes with the right state, so it does end the attempt and leads back to
  // the first step.
  await service.browse(app.opened[1] ?? '', 'deny')
  expect(await refused).toMatchObject({ success: false, code: 'ACCESS_DENIED', state: { step: 'identifier' } })
  const cancelled = app.act({ type: 'open-browser', kind: 'social', id: 'github' })
  await vi.waitFor(() => expect(app.opened).toHaveLength(3))
  await app.act({ type: 'cancel' })
  // Cancelling settles the waiting call as well; otherwise its caller would wait for a browser
  // that may never come back.
  expect(await cancelled).toMatchObject({ success: false, code: 'AUTH_FLOW_SUPERSEDED' })
})

test('a final refusal leaves the data open until turns have ended, and signing in again takes it back', async () => {
  const app = startApp()
  let waiting: AbortSignal | undefined
  app.allowAccounts(async (request) => {
    // Only the change after an expired sign-in is held back, as if turns were still running. It
    // gives up when its signal is aborted.
    if (request.reason !== 'expired') return app.changeOwner(request)
    waiting = request.signal
    return new Promise((resolve) => request.signal.addEventListener('abort', () => resolve('not-available')))
  })
  await app.signIn('ada@example.com')
  const { dataOwnerId } = app.cloud.getAuthState()
  service.fail('/api/auth/refresh', { kind: 'status', status: 401, code: 'ACCOUNT_UNAVAILABLE' })
  service.state.endAccess()
  await expect(flags(app.cloud)).rejects.toMatchObject({ statusCode: 401 })
  await vi.waitFor(() => expect(waiting).toBeDefined())
  // Both hold at once: the sign-in is refused for good, yet the account counts as signed in and
  // its data stays open.
  const refused: Partial<AuthState> = { mustSignInAgain: true, isAuthenticated: true, dataOwnerId }
  expect(app.cloud.getAuthState()).toMatchObject(refused)
  await app.signIn('ada@example.com')
  // The new sign-in withdraws the change that was still waiting; if it went through later, it
  // would close data that is in use again.
  expect(waiting?.aborted).toBe(true)
  expect(app.cloud.getAuthState()).toMatchObject({ mustSignInAgain: false, isAuthenticated: true, dataOwnerId })
})

test('a refusal without a word of the service passes: another network may stand in between', async () => {
  const app = startApp()
  app.allowAccounts()
  await app.signIn('ada@example.com')
  service.state.endAccess()
  // The answer carries no code of the service, unlike the refusal in the test before, so it must
  // not count as final.
  service.fail('/api/auth/refresh', { kind: 'nonsense' })
  await expect(flags(app.cloud)).rejects.toMatchObject({ statusCode: 401 })
  expect(app.cloud.getAuthState()).toMatchObject({ mustSignInAgain: false, isAuthenticated: true })
})

test('saved accounts: a switch needs no network, a logged-out one is gone for good and known to nobody', async () => {
  const app = startApp()
  app.allowAccounts()
  await app.signIn('ada@example.com')
  const ada = app.cloud.getAuthState().user?.accountKey
  await app.signIn('bob@example.com')
  const bob = app.cloud.getAuthState().user?.accountKey
  const names = async (request: 'listSaved' | 'syncSaved') =>
    ((await app.ask(request)) as { accounts: { displayName: string }[] }).accounts.map((one) => one.displayName)
  // The account that signed in last comes first.
  expect(await names('listSaved')).toEqual(['bob', 'ada'])

  const removed: unknown[] = []
  app.cloud.removeCopies.set(async (accountKey) => void removed.push(accountKey))
  // The refresh for ada hangs, so the switch can finish only if it doesn't depend on the answer.
  service.fail('/api/auth/refresh', { kind: 'hang', times: 1 })
  expect(await app.ask('switchTo', ada)).toMatchObject({ dataOwnerId: ada, user: { name: 'ada' } })
  // Switching leaves the copies alone; only the logout below has them removed.
  expect(removed).toEqual([])
  // Read from the files and not from the running cloud, so it shows whom the next start would
  // open.
  expect(readStoredOwner(home, app.accounts.secrets)).toEqual({ ownerId: ada })
  expect(await app.ask('logOut', ada)).toMatchObject({ mode: 'signed-out', user: null, canEnterApp: false })
  expect(removed).toEqual([ada])
  expect(readStoredOwner(home, app.accounts.secrets)).toBe('signed-out')
  expect(await names('syncSaved')).toEqual(['bob'])
  await expect(app.ask('switchTo', ada)).rejects.toThrow('[ACCOUNT_NOT_FOUND]')
  app.cloud.dispose()

  const next = startApp()
  next.allowAccounts()
  // Bob is still saved, but after a logout no other account is opened by itself. It takes a
  // switch.
  expect(await next.cloud.initialize()).toMatchObject({ user: null })
  expect(await next.ask('switchTo', bob)).toMatchObject({ user: { name: 'bob' } })
})

test('who picks an account whose sign-in has ended stays where he is', async () => {
  const app = startApp()
  app.allowAccounts()
  await app.signIn('bob@example.com')
  const bob = app.cloud.getAuthState().user?.accountKey
  await app.signIn('ada@example.com')
  const ada = app.cloud.getAuthState().user?.accountKey
  service.fail('/api/auth/refresh', { kind: 'status', status: 401, code: 'SESSION_REVOKED' })
  // A plain refusal stops the switch, unlike the hanging refresh in the test before, and it must
  // do so before the owner changes.
  await expect(app.ask('switchTo', bob)).rejects.toThrow('[ACCOUNT_REAUTH_REQUIRED]')
  expect(app.cloud.getAuthState()).toMatchObject({ dataOwnerId: ada, mustSignInAgain: false })
  expect(readStoredOwner(home, app.accounts.secrets)).toEqual({ ownerId: ada })
})

test('a refused sign-in is kept no longer than its data is open, and only its end has a reason to tell', async () => {
  const app = startApp()
  let isAtWork = true
  app.allowAccounts(async (request) => {
    // While work goes on, an expired sign-in waits for its signal; afterwards the change goes
    // through at once.
    if (request.reason !== 'expired' || !isAtWork) return app.changeOwner(request)
    return new Promise((resolve) => request.signal.addEventListener('abort', () => resolve('not-available')))
  })
  const refuse = async () => {
    // Refuses once only, so the refreshes that follow are answered as usual.
    service.fail('/api/auth/refresh', { kind: 'status', status: 401, code: 'SESSION_REVOKED', times: 1 })
    service.state.endAccess()
    await expect(flags(app.cloud)).rejects.toMatchObject({ statusCode: 401 })
  }
  await app.signIn('ada@example.com')
  const ada = app.cloud.getAuthState().user?.accountKey
  await refuse()
  // The user left of his own accord, so there is no ended sign-in to report, although the service
  // had refused it shortly before.
  expect(await app.ask('workLocally')).toMatchObject({ mode: 'local', hasSignInEnded: false })
  const before = service.requests.length
  await app.ask('switchTo', ada)
  // With the person's own sign-in, since there is no other one.
  const refreshed = service.requests.slice(before).filter(({ path }) => path === '/api/auth/refresh')
  // Exactly one refresh, and of this kind: the refused sign-in was dropped with the data and isn't
  // tried again.
  expect(refreshed.map(({ body }) => body.kind)).toEqual(['account'])

  isAtWork = false
  await refuse()
  // With no work left the data closes by itself, and only now is the user told why he is signed
  // out.
  await vi.waitFor(() => expect(app.cloud.getAuthState()).toMatchObject({ mode: 'signed-out', hasSignInEnded: true }))
  await app.signIn('ada@example.com')
  expect(app.cloud.getAuthState().hasSignInEnded).toBe(false)
})

test('a switch that needs the service can be given up, and says when the service can’t be reached', async () => {
  service.state.addPerson('eve@firm.example', { orgs: ['Firm'] })
  const app = startApp()
  app.allowAccounts()
  const { state } = await app.signIn('eve@firm.example')
  // Eve belongs to a firm, so she has to choose. Taking the personal membership leaves the one of
  // the firm as a saved account that isn't current.
  const [personal] = state.step === 'membership' ? state.memberships : []
  await app.act({ type: 'choose-membership', membershipId: personal?.id ?? '' })
  const { accounts } = (await app.ask('listSaved')) as SavedAccountList
  const firm = accounts.find(({ isCurrent }) => !isCurrent)?.accountKey

  service.fail('/api/auth/refresh', { kind: 'hang' })
  // Waits for the service, unlike a switch between accounts that have each signed in. Until the
  // answer comes the present owner stays, so no change is pending.
  const waiting = app.ask('switchTo', firm)
  expect(app.cloud.getAuthState().ownerBoundaryPending).toBe(false)
  await app.ask('cancelSwitch')
  await expect(waiting).rejects.toThrow('[AUTH_FLOW_SUPERSEDED]')
  service.heal('/api/auth/refresh')

  // An error status and an unreadable answer look the same to the user: the service can't be
  // reached, and the account stays where it was.
  const faults = [{ kind: 'status', status: 503 }, { kind: 'nonsense' }] as const
  for (const fault of faults) {
    service.fail('/api/auth/refresh', fault)
    await expect(app.ask('switchTo', firm)).rejects.toThrow('[AUTH_SERVICE_UNAVAILABLE]')
  }
  expect(app.cloud.getAuthState()).toMatchObject({ user: { membershipKind: 'personal' } })
})

test('an account whose data could not be opened can be chosen again', async () => {
  const app = startApp()
  let isBroken = true
  app.allowAccounts(async (request) => {
    await app.changeOwner(request)
    // Undoes the session after the change and still reports done, which plays data that failed to
    // open.
    if (isBroken) app.accounts.commitActiveAppSession('signed-out')
    return 'done'
  })
  await app.signIn('ada@example.com')
  expect(app.cloud.getAuthState()).toMatchObject({ mode: 'signed-out', user: null })
  const { accounts } = (await app.ask('listSaved')) as SavedAccountList
  // The failure must not cost the saved account: it is listed, and as not current, so that a
  // switch to it does something.
  expect(accounts).toMatchObject([{ displayName: 'ada', isCurrent: false }])
  isBroken = false
  expect(await app.ask('switchTo', accounts[0]?.accountKey)).toMatchObject({ mode: 'cloud', user: { name: 'ada' } })
})

test('a code for the deletion of an account belongs to whoever asked for it', async () => {
  const app = startApp()
  app.allowAccounts()
  await expect(app.ask('requestDeletionChallenge')).rejects.toThrow()
  await app.signIn('ada@example.com')
  service.fail('/api/user/deletion-challenge', { kind: 'late', delayMs: 300, times: 1 })
  const late = app.ask('requestDeletionChallenge')
  // It may be refused while bob is still signing in, before the check below listens, and would
  // then count as unhandled.
  late?.catch(() => {})
  await app.signIn('bob@example.com')
  await expect(late).rejects.toThrow('[AUTH_FLOW_SUPERSEDED]')
  // The late answer belonged to ada, so no receipt may be left behind for bob.
  expect(app.cloud.getAuthState().hasAccountDeletionReceipt).toBe(false)
  const challenge = await app.ask('requestDeletionChallenge')
  // The comparison is exact, so a receipt token among the fields would fail it.
  expect(challenge).toEqual({
    ...{ challengeId: expect.any(String), channel: 'email', maskedTarget: 'b***@example.com' },
    expiresAt: expect.any(Number),
  })
  expect(app.cloud.getAuthState().hasAccountDeletionReceipt).toBe(true)
  await app.signIn('ada@example.com')
  // The receipt names bob's account. It stays stored while ada is in use, and shows again when bob
  // is back.
  expect(app.cloud.getAuthState().hasAccountDeletionReceipt).toBe(false)
  await app.signIn('bob@example.com')
  expect(app.cloud.getAuthState().hasAccountDeletionReceipt).toBe(true)
  // The user has confirmed it, and thinks better of it.
  for (const person of service.state.people) person.isBeingDeleted = true
  // Signing in to an account that is being deleted restores it, so the stored receipt has lost its
  // purpose and goes.
  await app.signIn('bob@example.com')
  const kept: Partial<AuthState> = { accountDeletionRestored: true, hasAccountDeletionReceipt: false }
  expect(app.cloud.getAuthState()).toMatchObject(kept)
})

test('an account that tests new versions follows the beta channel, unless its user has chosen one', async () => {
  service.controls.isCanary = true
  const app = startApp()
  app.allowAccounts()
  // Shared by the functions below and the test, which changes it halfway to play a user who has
  // chosen.
  const channel = { enableBeta: false, isCustomized: false }
  app.cloud.updateChannel.set(() => ({
    readState: () => channel,
    probeBeta: async () => true,
    enableBetaUnlessCustomized: async () => {
      channel.enableBeta = !channel.isCustomized
      return channel.enableBeta
    },
  }))
  await app.signIn('ada@example.com')
  // The flags are fetched after the sign-in has returned, hence the wait.
  await vi.waitFor(() => expect(channel.enableBeta).toBe(true))
  expect(app.cloud.getAuthState().isCanary).toBe(true)

  Object.assign(channel, { enableBeta: false, isCustomized: true })
  service.controls.isCanary = false
  await app.signIn('bob@example.com')
  // One request for each sign-in. Without this wait the checks below could pass before the service
  // had been asked about bob.
  await vi.waitFor(() => expect(service.count('/api/user/feature-flags')).toBe(2))
  expect(app.cloud.getAuthState().isCanary).toBe(false)
  expect(channel.enableBeta).toBe(false)
})

test('an organisation signs in where it is at home, and one that both realms know nowhere', async () => {
  const connections = [{ id: 'okta', name: 'Okta' }]
  // Known only to cn while the app is built for global, so it is found only if both realms are
  // asked.
  service.state.organizations.push({ realm: 'cn', names: ['firm.example'], connections })
  service.state.addPerson('eve@firm.example', { realm: 'cn', orgs: ['Firm'] })
  const app = startApp()
  app.allowAccounts()
  await app.getLogin()
  expect(await app.act({ type: 'discover', email: 'Eve@firm.example' })).toMatchObject({
    state: { step: 'methods', email: 'eve@firm.example', methods: [{ connectionId: 'okta' }, { type: 'email_code' }] },
  })
  const signingIn = app.act({ type: 'open-browser', kind: 'sso', id: 'okta' })
  await vi.waitFor(() => expect(app.opened).toHaveLength(1))
  // The browser must be sent to the realm that knows the organisation, not to the one of the
  // build.
  expect(new URL(app.opened[0] ?? '').origin).toBe(service.urls.cn)
  await service.browse(app.opened[0] ?? '')
  const answer = await signingIn
  const memberships = answer.state.step === 'membership' ? answer.state.memberships : []
  expect(memberships.map(({ kind }) => kind)).toEqual(['personal', 'org'])
  await app.act({ type: 'choose-membership', membershipId: memberships[1]?.id ?? '' })
  expect(app.cloud.getAuthState()).toMatchObject({ user: { membershipKind: 'org', orgName: 'Firm' } })
  expect(app.cloud.getActiveAuthRealm()).toBe('cn')

  // Now both realms know the name. Choosing one could send the user to the wrong place, so the
  // search fails and the first step stays.
  service.state.organizations.push({ realm: 'global', names: ['firm.example'], connections })
  await app.getLogin()
  expect(await app.act({ type: 'find-organization', organization: 'firm.example' })).toMatchObject({
    ...{ success: false, code: 'ORG_REALM_AMBIGUOUS', state: { step: 'identifier' } },
  })
})

test('a code counts as sent only when the service has said so', async () => {
  // The request gets an answer, but not a proper one. Moving on to the code step would leave the
  // user waiting for a mail that may never come.
  service.fail('/api/auth/code', { kind: 'nonsense' })
  const app = startApp()
  await app.getLogin()
  expect(await app.act({ type: 'request-code', kind: 'email', identifier: 'ada@example.com' })).toMatchObject({
    ...{ success: false, code: 'INVALID_RESPONSE', state: { step: 'identifier' } },
  })
})

test('a captcha that is asked for leaves the sign-in where it was', async () => {
  service.controls.captcha = 'required'
  const app = startApp()
  await app.getLogin()
  // The service asks for a captcha instead of sending a code, so the step stays at the identifier
  // and the error names the reason.
  expect(await app.act({ type: 'request-code', kind: 'email', identifier: 'ada@example.com' })).toMatchObject({
    ...{ success: false, code: 'CAPTCHA_REQUIRED', state: { step: 'identifier' } },
  })
})
