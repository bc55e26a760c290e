import fs from 'node:fs'
import path from 'node:path'
import { agentLoginChannels } from '@marnu/maker-shared/channels'
import { type CustomProviderConfig, providerChannels } from '@marnu/maker-shared/channels/providers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { modelServer } from '../../../e2e/support/modelServer'
import { makeEncryption, makeUserData } from '../accounts/testAccounts'
import { startTarget } from '../foundation/network/testServers'
import type { Caller } from '../foundation/router'
import { createTestDatabase } from '../localDb/testing/testDatabase'
import { openProvidersOn } from './testing/openProviders'

const KEY = 'a-very-secret-key'
const channels = providerChannels.maker

function compatible(baseUrl: string, change: Partial<CustomProviderConfig> = {}): CustomProviderConfig {
  const models = [{ id: 'scripted-model', name: 'Scripted' }]
  return {
    id: '',
    name: 'My server',
    runtimes: { 'claude-code': { baseUrl, models }, codex: { baseUrl, wireProtocol: 'openai-chat', models } },
    ...change,
  }
}

const openProviders = async (home = makeUserData(), encryption = makeEncryption()) =>
  openProvidersOn({ home, encryption, database: await createTestDatabase() })

const headers = { 'x-tenant': 'secret-tenant' }

