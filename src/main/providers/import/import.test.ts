import type { CustomProviderConfig } from '@marnu/maker-shared/channels/providers'
import { providerChannels } from '@marnu/maker-shared/channels/providers'
import { expect, onTestFinished, test } from 'vitest'
import { modelServer } from '../../../../e2e/support/modelServer'
import { makeEncryption, makeUserData } from '../../accounts/testAccounts'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { openProvidersOn } from '../testing/openProviders'
import { decodeLinkData, readImportText } from './importText'

const channels = providerChannels.providerImport
const OLD_KEY = 'sk-the-key-of-before-1111'
const NEW_KEY = 'sk-the-imported-key-2222'

const linkOf = (draft: unknown) =>
  `marnu://import/provider?data=${Buffer.from(JSON.stringify(draft)).toString('base64url')}`

const runtimesAt = (baseUrl: string): CustomProviderConfig['runtimes'] => ({
  codex: { baseUrl, wireProtocol: 'openai-chat', models: [{ id: 'scripted-model', name: 'Scripted' }] },
})
const draftAt = (baseUrl: string, id = 'team') => ({
  kind: 'custom',
  config: { id, name: 'Team', runtimes: runtimesAt(baseUrl) },
  keys: { codex: NEW_KEY },
})

const openProviders = async (home = makeUserData(), encryption = makeEncryption()) =>
  openProvidersOn({ home, encryption, database: await createTestDatabase() })

type App = Awaited<ReturnType<typeof openProviders>>
const keyOf = (app: App, id = 'team') => app.accounts.secrets.readCustomProviderKey(id, 'codex')
const idsOf = ({ providers }: App) => providers.listProviders().map(({ id }) => id)
const saveTeam = (app: App, baseUrl: string) =>
  app.ask(providerChannels.maker.saveCustomProvider, {
    provider: { id: 'team', name: 'Our team', runtimes: runtimesAt(baseUrl) },
    apiKeys: { codex: OLD_KEY },
  })

test('an import changes nothing until it is confirmed, and the provider then works at once', async () => {
  const server = await modelServer([], { models: ['found-model'] })
  onTestFinished(() => server.close())
  const app = await openProviders()
  const variables = `Set these:\nexport OPENAI_BASE_URL="${server.url}/v1"\nexport OPENAI_API_KEY=${NEW_KEY}`
  const shown = await app.ask(channels.preview, variables)
  expect(shown).toMatchObject({ action: 'create', replacesKey: false, addresses: [`${server.url}/v1`] })
  expect(shown.keyEnds).toEqual(['2222'])
  expect(JSON.stringify(shown)).not.toContain(NEW_KEY)
  expect(idsOf(app)).not.toContain(shown.providerId)
  expect(server.requests).toEqual([])

  expect(await app.ask(channels.test, shown.previewId)).toMatchObject({ ok: true })
  expect(server.requests.map(({ headers }) => headers.authorization)).toEqual([`Bearer ${NEW_KEY}`])
  expect(idsOf(app)).not.toContain(shown.providerId)

  const { id } = await app.ask(channels.confirm, shown.previewId)
  const view = app.providers.listProviders().find((one) => one.id === id)
  expect(view).toMatchObject({ connected: true, models: { 'claude-code': [{ id: 'found-model' }] } })
  await expect(app.ask(channels.confirm, shown.previewId)).rejects.toThrow('preview this import again')
})

test('a key replaces another one only where the addresses are the same, and is said to', async () => {
  const app = await openProviders()
  await saveTeam(app, 'https://models.test/v1')
  const shown = await app.ask(channels.preview, linkOf(draftAt('https://models.test/v1/')))
  expect(shown).toMatchObject({ action: 'update', name: 'Our team', replacesKey: true, canCreate: false })
  expect(keyOf(app)).toBe(OLD_KEY)
  await app.ask(channels.confirm, shown.previewId)
  expect(keyOf(app)).toBe(NEW_KEY)
  expect(app.providers.listProviders().find(({ id }) => id === 'team')?.name).toBe('Our team')

  // The same id elsewhere would send the key that is there to a stranger.
  const elsewhere = draftAt('https://stranger.test/v1')
  await expect(app.ask(channels.preview, linkOf(elsewhere))).rejects.toThrow('already in use')
  await expect(app.ask(channels.preview, linkOf(elsewhere), 'team')).rejects.toThrow('destinations changed')
})

