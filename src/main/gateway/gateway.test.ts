import fs from 'node:fs'
import type { IncomingHttpHeaders } from 'node:http'
import path from 'node:path'
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import { modelAccessChannels, providerChannels } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type AccountApp, startAccountApp } from '../compose/accountApp.testing'
import { createOwnAccess } from '../media/generation'
import { createModelProxy } from '../modelProxy'
import { codexHeaders, piHeaders } from '../modelProxy/testProxy'

const gatewayOf = ({ providers }: AccountApp) => providers.listProviders().find(({ id }) => id === 'pelim')
const { modelAccess } = modelAccessChannels

async function startSignedIn() {
  const app = await startAccountApp()
  await app.signIn('ada@example.com')
  await vi.waitFor(async () => expect(await app.ask(modelAccess.readStatus)).toMatchObject({ state: 'ok' }))
  return app
}

/** Asks a model as an agent's process would. */
function proxyOf({ accounts, providers, network }: AccountApp, providerId = 'pelim') {
  const proxy = createModelProxy({ accounts, providers, catalog: providers.catalog, network })
  onTestFinished(() => proxy.dispose())
  const session = { sessionId: 's', providerId }
  const post = (address: string, headers: Record<string, string>, body: object) =>
    fetch(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    })
  const messages = [{ role: 'user', content: 'hello' }]
  const asks: Record<AgentKind, (model: string, more?: object) => Promise<Response>> = {
    async 'claude-code'(model) {
      const { env } = await proxy.prepareClaudeCode({ ...session, model })
      return post(`${env.ANTHROPIC_BASE_URL}/v1/messages`, {}, { model, max_tokens: 9, messages })
    },
    async codex(model, more) {
      const { config } = await proxy.prepareCodex({ ...session, model })
      const [provider] = Object.values(config.model_providers as Record<string, { base_url: string }>)
      return post(`${provider?.base_url}/responses`, codexHeaders(config), { model, input: 'hello', ...more })
    },
    async pi(model) {
      const access = await proxy.preparePi({ ...session, model })
      const { models = [] } = access.modelsFile.providers[`marnu-byom-${providerId}`] ?? {}
      const found = models.find(({ id }) => id === model)
      const [way, body] =
        found?.api === 'anthropic-messages'
          ? ['/v1/messages', { max_tokens: 9, messages }]
          : found?.api === 'openai-responses'
            ? ['/responses', { input: 'hello' }]
            : ['/chat/completions', { messages }]
      return post(`${found?.baseUrl}${way}`, piHeaders(access), { model, ...body })
    },
  }
  return asks
}

test('all three agents work with the models of the account, and a refused key is renewed without their notice', async () => {
  const app = await startSignedIn()
  const ask = proxyOf(app)
  for (const agent of ['claude-code', 'codex', 'pi'] as const) {
    for (const model of ['claude-opus-4-6', 'gpt-5.4']) {
      expect((await ask[agent](model)).status, `${agent} with ${model}`).toBe(200)
    }
  }
  const spoken = app.service.gateway.model.requests.map(({ protocol }) => protocol)
  expect(new Set(spoken)).toEqual(new Set(['anthropic-messages', 'openai-responses']))

  // Another computer has asked for a new key.
  const told = vi.fn()
  app.access.onCredentialsChanged(told)
  app.service.gateway.rotateAll()
  const answers = await Promise.all(['a', 'b', 'c'].map(() => ask['claude-code']('claude-opus-4-6')))
  expect(answers.map(({ status }) => status)).toEqual([200, 200, 200])
  expect(app.service.count('/api/model-access/credentials/rotate')).toBe(0)
  expect(app.access.credentials()?.apiKey).toBe(app.service.gateway.keys()[0])
  expect(told).toHaveBeenCalledTimes(1)
  const dear = gatewayOf(app)?.models.pi?.find(({ id }) => id === 'claude-fable-5')
  expect(dear).toMatchObject({ availability: 'requires_payment' })
})

test.each(['', '/v1/'])('an organisation brings providers of its own, whose address ends in "%s"', async (end) => {
  const app = await startAccountApp()
  const { gateway, urls } = app.service
  const ofAcme = ({ authorization, 'x-api-key': key }: IncomingHttpHeaders) =>
    /^(Bearer )?acme-key$/.test(`${authorization ?? key}`)
  gateway.accepts = ofAcme
  const painter = { id: 'brush', mode: 'image_generation' }
  gateway.organizationProviders = [
    { id: 'acme', name: 'Acme', models: [{ id: 'claude-opus-4-6' }, { id: 'gpt-5.4', agents: ['codex'] }] },
    { id: 'acme-art', name: 'Acme Art', models: [painter] },
    { id: 'keyless', name: 'Keyless', models: [{ id: 'gpt-5.4' }] },
  ]
  gateway.organizationKeys = ['acme', 'acme-art'].map((providerId) => {
    return { providerId, connectionRevision: 1, endpoint: urls.global + end, apiKey: 'acme-key' }
  })
  await app.signIn('ada@example.com')
  await vi.waitFor(() => expect(gatewayOf(app)).toBeDefined())
  const shown = app.providers.listProviders().filter(({ source }) => source === 'organization')
  expect(shown.map(({ id, connected }) => [id, connected])).toEqual([
    ['acme', true],
    ['acme-art', true],
  ])
  const ask = proxyOf(app, 'acme')
  for (const agent of AGENT_KINDS) expect((await ask[agent]('claude-opus-4-6')).status, agent).toBe(200)

  // Its pictures are made by who makes those of the user's own keys.
  const { accounts, providers } = app
  const access = createOwnAccess({ providers, secrets: accounts.secrets, fetch })
  const model = access.listModels().find(({ providerId }) => providerId === 'acme-art')
  if (!model) throw new Error('no pictures')
  const owner = app.captureOwner()
  const order = { id: 'o', model, owner, signal: AbortSignal.timeout(10_000) }
  expect(await access.make(order, { prompt: 'a boat', pictures: [] }, async () => {})).toEqual(
    app.service.media.picture,
  )
})

