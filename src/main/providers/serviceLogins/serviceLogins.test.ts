import { agentLoginChannels } from '@marnu/maker-shared/channels'
import { providerChannels } from '@marnu/maker-shared/channels/providers'
import { expect, onTestFinished, test } from 'vitest'
import { freePort } from '../../../../e2e/support/host'
import { loginServices, XAI_CREDITS, XAI_USER } from '../../../../e2e/support/loginServices'
import { modelServer } from '../../../../e2e/support/modelServer'
import { makeEncryption, makeUserData } from '../../accounts/testAccounts'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { openProvidersOn } from '../testing/openProviders'
import { createServiceLogins } from '.'
import { verifyIdTokenNonce } from './xai'

const channels = providerChannels.maker

const PATIENT = { timeout: 15_000 }

async function open(options: { readonly lifeS?: number; readonly env?: Readonly<Record<string, string>> } = {}) {
  const models = await modelServer([], { models: ['model-one', 'gpt-6-sol'] })
  const services = await loginServices(models, options)
  onTestFinished(async () => {
    await services.close()
    await models.close()
  })
  const pages: string[] = []
  const app = await openProvidersOn({
    home: makeUserData(),
    encryption: makeEncryption(),
    database: await createTestDatabase(),
    fetch: services.fetch,
    openPage: async (page) => void pages.push(page),
    env: options.env ?? {},
  })
  const viewOf = (id: string) => app.providers.listProviders().find((provider) => provider.id === id)
  return { app, services, pages, viewOf }
}

test('a confirmed code connects a service with its models; renewed tokens replace those that end', async () => {
  // Every token is about to end.
  const { app, services, viewOf } = await open({ lifeS: 30 })
  const signingIn = app.ask(channels.providerOAuthLogin, 'nous')
  await expect.poll(() => app.pushes, PATIENT).toContain(channels.onProviderLoginPage.name)
  expect(viewOf('nous')).toBeUndefined()
  services.confirm()
  expect(await signingIn).toEqual({ ok: true })
  expect(viewOf('nous')).toMatchObject({ source: 'user', connected: true, auth: { method: 'oauth' } })
  expect(viewOf('nous')?.models.codex?.map(({ id }) => id)).toContain('model-one')

  // Two at once renew it once: the second refresh token would be refused.
  const headers = () => app.providers.readLoginHeaders('nous', 'codex')
  const both = await Promise.all([headers(), headers()])
  expect(both).toEqual([{ authorization: 'Bearer access-2' }, { authorization: 'Bearer access-2' }])
  await app.restart()
  await app.ask(channels.refreshProviderModels, 'nous')

  services.endLogins()
  await headers()
  expect(viewOf('nous')).toMatchObject({ connected: true, loginRefused: true })
  await app.ask(channels.disconnectCustomProvider, 'nous')
  expect(app.accounts.secrets.genericOAuthSecretIo.readStrict('nous')).toBeNull()
})

test('a service that is out of reach for a while has not ended the login', async () => {
  const { app, services, viewOf } = await open({ lifeS: 0.001 })
  services.confirm()
  await app.ask(channels.providerOAuthLogin, 'nous')
  await services.close()
  await expect(app.providers.readLoginHeaders('nous', 'codex')).rejects.toThrow('could not be renewed')
  expect(viewOf('nous')).not.toHaveProperty('loginRefused')
})

test('nobody but the service itself gets its login', async () => {
  const { app, services } = await open()
  services.confirm()
  await app.ask(channels.providerOAuthLogin, 'nous')
  const stored = await app.ask(channels.getCustomProvider, 'nous')
  if (!stored?.runtimes.codex) throw new Error('not there')
  const codex = { ...stored.runtimes.codex, baseUrl: 'https://elsewhere.test/v1' }
  await app.ask(channels.saveCustomProvider, { provider: { ...stored, runtimes: { ...stored.runtimes, codex } } })
  expect(await app.providers.readLoginHeaders('nous', 'codex')).toBeNull()
  expect(await app.providers.readLoginHeaders('nous', 'pi')).not.toBeNull()
})

