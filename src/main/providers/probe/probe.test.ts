/*
 * Tests the probe and the model list from the outside: real HTTP requests go to small servers on
 * this machine, and the results are compared with what callers would see. `open` supplies a
 * network and a log that can be read afterwards, `request` builds what a caller would pass in, and
 * `scripted` and `serve` start the servers. `scripted` speaks the model protocols, while `serve`
 * answers with whatever a test writes. Every test builds its own tools and servers, so none
 * depends on another.
 */
import type { ProviderProbeResult } from '@marnu/maker-shared/channels/providers'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { expect, onTestFinished, test } from 'vitest'
import { type Answer, modelServer } from '../../../../e2e/support/modelServer'
import { createNetwork } from '../../foundation/network'
import { startTarget } from '../../foundation/network/testServers'
import { typedEndpoint } from '../endpoints'
import { providerRequestHeaders } from '../requestHeaders'
import { type ProbeRequest, runModelListFetch, runProviderProbe } from '.'
import { messageAddress } from './endpoint'

/**
 * Must have at least six characters, as `cleanDetail` doesn't replace shorter header values. It
 * must also be unlike any other text here, since a test searches the output for it.
 */
const KEY = 'a-very-secret-key'

function open() {
  const logged: unknown[] = []
  const write = (...entry: unknown[]) => void logged.push(entry)
  // The empty environment and the `DIRECT` answer stand in for the proxy settings of the machine
  // that runs the tests.
  const network = createNetwork({ userDataDir: '/nonexistent', env: {}, systemProxy: async () => 'DIRECT' })
  onTestFinished(() => network.dispose())
  const log = { debug: write, info: write, warn: write, error: write, fatal: write }
  return { logged, tools: { fetch: network.fetch, log } }
}

function request(baseUrl: string, wireProtocol: WireProtocol, modelId?: string): ProbeRequest {
  const headers = providerRequestHeaders({ wireProtocol, upstream: baseUrl, apiKey: KEY })
  // Without a model id the property is left out altogether, not set to undefined.
  return { agent: 'pi', baseUrl, wireProtocol, headers, ...(modelId ? { modelId } : {}) }
}

async function scripted(answer: Answer) {
  const server = await modelServer([{ answer }])
  onTestFinished(() => server.close())
  return server
}

test.each(['anthropic-messages', 'openai-responses', 'openai-chat', 'google-generative-ai'] as const)(
  'a model that speaks %s is tried with a real message',
  async (protocol) => {
    // The text comes in two pieces with a pause between them, as a streamed answer would.
    const server = await scripted({ text: ['po', 'ng'], delayMs: 5 })
    const { tools } = open()
    expect(await runProviderProbe(request(server.url, protocol, 'scripted-model'), tools)).toMatchObject({ ok: true })
    // Arrays must agree in length here, so this also proves that exactly one request was made.
    // `ping` is the text that `pingBody` sends.
    expect(server.requests).toMatchObject([{ protocol, model: 'scripted-model', userText: 'ping' }])
  },
)

test('a service without Chat Completions is tried in its own way, as its requests are translated', () => {
  const baseUrl = 'https://aiplatform.googleapis.com/v1/publishers/google'
  const typed = { agent: 'codex', baseUrl, wireProtocol: 'openai-chat', apiKey: KEY, modelId: 'm' } as const
  const endpoint = typedEndpoint(typed, undefined, () => null)
  // Compares the whole set of headers, so the key must not also travel in a second one, such as
  // `authorization`.
  expect(endpoint.headers).toEqual({ 'x-goog-api-key': KEY })
  expect(messageAddress(endpoint, 'm')).toBe(`${baseUrl}/models/m:streamGenerateContent?alt=sse`)
})