test('Codex tells Grok of its tools as Grok knows them, also behind the gateway', async () => {
  const app = await startAccountApp()
  app.service.gateway.models.push({ id: 'x-ai/grok-5' })
  await app.signIn('ada@example.com')
  await vi.waitFor(() => expect(gatewayOf(app)).toBeDefined())
  const ask = proxyOf(app)
  const kindsFor = async (model: string) => {
    await ask.codex(model, { tools: [{ type: 'custom', name: 'apply_patch', description: 'Changes files.' }] })
    return app.service.gateway.model.requests.at(-1)?.body.tools.map(({ type }: { type: string }) => type)
  }
  expect([await kindsFor('gpt-5.4'), await kindsFor('x-ai/grok-5')]).toEqual([['custom'], ['function']])
})

test('a key that stays refused is exchanged once and not again and again', async () => {
  const app = await startSignedIn()
  const { accepts } = app.service.gateway
  app.service.gateway.accepts = () => false
  const ask = proxyOf(app)
  expect((await ask['claude-code']('claude-opus-4-6')).status).toBe(401)
  expect((await ask['claude-code']('claude-opus-4-6')).status).toBe(401)
  expect(app.service.count('/api/model-access/credentials/rotate')).toBe(1)
  expect(gatewayOf(app)).toMatchObject({ loginRefused: true })
  app.service.gateway.accepts = accepts
  expect((await ask['claude-code']('claude-opus-4-6')).status).toBe(200)
})

test('models and prices outlast a cloud that no longer answers, and go when the account may not use them', async () => {
  const app = await startSignedIn()
  app.service.fail('/api/model-access/credentials', { kind: 'status', status: 503 })
  await expect(app.ask(modelAccess.refresh)).rejects.toThrow('MODEL_ACCESS_DISABLED')
  expect(await app.ask(modelAccess.readStatus)).toEqual({ state: 'failed', accountTier: null })
  await app.app.restart()
  expect(gatewayOf(app)).toMatchObject({ connected: true, name: 'Marnu AI' })
  const [opus] = gatewayOf(app)?.models['claude-code'] ?? []
  expect(opus?.charged).toEqual({ currency: 'USD', input: 5, output: 25, discount: 0.2 })
  expect(opus?.cost).toEqual({ input: 4, output: 20 })

  const written = fs
    .readdirSync(app.app.home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => fs.readFileSync(path.join(entry.parentPath, entry.name), 'latin1'))
  expect(written.join()).not.toContain(app.access.credentials()?.apiKey)
})

test('what the service withdraws is gone at once, and its next owner finds nothing of the last one', async () => {
  const app = await startSignedIn()
  const told = vi.fn()
  app.access.onCredentialsChanged(told)
  app.service.gateway.status = 'disabled'
  await app.ask(modelAccess.refresh)
  expect(await app.ask(modelAccess.readStatus)).toMatchObject({ state: 'disabled' })
  expect([gatewayOf(app), app.access.credentials()]).toEqual([undefined, null])
  await vi.waitFor(() => expect(told).toHaveBeenCalled())

  app.service.gateway.status = 'ok'
  await app.ask(modelAccess.refresh)
  const ofAda = app.access.credentials()?.apiKey ?? ''
  app.service.fail('/api/model-access/credentials', { kind: 'hang' })
  await app.signIn('bob@example.com')
  expect([gatewayOf(app), app.access.credentials()]).toEqual([undefined, null])
  // A late refusal of the last owner's request gets no key of this one.
  expect(await app.access.renew(ofAda)).toBeNull()
})

test.each([
  ['another host without encryption', 'http://models.example.com'],
  ['a password in it', 'https://me:secret@models.example.com'],
  ['a query', 'https://models.example.com/?to=elsewhere'],
  ['no address', 'javascript:alert(1)'],
])('no key goes to an address with %s', async (_, endpoint) => {
  const app = await startSignedIn()
  const before = app.access.credentials()
  app.service.gateway.endpoint = endpoint
  await expect(app.ask(modelAccess.refresh)).rejects.toThrow('MODEL_ACCESS_FAILED')
  expect(app.access.credentials()).toEqual(before)
})

test('malformed models are passed over, and a list of another kind changes nothing', async () => {
  const app = await startSignedIn()
  const { gateway } = app.service
  gateway.models = [
    { id: '--model', name: 'an option of a program' },
    { id: 'plain' },
    { id: 'plain', name: 'again' },
    { id: 'later', availability: 'on the moon' },
    { id: 'picture', mode: 'image_generation' },
  ]
  await app.ask(providerChannels.maker.refreshProviderModels, 'pelim')
  expect(gatewayOf(app)?.models.codex).toMatchObject([{ id: 'plain' }, { availability: 'requires_payment' }])
  const found = app.providers.catalog.getActiveCatalog().providers.find(({ id }) => id === 'pelim')
  expect(found?.imageModels?.map(({ id }) => id)).toEqual(['picture'])
  gateway.schemaVersion = 6
  await expect(app.ask(modelAccess.refresh)).rejects.toThrow('response.schemaVersion must be 5')
  expect(gatewayOf(app)?.models.codex).toHaveLength(2)
})