test('a provider that the user adds serves agents, survives a restart, and shows nobody its secrets', async () => {
  const app = await openProviders()
  const config = compatible('https://models.test/v1')
  const codex = { ...config.runtimes.codex, baseUrl: 'https://models.test/v1', models: [], headers }
  const saved = await app.ask(channels.saveCustomProvider, {
    provider: { ...config, runtimes: { ...config.runtimes, codex } },
    apiKeys: { 'claude-code': KEY, codex: KEY },
  })
  if (!saved.ok) throw new Error('not saved')
  expect(app.pushes).toContain(channels.onProvidersChanged.name)

  await app.restart()
  const list = await app.ask(channels.listProviders)
  expect(list).toMatchObject({ dataOwnerId: 'local' })
  const view = list.providers.find(({ id }) => id === saved.id)
  expect(view).toMatchObject({ name: 'My server', source: 'user', connected: true, suspended: false })
  expect(view?.models['claude-code']).toMatchObject([{ id: 'scripted-model', name: 'Scripted' }])

  const provider = app.providers.catalog.getActiveCatalog().providers.find(({ id }) => id === saved.id)
  const routing = provider?.routing.codex
  expect(routing?.headerOverride).toEqual(headers)
  expect(app.accounts.secrets.readCustomProviderKey(saved.id, 'codex')).toBe(KEY)

  const files = fs.readdirSync(app.home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  const onDisk = files.map((file) => fs.readFileSync(path.join(file.parentPath, file.name), 'latin1')).join()
  const rows = app.database.connection.prepare('SELECT * FROM custom_providers').all()
  const edited = await app.ask(channels.getCustomProvider, saved.id)
  expect(edited?.runtimes.codex).toMatchObject({ headers, headersState: 'configured' })
  expect(JSON.stringify([list, onDisk, rows])).not.toMatch(/secret-/)
  expect(JSON.stringify(edited)).not.toContain(KEY)
})

test('a provider that fails says why until it works again; a spoilt request says nothing of it', async () => {
  const app = await openProviders()
  await app.ask(channels.saveCustomProvider, {
    provider: compatible('https://models.test/v1', { id: 'mine' }),
    apiKeys: { codex: KEY },
  })
  const refuse = (status: number, message: string) =>
    app.providers.reportProviderUpstreamError('mine', 'codex', {
      status,
      bodyText: JSON.stringify({ error: { type: 'its_type', message } }),
    })
  const problem = () => app.providers.listProviders().find(({ id }) => id === 'mine')?.problem
  refuse(400, 'There is no such tool.')
  expect(problem()).toBeUndefined()
  refuse(429, 'You have insufficient credit.')
  const { length } = app.pushes
  refuse(429, 'You have insufficient credit.')
  expect(app.pushes).toHaveLength(length)
  expect(problem()).toMatchObject({ code: 'quota', retryable: false, detail: 'You have insufficient credit.' })
  app.providers.reportLoginAccepted('mine')
  expect(problem()).toBeUndefined()
  refuse(429, 'You have insufficient credit.')
  expect(problem()).toMatchObject({ code: 'quota' })
})

test('what a provider has refused to one owner is no concern of the next', async () => {
  const app = await openProviders()
  app.accounts.secrets.providerKeys.set('google', KEY)
  const google = () => app.providers.listProviders().find(({ id }) => id === 'google')
  await app.providers.reportLoginRefused('google', 'pi', { status: 401, headers: { authorization: `Bearer ${KEY}` } })
  const bodyText = JSON.stringify({ error: { message: 'The credit balance of Firm is too low.' } })
  app.providers.reportProviderUpstreamError('google', 'pi', { status: 429, bodyText })
  expect(google()).toMatchObject({ loginRefused: true, problem: { code: 'quota' } })
  await app.accounts.enterOwner('cloud', 'ada')
  await app.providers.startForOwner(app.accounts.activeOwnerScopeKey())
  expect([google()?.loginRefused ?? false, google()?.problem]).toEqual([false, undefined])
})

test('a ChatGPT token that has a successor already ends no login', async () => {
  const app = await openProviders()
  const exp = Date.now() / 1000 + 600
  const tokenOf = (name: string) => `h.${Buffer.from(JSON.stringify({ name, exp })).toString('base64url')}.s`
  const login = path.join(app.home, 'home/.codex/auth.json')
  fs.mkdirSync(path.dirname(login), { recursive: true })
  fs.writeFileSync(login, JSON.stringify({ tokens: { access_token: tokenOf('new') } }))
  const refuse = (token: string) =>
    app.providers.reportLoginRefused('openai', 'codex', { status: 401, headers: { authorization: `Bearer ${token}` } })
  const isRefused = () => app.providers.listProviders().find(({ id }) => id === 'openai')?.loginRefused === true
  await refuse(tokenOf('old'))
  expect(isRefused()).toBe(false)
  await refuse(tokenOf('new'))
  expect(isRefused()).toBe(true)
})

test('a refused key is told until one works, and a provider that is off says why', async () => {
  const app = await openProviders()
  const provider = compatible('https://models.test/v1', { id: 'mine' })
  const save = (key: string) =>
    app.ask(channels.saveCustomProvider, { provider, apiKeys: { 'claude-code': key, codex: key } })
  const refuse = (key: string) =>
    app.providers.reportLoginRefused('mine', 'codex', { status: 401, headers: { authorization: `Bearer ${key}` } })
  const isRefused = () => app.providers.listProviders().find(({ id }) => id === 'mine')?.loginRefused === true
  await save(KEY)
  refuse(KEY)
  expect(isRefused()).toBe(true)
  app.providers.reportLoginAccepted('mine')
  expect(isRefused()).toBe(false)
  refuse(KEY)
  await save('another-key')
  expect(isRefused()).toBe(false)
  // The late answer to a request with the key before.
  refuse(KEY)
  expect(isRefused()).toBe(false)

  expect(app.providers.findOutage('mine')).toBeUndefined()
  await app.ask(channels.setProviderSuspended, 'mine', true)
  expect(app.providers.findOutage('mine')).toMatch(/switched off/)
  expect(app.providers.findOutage('google')).toMatch(/no API key/)
})

test.each<[string, (config: CustomProviderConfig) => CustomProviderConfig, string | null]>([
  ['another name keeps the key', (config) => ({ ...config, name: 'New' }), KEY],
  ['another path on the same server keeps the key', () => compatible('https://models.test/v2'), KEY],
  ['another server never gets the key', () => compatible('https://elsewhere.test/v1'), null],
  [
    'a provider without credentials has no key',
    () => compatible('http://127.0.0.1:9', { auth: { method: 'none' } }),
    null,
  ],
  [
    'an agent that is dropped loses its key',
    (config) => ({ ...config, runtimes: { codex: config.runtimes.codex } }),
    null,
  ],
])('%s', async (_, edit, expected) => {
  const app = await openProviders()
  const provider = compatible('https://models.test/v1', { id: 'mine' })
  await app.ask(channels.saveCustomProvider, { provider, apiKeys: { 'claude-code': KEY } })
  await app.ask(channels.saveCustomProvider, { provider: { ...edit(provider), id: 'mine' } })
  expect(app.accounts.secrets.readCustomProviderKey('mine', 'claude-code')).toBe(expected)
})

test('an agent that joins in uses the key that the provider has for that server', async () => {
  const app = await openProviders()
  const provider = compatible('https://models.test/v1', { id: 'mine' })
  await app.ask(channels.saveCustomProvider, { provider, apiKeys: { codex: KEY } })
  const pi = { baseUrl: 'https://models.test/v2', models: [] }
  const away = { baseUrl: 'https://elsewhere.test', models: [] }
  const runtimes = { codex: provider.runtimes.codex, pi, 'claude-code': away }
  await app.ask(channels.saveCustomProvider, { provider: { ...provider, runtimes } })
  const keyOf = (agent: string) => app.accounts.secrets.readCustomProviderKey('mine', agent)
  expect([keyOf('codex'), keyOf('pi'), keyOf('claude-code')]).toEqual([KEY, KEY, null])
})

test('a key that cannot be stored, or whose provider cannot be written, leaves everything as it was', async () => {
  const app = await openProviders()
  const provider = compatible('https://models.test/v1', { id: 'mine' })
  app.encryption.available = false
  const save = (key: string) => app.ask(channels.saveCustomProvider, { provider, apiKeys: { codex: key } })
  await expect(save(KEY)).rejects.toThrow('provider credential encryption is unavailable')
  expect(await app.ask(channels.getCustomProvider, 'mine')).toBeNull()

  app.encryption.available = true
  await save(KEY)
  app.database.connection.exec(
    "CREATE TRIGGER refuse BEFORE UPDATE ON custom_providers BEGIN SELECT raise(ABORT, 'disk full'); END",
  )
  await expect(save('another key')).rejects.toThrow('disk full')
  expect(app.accounts.secrets.readCustomProviderKey('mine', 'codex')).toBe(KEY)
  expect(app.providers.isProviderRouteMutationInProgress('mine')).toBe(false)
})

test('a key that can no longer be deciphered can be replaced, and its provider removed', async () => {
  const app = await openProviders()
  const provider = compatible('https://models.test/v1', { id: 'mine' })
  await app.ask(channels.saveCustomProvider, { provider, apiKeys: { codex: KEY } })
  const { decrypt } = app.encryption
  app.encryption.decrypt = () => {
    throw new Error('another key store')
  }
  const moved = compatible('https://elsewhere.test', { id: 'mine' })
  await expect(app.ask(channels.saveCustomProvider, { provider: moved })).rejects.toThrow(
    'existing codex provider credential cannot be decrypted; enter a new API key to replace it first',
  )
  await app.ask(channels.saveCustomProvider, { provider: moved, apiKeys: { codex: 'new' } })
  app.encryption.decrypt = decrypt
  expect(app.accounts.secrets.readCustomProviderKey('mine', 'codex')).toBe('new')

  await app.ask(channels.disconnectCustomProvider, 'mine')
  expect(app.accounts.secrets.readCustomProviderKey('mine', 'codex')).toBeNull()
  expect((await app.ask(channels.listProviders)).providers.map(({ id }) => id)).not.toContain('mine')
})

test.each([
  [{ name: ' ' }, 'provider name must not be empty'],
  [{ id: 'openai' }, "'openai' belongs to a built-in provider"],
  [{ runtimes: { codex: { baseUrl: 'ftp://files.test', models: [] } } }, "runtime 'codex' baseUrl must be an http"],
  [{ runtimes: { pi: { baseUrl: 'https://{resource}.test', models: [] } } }, 'still has a placeholder'],
  [{ auth: { method: 'none' as const } }, "runtime 'claude-code' baseUrl must be loopback when auth method is none"],
])('a provider with %j is refused', async (change, message) => {
  const app = await openProviders()
  const provider = compatible('https://models.test/v1', change)
  await expect(app.ask(channels.saveCustomProvider, { provider })).rejects.toThrow(message)
})

test('the models of a provider can be asked for anew without losing what the user chose', async () => {
  const app = await openProviders()
  const model = await modelServer([], { models: ['scripted-model', 'newer-model'] })
  onTestFinished(() => model.close())
  const provider = compatible(model.url, { id: 'mine', auth: { method: 'none' } })
  await app.ask(channels.saveCustomProvider, { provider })
  const removed: string[] = []
  app.providers.onProviderRemoved((id) => void removed.push(id))
  await app.ask(channels.refreshProviderModels, 'mine')
  const view = app.providers.listProviders().find(({ id }) => id === 'mine')
  expect(view?.models.codex).toMatchObject([
    { id: 'newer-model', defaultEnabled: false },
    { id: 'scripted-model', name: 'Scripted' },
  ])
  await app.ask(channels.disconnectCustomProvider, 'mine')
  expect(removed).toEqual(['mine'])
})

test('the key of a provider that ships connects it until it is removed', async () => {
  const app = await openProviders()
  const google = () => app.providers.listProviders().find(({ id }) => id === 'google')
  expect(google()).toMatchObject({ connected: false })
  app.accounts.secrets.providerKeys.set('google', KEY)
  expect(google()).toMatchObject({ connected: true })
  const removed: string[] = []
  app.providers.onProviderRemoved((id) => void removed.push(id))
  await app.ask(channels.removeBuiltinApiKey, 'google')
  expect(removed).toEqual(['google'])
  expect(google()).toMatchObject({ connected: false })
  await expect(app.ask(channels.storeBuiltinApiKey, 'google', ' ')).rejects.toThrow('api key must not be empty')
  await expect(app.ask(channels.storeBuiltinApiKey, 'anthropic', KEY)).rejects.toThrow('no built-in provider')
})

test('a stored key helps to try an edited provider, but only on its own server', async () => {
  const app = await openProviders()
  const seen: (string | undefined)[] = []
  const start = async () => {
    const port = await startTarget(({ headers: { host, authorization } }, response) => {
      seen.push(host, authorization)
      response.end('{"data":[{"id":"one"}]}')
    })
    return `127.0.0.1:${port}`
  }
  const [own, foreign] = [await start(), await start()]
  const provider = compatible(`http://${own}`, { id: 'mine' })
  await app.ask(channels.saveCustomProvider, { provider, apiKeys: { codex: KEY } })
  const probe = { providerId: 'mine', agent: 'codex', baseUrl: `http://${own}/other` } as const
  expect(await app.ask(channels.fetchProviderModels, probe)).toMatchObject({ ok: true, models: [{ id: 'one' }] })
  await app.ask(channels.probeProvider, { ...probe, baseUrl: `http://${foreign}` })
  expect(seen).toEqual([own, `Bearer ${KEY}`, foreign, undefined])
})

test('the limit of a context window is kept per agent and can be taken back', async () => {
  const app = await openProviders()
  const target = { agent: 'codex', providerId: 'openai', modelId: 'gpt-5' } as const
  const related = { ...target, agent: 'pi' } as const
  await app.ask(channels.setModelContextLimit, { ...target, relatedTargets: [related] }, 120_000)
  await app.restart()
  expect(app.providers.getModelContextLimit(related)).toBe(120_000)
  await app.ask(channels.setModelContextLimit, target, null)
  expect(app.providers.getModelContextLimit(target)).toBeNull()
  expect(app.providers.getModelContextLimit(related)).toBe(120_000)
  await expect(app.ask(channels.setModelContextLimit, { ...target, relatedTargets: [target] }, 9000)).rejects.toThrow(
    'distinct harnesses',
  )
})

test('a login is kept by its program, which says whose it is and what it offers', async () => {
  const app = await openProviders()
  const credentials = path.join(app.home, 'home/.claude/.credentials.json')
  const models = [{ id: 'claude-next-9', name: 'Claude Next 9', efforts: ['high' as const] }]
  let starts = 0
  app.providers.loginPrograms.set((providerId) =>
    providerId !== 'anthropic'
      ? null
      : {
          async signIn({ signal, onPage }) {
            starts++
            onPage({ address: 'https://claude.ai/login' })
            await new Promise((resolve, reject) => {
              signal.addEventListener('abort', reject)
              setTimeout(resolve, 50)
            })
            fs.mkdirSync(path.dirname(credentials), { recursive: true })
            fs.writeFileSync(credentials, '{"claudeAiOauth":{"accessToken":"token"}}')
            app.providers.noteLogin('anthropic', { email: 'ada@example.com' })
          },
          async signOut() {
            fs.rmSync(credentials)
            app.providers.noteLogin('anthropic', null)
          },
          listModels: async () => models,
        },
  )
  const anthropic = () => app.providers.listProviders().find(({ id }) => id === 'anthropic')
  const offersNext = () => anthropic()?.models['claude-code']?.some(({ id }) => id === 'claude-next-9')

  await expect(app.ask(channels.providerOAuthLogin, 'anthropic', 'code')).rejects.toThrow('only supported by codex')
  const cancelled = { ok: false, reason: 'cancelled' }
  const given = app.ask(channels.providerOAuthLogin, 'anthropic')
  await app.ask(channels.cancelProviderOAuthLogin, 'anthropic')
  expect(await given).toEqual(cancelled)
  expect(anthropic()).toMatchObject({ connected: false })

  // A page that is loaded anew has forgotten what it waited for.
  const listeners = new Map<string, () => void>()
  const on = (event: string, listener: () => void) => {
    listeners.set(event, listener)
    return () => listeners.delete(event)
  }
  const reloaded = { kind: 'window', window: { isAlive: () => true, on } } as unknown as Caller
  const lost = app.askFrom(reloaded, channels.providerOAuthLogin, 'anthropic')
  listeners.get('ready')?.()
  expect(await lost).toEqual(cancelled)
  starts = 0

  // Two windows share a login, and it goes on for the one that waits.
  const first = app.ask(channels.providerOAuthLogin, 'anthropic')
  const second = app.askFrom(app.newWindow(), channels.providerOAuthLogin, 'anthropic')
  await app.ask(channels.cancelProviderOAuthLogin, 'anthropic')
  expect([await first, await second]).toEqual([cancelled, { ok: true }])
  expect(starts).toBe(1)
  expect(app.pushes).toContain('maker:provider:login-page')
  await vi.waitFor(() => expect(offersNext()).toBe(true))
  expect(anthropic()).toMatchObject({ connected: true, subscriptionAccount: { email: 'ada@example.com' } })

  await app.ask(channels.providerOAuthLogout, 'anthropic')
  expect(anthropic()).toMatchObject({ connected: false })
  expect(anthropic()).not.toHaveProperty('subscriptionAccount')
  expect(offersNext()).toBe(false)
})

test("the agents' own logins are found", async () => {
  const env: Record<string, string> = {}
  const ground = { home: makeUserData(), encryption: makeEncryption(), database: await createTestDatabase() }
  const app = await openProvidersOn({ ...ground, env })
  const connected = () => app.providers.listProviders().flatMap(({ id, connected }) => (connected ? [id] : []))
  const scan = async () =>
    (await app.ask(channels.scanLocalClis)).map(({ installed, loggedIn }) => [installed, loggedIn])
  expect(connected()).toEqual([])
  expect(await scan()).toEqual([
    [false, false],
    [false, false],
  ])

  const write = (name: string, content: unknown) => {
    const file = path.join(app.home, 'home', name)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, JSON.stringify(content))
  }
  write('.claude/settings.json', {})
  const expires = (seconds: number) => `h.${Buffer.from(JSON.stringify({ exp: seconds })).toString('base64url')}.s`
  write('.codex/auth.json', { tokens: { access_token: expires(Date.now() / 1000 + 60), account_id: 'mine' } })
  expect(await scan()).toEqual([
    [true, false],
    [true, true],
  ])
  expect(connected()).toEqual(['openai'])
  write('elsewhere/.credentials.json', { claudeAiOauth: { accessToken: 'token' } })
  expect(connected()).toEqual(['openai'])
  env.CLAUDE_CONFIG_DIR = path.join(app.home, 'home/elsewhere')
  expect(connected()).toEqual(['anthropic', 'openai'])

  const headers = () => app.providers.readLoginHeaders('openai', 'claude-code')
  expect(await headers()).toEqual({ authorization: expect.stringMatching(/^Bearer h\./), 'chatgpt-account-id': 'mine' })

  // Only Codex can renew a login that has run out.
  const expired = expires(Date.now() / 1000 - 60)
  write('.codex/auth.json', { tokens: { access_token: expired, refresh_token: 'again' } })
  expect(await headers()).toBeNull()
  expect(connected()).toEqual(['anthropic'])
  await expect(app.ask(channels.refreshProviderModels, 'openai')).rejects.toMatchObject({ code: 'MODEL_ACCESS_FAILED' })
  const renewed = expires(Date.now() / 1000 + 60)
  const renew = vi.fn(async () => {
    write('.codex/auth.json', { tokens: { access_token: renewed } })
    return renewed
  })
  app.providers.loginPrograms.set(() => ({ signIn: async () => {}, signOut: async () => {}, renew }))
  expect(connected()).toEqual(['anthropic', 'openai'])
  expect(await Promise.all([headers(), headers()])).toEqual([expect.any(Object), expect.any(Object)])
  expect(renew).toHaveBeenCalledOnce()
})