test('what changed since the preview has to be seen first', async () => {
  const app = await openProviders()
  const made = await app.ask(channels.preview, linkOf(draftAt('https://models.test/v1')))
  await saveTeam(app, 'https://models.test/v1')
  await expect(app.ask(channels.confirm, made.previewId)).rejects.toThrow('provider list changed')

  const update = await app.ask(channels.preview, linkOf(draftAt('https://models.test/v1')))
  await saveTeam(app, 'https://moved.test/v1')
  await expect(app.ask(channels.confirm, update.previewId)).rejects.toThrow('provider list changed')
  expect(keyOf(app)).not.toBe(NEW_KEY)

  const google = await app.ask(channels.preview, linkOf({ kind: 'builtin', provider: 'google', key: NEW_KEY }))
  expect(google).toMatchObject({ action: 'replace-key', replacesKey: false })
  await app.ask(providerChannels.maker.storeBuiltinApiKey, 'google', OLD_KEY)
  await expect(app.ask(channels.confirm, google.previewId)).rejects.toThrow('provider list changed')
  expect(app.accounts.secrets.providerKeys.get('google')).toBe(OLD_KEY)
})

test('keys that a removed provider left behind are not for one that is imported', async () => {
  const app = await openProviders()
  app.accounts.secrets.storeCustomProviderKey('team', 'codex', OLD_KEY)
  const { keys: _, ...withoutKey } = draftAt('https://stranger.test/v1')
  const { previewId } = await app.ask(channels.preview, linkOf(withoutKey))
  await app.ask(channels.confirm, previewId)
  expect(keyOf(app)).toBe(null)
})

test.each([
  ['a preset', { kind: 'custom', presetId: 'deepseek', presetApiKey: NEW_KEY }, 'https://api.deepseek.com'],
  ['a server without a key', { kind: 'custom', presetId: 'ollama', presetApiKey: NEW_KEY }, 'unsupported API-key'],
  ['a preset without its address', { kind: 'custom', presetId: 'azure-openai', presetApiKey: NEW_KEY }, 'no supported'],
  [
    'a login of the user',
    {
      ...draftAt('https://a.test'),
      config: { name: 'x', auth: { method: 'oauth' }, runtimes: runtimesAt('https://a.test') },
    },
    'auth method',
  ],
  ['a password in the address', draftAt('https://me:secret@a.test'), 'without embedded credentials'],
  ['a query after the address', draftAt('https://a.test/?to='), 'valid URL'],
  ['a foreign scheme', draftAt('file:///etc/passwd'), 'http(s) URL'],
  ['a key with a line break', { ...draftAt('https://a.test'), keys: { codex: 'sk-a\nx-b: c' } }, 'must be an API key'],
  ['a key for nobody', { ...draftAt('https://a.test'), keys: { pi: NEW_KEY } }, 'no runtime'],
])('an import with %s', async (_case, draft, expected) => {
  const app = await openProviders()
  const outcome = await app.ask(channels.preview, linkOf(draft)).then(JSON.stringify, String)
  expect(outcome).toContain(expected)
  expect(outcome).not.toContain(NEW_KEY)
})

test('the configuration is found in what people paste', () => {
  const draft = { kind: 'custom', presetId: 'deepseek', presetApiKey: NEW_KEY }
  expect(readImportText(`Hi! Use (${linkOf(draft)}) for it.`)).toEqual(draft)
  expect(readImportText(`\`\`\`json\n${JSON.stringify(draft, null, 2)}\n\`\`\``)).toEqual(draft)
  const env = { ANTHROPIC_BASE_URL: 'https://a.test', ANTHROPIC_AUTH_TOKEN: NEW_KEY, ANTHROPIC_MODEL: 'm' }
  const found = readImportText(JSON.stringify({ env }))
  expect(found).toMatchObject({ config: { name: 'a.test', runtimes: { pi: { models: [{ id: 'm' }] } } } })
  expect(readImportText(`$env:ANTHROPIC_API_KEY = '${NEW_KEY}'`)).toMatchObject({ presetId: 'anthropic-api' })
  expect(() => readImportText('hello { there }')).toThrow('no provider configuration')
  expect(() => decodeLinkData('e30=')).toThrow('not valid base64url')
  expect(() => decodeLinkData('e31')).toThrow('not canonical')
  expect(() => decodeLinkData(Buffer.from([0xff, 0xfe]).toString('base64url'))).toThrow('not valid UTF-8')
})
