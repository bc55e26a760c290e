import http, { type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { GhostOauthDeclaration } from '@marnu/maker-shared/ghosts/manifest'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createAccounts } from '../../accounts'
import { makeEncryption, makeUserData } from '../../accounts/testAccounts'
import { ghostWith, openSlots, openWeb } from '../network/web.testing'
import { createGhostLogins, parseConnectionHost, projectOauthNotices } from '.'
import { listenerName, pidOfListener } from './portOwner'
import { readTokenBundle } from './service'

const OAUTH: GhostOauthDeclaration = {
  authorizeUrl: 'https://service.test/authorize?tenant=acme',
  tokenUrl: 'https://service.test/token',
  clientId: 'probe-app',
  scopes: ['read', 'write'],
  extraAuthorizeParams: { prompt: 'consent', state: 'mine' },
  identity: {
    url: 'https://service.test/me',
    labelPath: 'user.login',
    displayTemplate: '{user.name} <{user.mails.0}>',
  },
}
const ghostOf = (oauth: Partial<GhostOauthDeclaration> = {}) =>
  ghostWith({
    network: {
      hosts: ['service.test'],
      secrets: [
        { key: 'login', label: 'Login', source: 'oauth', oauth: { ...OAUTH, ...oauth } },
        { key: 'token', label: 'Token' },
        { key: 'github', label: 'GitHub', source: 'gh-cli' },
        { key: 'mail', label: 'Mail', source: 'login-email' },
      ],
      connections: [{ key: 'gitlab', label: 'GitLab', maxConnections: 2 }],
    },
  })
const ghost = ghostOf()

/** A service whose refresh tokens are good once, and whose access tokens last so many seconds. */
function service(life: number) {
  const forms: Record<string, string>[] = []
  let [count, valid, isOver] = [0, '', false]
  const answer: RequestListener = async (request, response) => {
    const say = (status: number, value: unknown) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
    if (request.url === '/me') return say(200, { user: { login: 'ada', name: 'Ada', mails: ['ada@example.org'] } })
    let body = ''
    for await (const part of request) body += part
    const form = Object.fromEntries(new URLSearchParams(body))
    forms.push(form)
    const isKnown = form.code === 'the-code' || (form.refresh_token === valid && !isOver)
    if (!isKnown) return say(400, { error: 'invalid_grant', error_description: 'used before' })
    valid = `refresh-${++count}`
    say(200, { access_token: `access-${count}`, refresh_token: valid, expires_in: life })
  }
  const end = () => {
    isOver = true
  }
  return { answer, forms, end }
}

async function open(life = 3600, email: string | null = null) {
  const { answer, forms, end } = service(life)
  const { ask } = await openWeb(answer)
  const userDataDir = makeUserData()
  const accounts = createAccounts({ userDataDir, encryption: makeEncryption() })
  accounts.commitVolatileAppSession('local')
  const pages: URL[] = []
  const { slots, send } = openSlots()
  const make = (openPage: (address: string) => Promise<unknown>) => {
    const scope = accounts.activeOwnerScopeKey()
    const made = createGhostLogins({
      ...{ secrets: accounts.secrets, ownerDir: userDataDir, slots, ask, openPage },
      captureOwner: () => ({ db: {} as never, isCurrent: () => accounts.isOwnerScopeCurrent(scope), push: () => {} }),
      readGithubToken: async (host) => (host === 'api.github.com' ? 'gh-token' : null),
      readLoginEmail: () => email,
    })
    onTestFinished(made.dispose)
    return made
  }
  /** The user's browser, in which he agrees. */
  const agree = async (address: string) => {
    const page = new URL(address)
    pages.push(page)
    const back = new URL(page.searchParams.get('redirect_uri') ?? '')
    back.search = new URLSearchParams({ code: 'the-code', state: page.searchParams.get('state') ?? '' }).toString()
    void fetch(back)
  }
  const logins = make(agree)
  const read = (key: string, host = 'service.test', from = ghost) =>
    logins.readSecret(from, { kind: 'secret', key, host })
  return { logins, make, read, accounts, forms, end, pages, send }
}