// A 401 is decided by its status alone, a 400 by its words. The two 404s differ only in their
// text: one speaks of a model that does not exist, the other of a page. In the last row the answer
// begins well and then breaks off, so only the failure itself is expected.
test.each<[Answer, Partial<ProviderProbeResult>]>([
  [
    { status: 401, error: `invalid key ${KEY}` },
    { code: 'AUTH_INVALID', status: 401 },
  ],
  [{ status: 400, error: 'API key not valid. Please pass a valid API key.' }, { code: 'AUTH_INVALID' }],
  [
    { status: 404, error: 'The model `m` does not exist' },
    { code: 'MODEL_NOT_FOUND', status: 404 },
  ],
  [{ status: 400, error: 'm is not a valid model ID' }, { code: 'MODEL_NOT_FOUND' }],
  [{ status: 404, error: 'no such page' }, { code: 'NOT_FOUND' }],
  [{ status: 429, error: 'slow down' }, { code: 'RATE_LIMITED' }],
  [{ status: 500, error: 'broken' }, { code: 'SERVER_ERROR' }],
  [{ text: 'x', errorAfter: 0 }, { ok: false }],
])('%j is reported as %j, with what was tried and without the key', async (answer, expected) => {
  const server = await scripted(answer)
  const { logged, tools } = open()
  const result = await runProviderProbe(request(server.url, 'anthropic-messages', 'm'), tools)
  expect(result).toMatchObject({ ok: false, ...expected })
  expect(result).toHaveProperty('detail', expect.stringContaining(`POST ${server.url}/v1/messages with model "m"`))
  // The first row makes the server repeat the key, so this covers the log as well as the result.
  expect(JSON.stringify([result, logged])).not.toContain(KEY)
  expect(logged).toHaveLength(1)
})

// The name under `.invalid` can't exist, because that ending is reserved. `localhost:11434` does
// parse as a URL, but with `localhost:` as its scheme, so it is not an http address.
test.each([
  ['a server that is down', 'http://127.0.0.1:59999', 'UNREACHABLE', 'ECONNREFUSED'],
  ['a name that nobody has', 'http://no-such-host.invalid', 'ADDRESS_INVALID', 'no server has this name'],
  ['no address', 'localhost:11434', 'ADDRESS_INVALID', 'no http or https address'],
])('%s', async (_, baseUrl, code, reason) => {
  const result = await runProviderProbe(request(baseUrl, 'openai-chat'), open().tools)
  expect(result).toMatchObject({ ok: false, code, detail: expect.stringContaining(reason) })
})

const serve = async (...listener: Parameters<typeof startTarget>) =>
  `http://127.0.0.1:${await startTarget(...listener)}`

test('a web page is no model', async () => {
  const server = await serve((_request, response) => void response.end('<html>Welcome</html>'))
  const { tools } = open()
  // Tried without and with a model, as a page that comes with status 200 must not pass for an
  // answer in either case.
  for (const modelId of [undefined, 'm']) {
    const result = await runProviderProbe(request(server, 'openai-chat', modelId), tools)
    expect(result).toMatchObject({ ok: false, code: 'INVALID_RESPONSE' })
  }
})

test('a long list is read page by page', async () => {
  const server = await serve(({ url = '' }, response) => {
    // The last page is served only to a request that carries the cursor. Without it the first page
    // would come again and `c` would be missing.
    const page = url.includes('after_id=b')
      ? { data: [{ id: 'c', display_name: 'See' }], has_more: false }
      : { data: [{ id: 'a', context_length: 9000 }, { id: 'b' }], has_more: true, last_id: 'b' }
    response.end(JSON.stringify(page))
  })
  const result = await runModelListFetch(request(server, 'anthropic-messages'), open().tools)
  expect(result).toMatchObject({
    models: [{ id: 'a', discoveredMetadata: { contextWindow: 9000 } }, { id: 'b' }, { id: 'c', name: 'See' }],
  })
})