test('a ChatGPT login in the keyring counts, and Codex tells its token', async () => {
  const app = await openProviders()
  const openai = () => app.providers.listProviders().find(({ id }) => id === 'openai')
  const folder = path.join(app.home, 'home/.codex')
  fs.mkdirSync(folder, { recursive: true })
  fs.writeFileSync(path.join(folder, 'config.toml'), 'model = "any"\ncli_auth_credentials_store = "keyring"\n')
  const claims = { exp: Date.now() / 1000 + 60, 'https://api.openai.com/auth': { chatgpt_account_id: 'mine' } }
  const token = `h.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.s`
  const renew = vi.fn(async () => token)
  app.providers.loginPrograms.set(() => ({ signIn: async () => {}, signOut: async () => {}, renew }))
  expect(openai()?.connected).toBe(true)
  const headers = () => app.providers.readLoginHeaders('openai', 'pi')
  for (const _ of [1, 2])
    expect(await headers()).toEqual({ authorization: `Bearer ${token}`, 'chatgpt-account-id': 'mine' })
  expect(renew).toHaveBeenCalledOnce()

  app.pushes.length = 0
  app.providers.noteLogin('openai', null)
  expect([openai()?.connected, app.pushes]).toEqual([false, [channels.onProvidersChanged.name]])
  expect(await headers()).toBeNull()
  app.providers.noteLogin('openai', { email: 'ada@example.com' })
  expect(openai()).toMatchObject({ connected: true, subscriptionAccount: { email: 'ada@example.com' } })
})