test('the user signs in with the browser, and each request gets a token that holds', async () => {
  const { logins, read, pages, forms, send } = await open()
  expect(await read('login')).toMatchObject({ ok: false, errorCode: 'NO_ACCOUNT' })
  expect(await logins.signIn(ghost, 'login')).toEqual({ status: 'connected' })
  const [page] = pages
  expect(Object.fromEntries(page?.searchParams ?? [])).toMatchObject({
    ...{ tenant: 'acme', client_id: 'probe-app', scope: 'read write', prompt: 'consent', response_type: 'code' },
    ...{
      state: expect.stringMatching(/^[\w-]{32}$/),
      code_challenge: expect.any(String),
      code_challenge_method: 'S256',
    },
  })
  expect(forms[0]).toMatchObject({ grant_type: 'authorization_code', code_verifier: expect.any(String) })
  expect(await read('login')).toEqual({ ok: true, value: 'access-1' })
  const listed = await send(ghost, { type: 'network-logins' })
  expect(listed.logins[0].accounts).toMatchObject([{ label: 'Ada <ada@example.org>', isUsual: true, isExpired: false }])
  // The same person again is the same account.
  await logins.signIn(ghost, 'login')
  expect(logins.accounts.statusOf(ghost, 'login')).toMatchObject({ connected: 1, expired: 0 })
})

test('a token that has run out is renewed once for all who ask, until the service ends the login', async () => {
  const { logins, read, forms, end } = await open(0)
  await logins.signIn(ghost, 'login')
  const answers = await Promise.all([read('login'), read('login'), read('login')])
  expect(answers).toEqual(Array.from({ length: 3 }, () => ({ ok: true, value: 'access-2' })))
  expect(forms).toHaveLength(2)
  end()
  expect(await read('login')).toMatchObject({ errorCode: 'AUTH_EXPIRED' })
  expect(logins.accounts.statusOf(ghost, 'login')).toMatchObject({ connected: 0, expired: 1, expiredByClient: 0 })
  expect(projectOauthNotices(logins, ghost)).toEqual({ hasLoginRunOut: true })
})

test('where another instance of the app has renewed the login first, its token is taken', async () => {
  const { logins, make, read } = await open(0)
  const other = make(async () => {})
  await logins.signIn(ghost, 'login')
  const answers = await Promise.all([
    read('login'),
    other.readSecret(ghost, { kind: 'secret', key: 'login', host: 'service.test' }),
  ])
  expect(answers.every(({ ok }) => ok)).toBe(true)
  expect(logins.accounts.statusOf(ghost, 'login')).toMatchObject({ connected: 1 })
})

test('a plug-in that signs in as another program now needs a new login', async () => {
  const { logins, read } = await open()
  await logins.signIn(ghost, 'login')
  const changed = ghostOf({ clientId: 'other-app' })
  expect(await read('login', 'service.test', changed)).toMatchObject({ errorCode: 'AUTH_EXPIRED' })
  expect(projectOauthNotices(logins, changed)).toEqual({ oauthAuthorizationExpired: { expiredAccountCount: 1 } })
  const brokered = ghostOf({ tokenBroker: 'https://service.test/broker' })
  expect(await read('login', 'service.test', brokered)).toMatchObject({ errorCode: 'BROKER_FORBIDDEN' })
})

test('of rights that a service has missed, those of the manifest are suggested, until the next login', async () => {
  const { logins, send } = await open()
  await logins.signIn(ghost, 'login')
  const report = () => send(ghost, { type: 'network-scopes-missing', secret: 'login', scopes: ['write', 'admin', 7] })
  expect([await report(), await report()]).toMatchObject([{ outcome: 'stored' }, { outcome: 'unchanged' }])
  const stale = { oauthScopeStale: { secretKey: 'login', missingScopeCount: 1 } }
  expect(projectOauthNotices(logins, ghost)).toEqual(stale)
  await logins.signIn(ghost, 'login')
  expect(projectOauthNotices(logins, ghost)).toEqual({})
})

test('a program at the port of the login is named and left alone; a second attempt ends the first', async () => {
  const server = http.createServer((_, response) => response.end('still here'))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  const { make } = await open()
  const asked = vi.fn(async () => {})
  const waiting = make(asked)
  const blocked = await waiting.signIn(ghostOf({ redirectPort: port }), 'login')
  expect(blocked).toMatchObject({ status: 'port_in_use', port })
  expect(await (await fetch(`http://127.0.0.1:${port}`)).text()).toBe('still here')

  const first = waiting.signIn(ghost, 'login')
  await vi.waitFor(() => expect(asked).toHaveBeenCalledOnce())
  const second = waiting.signIn(ghost, 'login')
  expect(await first).toEqual({ status: 'cancelled' })
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(2))
  waiting.cancelSignIn()
  expect(await second).toEqual({ status: 'cancelled' })
  const third = waiting.signIn(ghost, 'login')
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(3))
  // Its plug-in is removed.
  waiting.forget(ghost.key)
  expect(await third).toEqual({ status: 'cancelled' })
})