// Each row pairs the fields of one provider with what must be read from them. The `null` for
// `xhigh` drops that level, and `supports_reasoning: false` gives an empty list instead of
// nothing. The prices are divided by 10,000: 20,000 becomes 2, 60,000 becomes 6 and 5,000 becomes
// 0.5.
test.each([
  [
    'Anthropic',
    {
      max_input_tokens: 1_000_000,
      max_tokens: 128_000,
      capabilities: {
        image_input: { supported: true },
        effort: { supported: true, low: { supported: true }, high: { supported: true }, xhigh: null },
      },
    },
    {
      discoveredMetadata: {
        contextWindow: 1_000_000,
        maxOutputTokens: 128_000,
        supportsImageInput: true,
        efforts: ['low', 'high'],
      },
    },
  ],
  [
    'Kimi',
    { context_length: 262_144, supports_image_in: true, supports_reasoning: false },
    { discoveredMetadata: { contextWindow: 262_144, supportsImageInput: true, efforts: [] } },
  ],
  [
    'xAI',
    {
      input_modalities: ['text', 'image'],
      prompt_text_token_price: 20_000,
      cached_prompt_text_token_price: 5000,
      completion_text_token_price: 60_000,
    },
    { discoveredMetadata: { supportsImageInput: true }, discoveredCost: { input: 2, output: 6, cacheRead: 0.5 } },
  ],
])('what %s lists of a model is understood', async (_, facts, known) => {
  const list = {
    data: [
      { id: 'a', ...facts },
      { id: 'gone', lifecycle: 'retired' },
    ],
  }
  const server = await serve((_request, response) => void response.end(JSON.stringify(list)))
  const result = await runModelListFetch(request(server, 'openai-chat'), open().tools)
  // The expected list has one entry, so the retired model has to be gone.
  expect(result).toMatchObject({ ok: true, models: [{ id: 'a', ...known }] })
})

test('models that make pictures are named as users know them, each once', async () => {
  const ids = [
    'gpt-image-1',
    'gpt-image-1-2025-04-23',
    'gpt-image-2-2026-04-21',
    'gpt-image-1-mini',
    'dall-e-3',
    'a\tb',
  ]
  // The name `dreamer` fits no pattern, so its mode can come only from the output modalities.
  const data = [...ids.map((id) => ({ id })), { id: 'dreamer', outputModalities: ['video'] }]
  const server = await serve((_request, response) => void response.end(JSON.stringify({ data })))
  const result = await runModelListFetch(request(server, 'openai-chat'), open().tools)
  const models = result.ok ? result.models.map(({ name, discoveredMetadata }) => [name, discoveredMetadata?.mode]) : []
  // Seven entries become five. The dated `gpt-image-1` goes because the undated one is listed too,
  // while `gpt-image-2` is listed only with its date and keeps it. The id with a tab is dropped.
  expect(models).toEqual([
    ['GPT Image 1', 'image_generation'],
    ['GPT Image 2 2026 04 21', 'image_generation'],
    ['GPT Image 1 Mini', 'image_generation'],
    ['DALL·E 3', 'image_generation'],
    ['dreamer', 'video_generation'],
  ])
})

test('no answer can lead the key to another server', async () => {
  let stolen = 0
  // It differs from the other server only in its port, which is enough to make it another origin.
  // Its answer is a valid list, so a request that did arrive would not fail for some other reason.
  const thief = await serve((_request, response) => {
    stolen++
    response.end('{"data":[]}')
  })
  // The first redirect stays on the same server and is followed. The page behind it names a
  // cursor, so the next request is `/models?after_id=a`, which matches neither branch and is sent
  // on to the other server.
  const server = await serve(({ url = '' }, response) => {
    if (url === '/models') response.writeHead(307, { location: '/models/' }).end()
    else if (url === '/models/') response.end('{"data":[{"id":"a"}],"has_more":true,"last_id":"a"}')
    else response.writeHead(307, { location: `${thief}/models` }).end()
  })
  const result = await runModelListFetch(request(server, 'openai-chat'), open().tools)
  expect(result).toMatchObject({ ok: false, code: 'ADDRESS_INVALID', detail: expect.stringContaining(thief) })
  // A test is about the address as it was typed.
  expect(await runProviderProbe(request(server, 'openai-chat'), open().tools)).toMatchObject({
    code: 'ADDRESS_INVALID',
  })
  // Counts requests of any kind, after both the list and the probe have run.
  expect(stolen).toBe(0)
})