test('GitHub’s login gets tokens for Copilot, whose address they name', async () => {
  const { app, services, viewOf } = await open({ env: { TOVRA_COPILOT_CLIENT_ID: 'marnu' } })
  const presets = async () => (await app.ask(channels.listProviderPresets)).map(({ id }) => id)
  expect(await presets()).toContain('github-copilot')
  services.confirm()
  expect(await app.ask(channels.providerOAuthLogin, 'github-copilot')).toEqual({ ok: true })
  expect(viewOf('github-copilot')?.routing.codex?.upstream).toBe('https://api.business.githubcopilot.com')
  expect(viewOf('github-copilot')?.models.codex).not.toHaveLength(0)
  expect(await app.providers.readLoginHeaders('github-copilot', 'codex')).toMatchObject({
    authorization: expect.stringMatching(/^Bearer access-1;/),
    'copilot-integration-id': 'vscode-chat',
  })

  // The next login is that of an account which is served elsewhere.
  const stored = await app.ask(channels.getCustomProvider, 'github-copilot')
  if (!stored?.runtimes.codex) throw new Error('not there')
  const codex = { ...stored.runtimes.codex, baseUrl: 'https://api.individual.githubcopilot.com' }
  await app.ask(channels.saveCustomProvider, { provider: { ...stored, runtimes: { ...stored.runtimes, codex } } })
  expect(await app.ask(channels.providerOAuthLogin, 'github-copilot')).toEqual({ ok: true })
  expect(viewOf('github-copilot')?.routing.codex?.upstream).toBe('https://api.business.githubcopilot.com')
})

test('a login connects a provider that ships, until the user signs out', async () => {
  const port = await freePort()
  const env = { TOVRA_XAI_CLIENT_ID: 'marnu', TOVRA_XAI_REDIRECT_PORT: String(port) }
  const { app, services, pages, viewOf } = await open({ env })
  expect(viewOf('xai')).toMatchObject({ connected: false, hasLogin: true, hasCodeLogin: true })
  expect(app.providers.findOutage('xai')).toMatch(/^Nobody is signed in to "xAI".*select an available provider/)
  const signingIn = app.ask(channels.providerOAuthLogin, 'xai')
  await expect.poll(() => pages, PATIENT).toHaveLength(1)
  const [page = ''] = pages
  expect(page).toMatch(
    /^https:\/\/auth\.x\.ai\/oauth2\/authorize\?response_type=code&client_id=marnu&redirect_uri=http%3A/,
  )
  // Any page can ask there, and ends nothing.
  expect((await fetch(`http://127.0.0.1:${port}/callback?error=access_denied&state=guessed`)).status).toBe(404)
  expect(await services.agree(page)).toBe(200)
  expect(await signingIn).toEqual({ ok: true })
  const models = () => viewOf('xai')?.models.codex?.map(({ id }) => id)
  await expect.poll(models, PATIENT).toContain('model-one')
  expect(viewOf('xai')).toMatchObject({ connected: true, subscriptionAccount: { email: XAI_USER.email } })
  const { usage } = agentLoginChannels.maker
  const inWeek = { minutes: 10_080, resetsAtMs: Date.parse(XAI_CREDITS.config.currentPeriod.end) }
  expect(await app.ask(usage.refreshSubscription, 'xai')).toMatchObject({
    windows: [{ id: 'credits', usedPercent: 37.5, ...inWeek }],
  })

  // Agents of before still have the former token. A refusal gets a new one, once, and the user hears nothing of it.
  const refuse = async (token: string) => {
    const headers = { authorization: `Bearer ${token}` }
    app.providers.reportLoginRefused('xai', 'codex', { status: 401, headers })
  }
  const token = async () => (await app.providers.readLoginHeaders('xai', 'codex'))?.authorization
  await Promise.all([refuse('access-1'), refuse('access-1'), refuse('access-0')])
  await expect.poll(token, PATIENT).toBe('Bearer access-2')
  await refuse('access-1')
  expect(viewOf('xai')).not.toHaveProperty('loginRefused')
  await refuse('access-2')
  await expect.poll(() => viewOf('xai')?.loginRefused, PATIENT).toBe(true)
  expect(await token()).toBe('Bearer access-2')

  // The next start has the models before anybody can be asked.
  await services.close()
  await app.restart()
  expect(models()).toContain('model-one')
  await app.ask(channels.providerOAuthLogout, 'xai')
  expect(viewOf('xai')).toMatchObject({ connected: false })
  expect(await app.ask(usage.getSubscription, 'xai')).toBeNull()
  expect(models()).not.toContain('model-one')
})

