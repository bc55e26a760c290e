/*
 * Runs the vision bridge against a local model server and a small image file that are set up once
 * for all tests. The helper options builds what the bridge needs for one protocol and lets a test
 * replace single settings; message and session stand for one turn of a user. Further tests cover
 * the reading of image files, the credentials for a provider and the environment for pi.
 */
import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { CatalogProvider, ProviderRouting, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ModelServer, modelServer } from '../../../../../e2e/support/modelServer'
import { webFetch } from '../../responsesToChat/answers.testing'
import { applyAuthStrategy } from './backend'
import { createVisionBridge } from './bridge'
import { MAX_IMAGE_BYTES, toDataUrl } from './dataUrl'
import { buildPiVisionBridgeEnv, PI_VISION_BRIDGE_ENV } from './piEnvironment'
import { readVisionBridgeSettings } from './settings'

let model: ModelServer
let folder: string
let image: string

beforeAll(async () => {
  // The model "blind" is answered with status 400, which lets a test make a backend fail on
  // purpose.
  model = await modelServer([
    { model: 'blind', answer: { status: 400 } },
    { user: 'Describe', answer: { text: 'a red square' } },
  ])
  folder = await mkdtemp(path.join(os.tmpdir(), 'marnu-vision-'))
  image = path.join(folder, 'a.png')
  // These few bytes are enough for the file to be accepted as an image; no test needs a picture
  // that can be shown.
  await writeFile(image, Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex'))
})
afterAll(async () => {
  await model.close()
  await rm(folder, { recursive: true, force: true })
})

const PATHS: Partial<Record<WireProtocol, string>> = {
  'openai-chat': '/v1/chat/completions',
  'openai-responses': '/v1/responses',
  'anthropic-messages': '/v1/messages',
}

/**
 * The stored values are spread last, so they win over the defaults in settings.
 */
const options = (wireProtocol: WireProtocol, stored: object = {}) => ({
  // The blanks around "blind" have to be trimmed while reading, or the model of the session would
  // not be found among the targets.
  settings: () =>
    readVisionBridgeSettings({
      enabled: true,
      targetModels: [' blind '],
      primary: { providerId: 'p', modelId: 'seeing' },
      ...stored,
    }),
  supportsImageInput: () => false,
  resolveBackend: async ({ modelId, providerId }: { modelId: string; providerId: string }) => {
    // The provider "gone" stands for one that can't be resolved.
    if (providerId === 'gone') throw new Error('no such provider')
    // The capital letter matters for the pi test, which expects the credential under a lower-case
    // name.
    const headers = { Authorization: 'Bearer k', 'x-more': '1' }
    return { baseUrl: `${model.url}/v1`, requestPath: PATHS[wireProtocol] ?? '', model: modelId, headers, wireProtocol }
  },
  fetch: webFetch,
})

const message = () => ({
  type: 'user' as const,
  content: [
    { type: 'text', text: 'what is it?' },
    { type: 'image', path: image },
  ] as const,
})
const session = { model: 'blind', sessionId: 's' }

test.each(['openai-chat', 'openai-responses', 'anthropic-messages'] as const)(
  'an image in words, by %s',
  async (protocol) => {
    const answer = await createVisionBridge(options(protocol))(message(), session)
    expect(answer).toMatchObject({
      applied: true,
      message: {
        type: 'user',
        content: [{ text: 'what is it?' }, { type: 'text', text: expect.stringContaining('a red square') }],
      },
    })
    // The question of the user has to reach the describing model together with the one image.
    expect(model.requests.at(-1)).toMatchObject({ imageCount: 1, userText: expect.stringContaining('what is it?') })
  },
)

test('the fallback helps out; without any the message stays and says why', async () => {
  const blind = { providerId: 'p', modelId: 'blind' }
  const helped = options('openai-chat', { primary: blind, fallback: { providerId: 'p', modelId: 'seeing' } })
  expect(await createVisionBridge(helped)(message(), session)).toMatchObject({ applied: true })
  // With no fallback the failure of the primary is the end, and its status shows up in the note.
  const lost = options('openai-chat', { primary: blind })
  expect(await createVisionBridge(lost)(message(), session)).toEqual({
    applied: false,
    note: expect.stringContaining('400'),
  })
  // A model that is not among the targets gets no note, although supportsImageInput says false for
  // it: the list decides.
  expect(await createVisionBridge(options('openai-chat'))(message(), { ...session, model: 'other' })).toEqual({
    applied: false,
  })
})

test('files that are no image, or too much of one', async () => {
  // The name says PNG, but the content decides.
  const other = path.join(folder, 'b.png')
  await writeFile(other, 'no image')
  await expect(toDataUrl(other)).rejects.toThrow('not a supported image (magic-byte check failed)')
  // Here truncate lengthens the file to one byte over the limit. Its content is still no image, so
  // the message about the size shows that the size is checked before the bytes.
  await truncate(other, MAX_IMAGE_BYTES + 1)
  await expect(toDataUrl(other)).rejects.toThrow(
    `image too large (${MAX_IMAGE_BYTES + 1} bytes, limit ${MAX_IMAGE_BYTES})`,
  )
  await expect(toDataUrl(path.join(folder, 'c.png'))).rejects.toMatchObject({
    code: 'unsupported-image',
    message: 'stat image failed',
  })
})

// Each row holds the provider, its strategy, the key that is found and the expected outcome, which
// is either headers or the fields of an error. A missing key is told differently for "pelim",
// where it is the key of the gateway.
test.each<[string, ProviderRouting['authStrategy'], string | undefined, object]>([
  ['own', 'api-key-header', 'k', { 'x-api-key': 'k' }],
  ['own', 'api-key-header', undefined, { code: 'unavailable', message: 'no api key for provider own' }],
  ['own', 'none', 'k', {}],
  ['own', 'oauth-token', 'k', { code: 'unsupported-auth' }],
  ['pelim', 'api-key-header', undefined, { code: 'unavailable', message: 'gateway key unavailable' }],
])('%s with %s and the key %s', async (id, authStrategy, key, expected) => {
  const routing = { codex: { upstream: 'http://a', authStrategy } }
  const provider: CatalogProvider = {
    id,
    name: id,
    source: 'user',
    agents: ['codex'],
    auth: { method: 'apiKey' },
    routing,
    models: {},
  }
  const credentials = {
    apiKey: async () => key,
    gatewayKey: async () => key,
    headersOf: (_: unknown, value: string) => ({ 'x-api-key': value }),
  }
  // The rejection is turned into a value, so that one comparison serves headers and errors alike.
  expect(await applyAuthStrategy(provider, 'codex', credentials).catch((error) => error)).toMatchObject(expected)
})

test('pi gets the way to the models that can be reached', async () => {
  const environment = async (stored: object) => {
    const made = await buildPiVisionBridgeEnv(options('openai-chat', stored), 'blind', 's')
    return made && JSON.parse(made[PI_VISION_BRIDGE_ENV] ?? '')
  }
  const gone = { providerId: 'gone', modelId: 'x' }
  // The comparison is exact: the fallback that can't be resolved leaves no key behind, and the
  // credential has moved out of the headers.
  expect(await environment({ fallback: gone })).toEqual({
    enabled: true,
    primary: {
      baseUrl: `${model.url}/v1`,
      requestPath: '/v1/chat/completions',
      model: 'seeing',
      authorization: 'Bearer k',
      headers: { 'x-more': '1' },
      wireProtocol: 'openai-chat',
    },
  })
  // Without a primary there is nothing to hand over, so the whole variable is missing.
  expect(await environment({ primary: gone })).toBeUndefined()
  expect(await environment({ enabled: false })).toBeUndefined()
})