test('what is used of a subscription outlives a restart, but not the login', async () => {
  const app = await openProviders()
  const { usage } = agentLoginChannels.maker
  const read = async () =>
    (await app.ask(usage.getSubscription, 'openai'))?.windows.map(({ id, usedPercent }) => [id, usedPercent])
  const ada = { email: 'ada@example.com' }
  app.providers.noteLogin('openai', ada)
  app.providers.noteUsage('openai', {
    isComplete: true,
    windows: [
      { id: 'day', usedPercent: 10 },
      { id: 'week', usedPercent: 20 },
    ],
  })
  app.providers.noteUsage('openai', { isComplete: false, windows: [{ id: 'day', usedPercent: 100, resetsAtMs: 4e12 }] })
  expect(await read()).toEqual([
    ['week', 20],
    ['day', 100],
  ])
  expect(app.providers.usageLimitEnd('openai', 'any')).toBe(4e12)
  expect(app.pushes).toContain(usage.onSubscriptionChanged.name)

  await app.restart()
  await vi.waitFor(async () => expect(await read()).toHaveLength(2))
  app.providers.noteLogin('openai', ada)
  expect(await read()).toHaveLength(2)
  app.providers.noteLogin('openai', { email: 'bob@example.com' })
  expect(await read()).toBe(undefined)

  app.providers.loginPrograms.set(() => ({
    signIn: async () => {},
    signOut: async () => {},
    readUsage: async () => ({ isComplete: true, windows: [{ id: 'day', usedPercent: 1 }] }),
  }))
  await app.ask(usage.refreshSubscription, 'openai')
  expect(await read()).toEqual([['day', 1]])
})