test('each key goes to the hosts that it belongs to, and to no other owner', async () => {
  const { logins, read, accounts } = await open(3600, ' ada@example.org ')
  logins.saveSecret(ghost.key, 'token', 'typed')
  await logins.saveConnection(ghost, 'gitlab', { host: 'git.acme.test', label: null, token: 'glpat' })
  const connection = (host: string) => logins.readSecret(ghost, { kind: 'connection', key: 'gitlab', host })
  expect([await read('token'), await read('mail')]).toEqual([
    { ok: true, value: 'typed' },
    { ok: true, value: 'ada@example.org' },
  ])
  expect(await read('token', 'git.acme.test')).toMatchObject({ errorCode: 'HOST_NOT_ALLOWED' })
  expect(await connection('git.acme.test')).toEqual({ ok: true, value: 'glpat' })
  expect(await connection('service.test')).toMatchObject({ errorCode: 'NO_CONNECTION' })
  // Whatever hosts a manifest names: the token of GitHub's own program belongs to GitHub.
  expect(await read('github')).toMatchObject({ errorCode: 'SECRET_MISSING' })
  const ofGithub = ghostWith({
    network: { hosts: ['api.github.com'], secrets: [{ key: 'github', label: 'GitHub', source: 'gh-cli' }] },
  })
  expect(await read('github', 'api.github.com', ofGithub)).toEqual({ ok: true, value: 'gh-token' })

  accounts.commitVolatileAppSession('cloud', 'anna')
  await expect(read('token')).rejects.toThrow('the data owner has changed')
  expect(() => logins.saveSecret(ghost.key, 'token', 'late')).toThrow()
})

test('connections: one for each server, and as many as the plug-in allows; a removed plug-in leaves nothing', async () => {
  const { logins, accounts } = await open()
  const save = (host: string, token = host) => logins.saveConnection(ghost, 'gitlab', { host, label: null, token })
  await save('a.test')
  await save('b.test')
  await save('a.test', 'newer')
  await expect(save('c.test')).rejects.toThrow('at most 2 connections')
  const [first, second] = logins.connectionsOf(ghost.key, 'gitlab')
  expect([first, second]).toMatchObject([{ host: 'a.test', token: 'newer' }, { host: 'b.test' }])
  expect(logins.usualConnectionOf(ghost.key, 'gitlab')).toBe(first?.id)
  await logins.removeConnection(ghost.key, 'gitlab', first?.id ?? '')
  expect(logins.usualConnectionOf(ghost.key, 'gitlab')).toBe(second?.id)
  logins.forget(ghost.key)
  expect([logins.connectionHosts(ghost), accounts.secrets.list()]).toEqual([[], []])
})

test.each([
  ['gitlab.example.org', 'gitlab.example.org'],
  [' https://GitLab.Example.org/group/project ', 'gitlab.example.org'],
  ['http://gitlab.example.org', null],
  ['gitlab.example.org:8443', null],
  ['localhost', null],
  ['app.marnu.localhost', null],
  ['127.0.0.1', null],
  ['0x7f.1', null],
  ['ada:pass@gitlab.example.org', null],
])('%j is the server %s', (text, host) => expect(parseConnectionHost(text)).toBe(host))

test.each([
  [
    { access_token: 'a', expires_in: 3600, scope: '' },
    { accessToken: 'a', refreshToken: 'old', expiresAt: 3_540_000, grantedScope: null },
  ],
  [
    { access_token: 'a', expires_in: '3600', refresh_token: 'new' },
    { refreshToken: 'new', expiresAt: null },
  ],
  [{ access_token: '' }, null],
])('the answer %j is read', (answer, tokens) => {
  const read = readTokenBundle(answer, 'old', 0)
  if (tokens) expect(read).toMatchObject(tokens)
  else expect(read).toBeNull()
})

test('programs at a port are found in what the systems tell', () => {
  expect(listenerName('p7\ncpostgres\nf3\nn192.168.0.2:5432\np9\ncnode\nf4\nn*:5432\n')).toBe('node')
  expect(listenerName('')).toBeNull()
  const table =
    '  TCP    0.0.0.0:80     0.0.0.0:0   LISTENING   4\r\n  TCP  127.0.0.1:8080  0.0.0.0:0  LISTENING  4711\r\n'
  expect([pidOfListener(table, 8080), pidOfListener(table, 443)]).toEqual(['4711', undefined])
})
