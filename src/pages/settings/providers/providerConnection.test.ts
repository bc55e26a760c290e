import type { ProviderProbe, ProviderProbeCode } from '@marnu/maker-shared/channels'
import type { ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { expect, test } from 'vitest'
import { readTypedAddress } from './providerAddresses'
import { type ConnectInput, type ConnectTarget, connectProvider } from './providerConnection'

const deepseek: ProviderPreset = {
  id: 'deepseek',
  name: 'DeepSeek',
  runtimes: {
    'claude-code': { baseUrl: 'https://api.deepseek.com/anthropic', wireProtocol: 'anthropic-messages' },
    pi: { baseUrl: 'https://api.deepseek.com', wireProtocol: 'openai-chat' },
  },
}
const ollama: ProviderPreset = {
  id: 'ollama',
  name: 'Ollama',
  auth: { method: 'none' },
  runtimes: {
    'claude-code': { baseUrl: 'http://127.0.0.1:11434', baseUrlEditable: true, wireProtocol: 'anthropic-messages' },
    codex: {
      baseUrl: 'http://127.0.0.1:11434/v1',
      baseUrlEditable: true,
      wireProtocol: 'openai-chat',
      modelsUrl: 'http://127.0.0.1:11434/v1/models',
    },
  },
}

interface Server {
  /** What is answered to a request for the model list, or a list of ids. */
  readonly list?: (probe: ProviderProbe) => ProviderProbeCode | readonly string[]
  readonly message?: (probe: ProviderProbe) => ProviderProbeCode | 'ok'
}

async function connect(target: ConnectTarget, input: Partial<ConnectInput>, server: Server = {}, signal?: AbortSignal) {
  const saves: { provider: { runtimes: object }; apiKeys?: object }[] = []
  const asked: ProviderProbe[] = []
  const { list = () => ['model'], message = () => 'ok' } = server
  const result = await connectProvider({
    host: {
      fetchProviderModels: async (probe) => {
        asked.push(probe)
        const answer = list(probe)
        return typeof answer === 'string'
          ? { ok: false, code: answer }
          : { ok: true, models: answer.map((id) => ({ id, name: id })) }
      },
      probeProvider: async (probe) => {
        asked.push(probe)
        const answer = message(probe)
        return answer === 'ok' ? { ok: true, latencyMs: 1 } : { ok: false, code: answer }
      },
      saveCustomProvider: async (save) => {
        saves.push(save)
        return { ok: true, id: save.provider.id }
      },
      storeBuiltinApiKey: async () => ({ ok: true }),
    },
    target,
    input: { apiKey: '', address: '', modelId: '', headers: [], ...input },
    takenIds: ['deepseek'],
    takenNames: ['DeepSeek'],
    onStep: () => {},
    signal: signal ?? new AbortController().signal,
  })
  return { result, saved: saves[0], asked }
}

test('a second account of a service gets an id and a name of its own, and its key for every agent', async () => {
  const { result, saved } = await connect({ kind: 'preset', preset: deepseek }, { apiKey: ' sk-1 ' })
  expect(result).toEqual({ ok: true, providerId: 'deepseek-2', name: 'DeepSeek 2' })
  expect(saved?.provider).toMatchObject({ name: 'DeepSeek 2', auth: { method: 'apiKey' } })
  expect(saved?.apiKeys).toEqual({ 'claude-code': 'sk-1', pi: 'sk-1' })
})

test.each<[string, ConnectTarget, Partial<ConnectInput>, Server, string]>([
  [
    'a wrong key at a service whose model list is public',
    { kind: 'preset', preset: deepseek },
    { apiKey: 'wrong' },
    { message: () => 'AUTH_INVALID' },
    'AUTH_INVALID',
  ],
  [
    'an official service without a connection',
    { kind: 'preset', preset: deepseek },
    { apiKey: 'k' },
    { list: () => 'ADDRESS_INVALID' },
    'NO_CONNECTION',
  ],
  ['no key', { kind: 'preset', preset: deepseek }, {}, {}, 'KEY_MISSING'],
  ['a server elsewhere without a key', { kind: 'address' }, { address: 'models.test' }, {}, 'KEY_NEEDED_ELSEWHERE'],
  [
    'a header without a name',
    { kind: 'address' },
    { address: 'models.test', headers: [{ name: '', value: 'secret' }] },
    {},
    'HEADERS_INVALID',
  ],
  ['no address', { kind: 'address' }, {}, {}, 'ADDRESS_MISSING'],
  ['something else', { kind: 'address' }, { address: 'not an address' }, {}, 'ADDRESS_INVALID'],
  [
    'a local server that is down',
    { kind: 'preset', preset: ollama },
    { address: 'http://127.0.0.1:11434' },
    { list: () => 'UNREACHABLE' },
    'UNREACHABLE',
  ],
  [
    'a server without a model list',
    { kind: 'address' },
    { address: 'models.test', apiKey: 'k' },
    {
      list: () => 'NOT_FOUND',
      message: ({ wireProtocol }) => (wireProtocol === 'openai-chat' ? 'MODEL_NOT_FOUND' : 'NOT_FOUND'),
    },
    'MODELS_UNKNOWN',
  ],
  [
    'a web server that is no model provider',
    { kind: 'address' },
    { address: 'shop.test', apiKey: 'k' },
    { list: () => 'INVALID_RESPONSE', message: () => 'NOT_FOUND' },
    'NOT_FOUND',
  ],
  [
    'a model that the server does not have',
    { kind: 'address' },
    { address: 'models.test', apiKey: 'k', modelId: 'gone' },
    {
      list: () => 'NOT_FOUND',
      message: ({ wireProtocol }) => (wireProtocol === 'openai-chat' ? 'MODEL_NOT_FOUND' : 'NOT_FOUND'),
    },
    'MODEL_NOT_FOUND',
  ],
])('%s is told and nothing is stored', async (_, target, input, server, code) => {
  const { result, saved } = await connect(target, input, server)
  expect(result).toMatchObject({ ok: false, problem: { code } })
  expect(saved).toBeUndefined()
})

test('a server elsewhere that wants a header and no key gets it with every question, and keeps it', async () => {
  const headers = [
    { name: 'x-access-token ', value: ' t ' },
    { name: '', value: '' },
  ]
  const { result, saved, asked } = await connect({ kind: 'address' }, { address: 'models.test', headers })
  expect(result.ok).toBe(true)
  const sent = { 'x-access-token': 't' }
  expect(asked.length).toBeGreaterThan(1)
  expect(asked.filter((probe) => probe.headers?.['x-access-token'] !== 't')).toEqual([])
  expect(saved).not.toHaveProperty('apiKeys')
  expect(saved?.provider).toMatchObject({
    auth: { method: 'apiKey' },
    runtimes: { 'claude-code': { headers: sent }, codex: { headers: sent }, pi: { headers: sent } },
  })
})

test('a server of unknown kind is spoken to in the protocols that it answers', async () => {
  const { saved } = await connect(
    { kind: 'address' },
    { address: 'https://gate.test/team/v1/chat/completions', apiKey: 'k' },
    { message: ({ wireProtocol }) => (wireProtocol === 'openai-responses' ? 'NOT_FOUND' : 'ok') },
  )
  expect(saved?.provider.runtimes).toMatchObject({
    'claude-code': { baseUrl: 'https://gate.test/team', wireProtocol: 'anthropic-messages' },
    codex: { baseUrl: 'https://gate.test/team/v1', wireProtocol: 'openai-chat' },
    pi: { baseUrl: 'https://gate.test/team/v1', wireProtocol: 'openai-chat' },
  })
})

test('another port of a local server holds for every agent', async () => {
  const { saved } = await connect({ kind: 'preset', preset: ollama }, { address: 'localhost:9000' })
  expect(saved?.provider).toMatchObject({
    auth: { method: 'none' },
    runtimes: {
      'claude-code': { baseUrl: 'http://localhost:9000' },
      codex: { baseUrl: 'http://localhost:9000/v1', modelsUrl: 'http://localhost:9000/v1/models' },
    },
  })
})

test('a cancelled attempt stores nothing', async () => {
  const controller = new AbortController()
  const attempt = connect(
    { kind: 'preset', preset: deepseek },
    { apiKey: 'k' },
    { message: () => (controller.abort(), 'ok') },
    controller.signal,
  )
  await expect(attempt).rejects.toThrow()
})

test.each([
  ['api.test/v1/', 'https://api.test/v1'],
  ['localhost:1234', 'http://localhost:1234'],
  ['192.168.1.5:8000/v1', 'http://192.168.1.5:8000/v1'],
  ['https://api.test/v1/models', 'https://api.test/v1'],
  ['https://user:secret@api.test', undefined],
  ['ftp://api.test', undefined],
  ['https://api.test/?key=1', undefined],
])('the typed address %s is read as %s', (typed, expected) => {
  expect(readTypedAddress(typed)).toBe(expected)
})