test('a code signs in to xAI where the browser has no way back, and another login’s answer is refused', async () => {
  const { app, services, viewOf } = await open({ env: { TOVRA_XAI_CLIENT_ID: 'marnu' } })
  services.confirm()
  expect(await app.ask(channels.providerOAuthLogin, 'xai', 'code')).toEqual({ ok: true })
  expect(viewOf('xai')).toMatchObject({ connected: true })
  const tokenOf = (claims: object) => `h.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.s`
  for (const good of [undefined, '', 'x.y', tokenOf({}), tokenOf({ nonce: 'ours' })]) verifyIdTokenNonce(good, 'ours')
  expect(() => verifyIdTokenNonce(tokenOf({ nonce: 'theirs' }), 'ours')).toThrow('疑似重放')
})

test('a removed login comes back, unless there is a new one', async () => {
  const { app, services } = await open()
  const { fetch } = services
  const log = { debug: () => {}, info: () => {}, warn: () => {}, error: () => {}, fatal: () => {} }
  const logins = createServiceLogins({
    ...{ env: {}, accounts: app.accounts, fetch, log, now: Date.now },
    ...{ openPage: async () => {}, connect: async () => {}, onEnded: () => {} },
  })
  const store = app.accounts.secrets.genericOAuthSecretIo
  store.write('nous', 'the login')
  const remove = () => logins.removeSubscriptionAccountCredentialsReversibly('nous')
  const restore = remove()
  expect(store.readStrict('nous')).toBeNull()
  expect([restore(), store.readStrict('nous')]).toEqual([true, 'the login'])
  const restoreLate = remove()
  store.write('nous', 'a new login')
  expect([restoreLate(), store.readStrict('nous')]).toEqual([false, 'a new login'])
})

test('a service that gives no program in without registration is offered only with a client id', async () => {
  const { app } = await open()
  const presets = (await app.ask(channels.listProviderPresets)).map(({ id }) => id)
  expect(presets).toContain('nous')
  expect(presets).not.toContain('github-copilot')
})

test('OpenRouter makes a key, which is stored like a typed one; only the browser’s own way back counts', async () => {
  const { app, services, pages, viewOf } = await open()
  const signIn = async () => {
    const before = pages.length
    const result = app.ask(channels.providerOAuthLogin, 'openrouter')
    await expect.poll(() => pages.length, PATIENT).toBe(before + 1)
    const page = pages.at(-1) ?? ''
    const { origin } = new URL(new URL(page).searchParams.get('callback_url') ?? '')
    expect((await fetch(`${origin}/?code=agreed`)).status).toBe(404)
    expect(await services.agree(page)).toBe(200)
    return result
  }
  expect(await signIn()).toEqual({ ok: true })
  expect(viewOf('openrouter')).toMatchObject({ connected: true, auth: { method: 'apiKey' } })
  expect(app.accounts.secrets.readCustomProviderKey('openrouter', 'pi')).toBe('access-1')
  expect(await signIn()).toEqual({ ok: true })
  expect(app.accounts.secrets.readCustomProviderKey('openrouter', 'pi')).toBe('access-2')
})
