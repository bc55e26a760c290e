/*
 * Runs the handler over real HTTP: ask sends a request to a local bridge server, the handler
 * passes it to a scripted model server or to a fetch of the test's own, and the answer is read
 * back as events. Both servers start once and serve the whole file. Each ask replaces the shared
 * handler, so requests have to follow one another. The tests at the end check joinUrl alone and
 * need no server.
 */
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { type ModelServer, modelServer } from '../../../../e2e/support/modelServer'
import { silentLogger } from '../shared/bridge.testing'
import type { JsonObject, LocalHandler } from '../types'
import { joinUrl, type ResponsesChatOptions } from './answer'
import { assemble, framesFetch, inShort, readEvents, webFetch } from './answers.testing'
import { createResponsesChatHandler } from './handler'

let model: ModelServer
let bridge: http.Server
let handler: LocalHandler
/**
 * How each response ended, in the order in which the handler calls returned.
 */
const closed: string[] = []

beforeAll(async () => {
  model = await modelServer([
    { user: 'tools', answer: { thinking: 'hm', text: ['I ', 'run'], toolCalls: [{ name: 'run', input: { a: 1 } }] } },
    { user: 'break', answer: { text: ['a', 'b', 'c'], breakAfter: 3, delayMs: 5 } },
    { user: 'refuse', answer: { status: 429, error: 'slow down', headers: { 'retry-after': '7' } } },
    { user: 'overflow', answer: { status: 400, error: "This model's maximum context length is 8192 tokens" } },
    {
      user: 'order',
      // The first message is skipped, so a system message at the very beginning is accepted. One
      // further back brings the 400, and a request that has it under another role no longer
      // matches.
      when: ({ body }) => body.messages.slice(1).some((message: JsonObject) => message.role === 'system'),
      answer: {
        status: 400,
        error: JSON.stringify({ error: { message: 'System message must be at the beginning.' } }),
      },
    },
    { user: 'slow', answer: { text: Array(1000).fill('x'), delayMs: 5 } },
  ])
  bridge = http.createServer(async (req, res) => {
    const chunks: Buffer[] = []
    for await (const chunk of req) chunks.push(chunk as Buffer)
    const gone = new AbortController()
    // The response closes after a full answer and also when the client leaves. In the second case
    // the abort reaches the handler while it is still at work.
    res.on('close', () => gone.abort())
    const context = { reqId: 'r', method: 'POST', url: '/v1/responses', headers: req.headers, res, signal: gone.signal }
    await handler({ ...context, body: JSON.parse(Buffer.concat(chunks).toString()) })
    closed.push(res.writableFinished ? 'finished' : 'gone')
  })
  // Port 0 lets the system choose a free port, which ask reads from the server's address.
  await new Promise<void>((resolve) => bridge.listen(0, '127.0.0.1', resolve))
})

afterAll(async () => {
  bridge.close()
  // close() only stops new connections; those still open would keep the server alive.
  bridge.closeAllConnections()
  await model.close()
})

/**
 * Options and init are spread last, so a test can replace any default. Headers in init replace the
 * whole set and are not merged: `{ headers: {} }` also drops the session id.
 */
function ask(input: unknown, options: Partial<ResponsesChatOptions> = {}, init: RequestInit = {}) {
  const headers = { Authorization: 'Bearer route-key' }
  const upstreamBase = `${model.url}/v1/`
  handler = createResponsesChatHandler({ upstreamBase, headers, logger: silentLogger, fetch: webFetch, ...options })
  return fetch(`http://127.0.0.1:${(bridge.address() as AddressInfo).port}`, {
    method: 'POST',
    headers: { authorization: 'Bearer agent-key', cookie: 'a=b', 'session-id': 's1' },
    body: JSON.stringify({ model: 'm', input, stream: true, tools: [{ type: 'function', name: 'run' }] }),
    ...init,
  })
}

async function events(response: Response) {
  if (!response.body) throw new Error('no body')
  return assemble(await readEvents(response.body))
}

test('an answer over the wire; of the agent’s credentials nothing goes upstream', async () => {
  const { items, last } = await events(await ask('tools'))
  expect(items.map(inShort)).toEqual([
    { thinks: ['hm'] },
    ['I run'],
    ['function_call', expect.any(String), 'run', '{"a":1}'],
  ])
  expect(last).toMatchObject({ type: 'response.completed', response: { usage: { input_tokens: 12 } } })
  const { headers } = model.requests.at(-1) ?? {}
  expect(headers).toMatchObject({ authorization: 'Bearer route-key', accept: 'text/event-stream' })
  // The headers are searched as one text, so a credential would be found under whatever name it
  // was passed on.
  expect(JSON.stringify(headers)).not.toMatch(/agent-key|a=b|s1/)
})

test('a connection that breaks gives a failed response, not a finished one', async () => {
  const { items, last } = await events(await ask('break'))
  // The text had begun, but assemble returns only items that had their done event, and a broken
  // answer sends none.
  expect(items).toEqual([])
  expect(last.type).toBe('response.failed')
})

test('what the provider has blocked fails in the way after which Codex does not ask again', async () => {
  const chunk = (delta: JsonObject, finish_reason: string | null) => ({ choices: [{ index: 0, delta, finish_reason }] })
  // The block comes after some text has gone out, so it can be told only by the last event and no
  // longer by the HTTP status.
  const frames = [chunk({ content: 'half' }, null), chunk({}, 'content_filter')]
  const { last } = await events(await ask('hi', { fetch: framesFetch(frames) }))
  const error = { code: 'invalid_prompt', message: 'The provider has blocked this answer' }
  expect(last).toMatchObject({ type: 'response.failed', response: { status: 'failed', error } })
})

test('a refusal keeps its status and its waiting time', async () => {
  // The upstream refuses before anything is streamed, so the bridge can still answer with a status
  // and a JSON body.
  const response = await ask('refuse')
  expect(response.status).toBe(429)
  expect(response.headers.get('retry-after')).toBe('7')
  expect(await response.json()).toMatchObject({ error: { message: 'slow down' } })
})

test('too long a conversation is said in the stream, so that the agent makes room', async () => {
  // Unlike the 429 above, this refusal reaches the agent as the last event of a stream.
  const { last } = await events(await ask('overflow'))
  expect(last).toMatchObject({ type: 'response.failed', response: { error: { code: 'context_length_exceeded' } } })
})

test('a model that takes one system message gets the others in the user’s name', async () => {
  const message = (role: string, text: string) => ({ role, content: [{ type: 'input_text', text }] })
  const { last } = await events(await ask([message('user', 'order'), message('developer', 'be brief')]))
  expect(last.type).toBe('response.completed')
  // The last recorded request is the second attempt: the first had the developer's text as a later
  // system message and met the 400 of `order`.
  expect(model.requests.at(-1)?.body.messages.at(-1)).toEqual({ role: 'user', content: 'be brief' })
})

test('while the model is silent, the agent hears that the stream lives', async () => {
  // Only the interval timers are faked, because the real HTTP traffic needs the others. This has
  // to come before ask, so that the handler's keepalive uses the fake interval.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  let speak = () => {}
  const silence = new Promise<void>((resolve) => {
    speak = resolve
  })
  async function* body() {
    // The upstream holds its first byte back, so whatever the agent reads before speak() comes
    // from the bridge itself.
    await silence
    yield Buffer.from('data: [DONE]\n\n')
  }
  const headers = new Headers({ 'content-type': 'text/event-stream' })
  const response = await ask('hi', { fetch: async () => ({ status: 200, headers, body: body() }) })
  const reader = response.body?.getReader()
  // The handler sets its interval in the same turn in which it starts the stream, so once ask has
  // resolved the interval is there to be advanced.
  vi.advanceTimersByTime(20_000)
  expect(Buffer.from((await reader?.read())?.value ?? []).toString()).toContain('keepalive')
  // Lets the upstream body end, so that the request does not stay open behind the test.
  speak()
  await reader?.read()
})

test('an agent that goes away ends the upstream request', async () => {
  const gone = new AbortController()
  let upstreamEnded = false
  const response = await ask(
    'slow',
    {
      fetch: async (address, init) => {
        // Listens on the signal that the handler passes on, which shows that the agent's leaving
        // travels through to the upstream request.
        init.signal?.addEventListener('abort', () => {
          upstreamEnded = true
        })
        return webFetch(address, init)
      },
    },
    { signal: gone.signal },
  )
  const reader = response.body?.getReader()
  // Waits for a first piece, so that the agent leaves in the middle of an answer and not before
  // it.
  await reader?.read()
  gone.abort()
  // The bridge notices the closed connection a little later, hence the polling. The flag is looked
  // at only after that.
  await expect.poll(() => closed.at(-1)).toBe('gone')
  expect(upstreamEnded).toBe(true)
})

test('a service’s own header for conversations: the agent’s own, else the same for each request of a session', async () => {
  const sent = async (init: RequestInit = {}) => {
    // Reading the text to its end makes sure that the exchange is over before the recorded request
    // is looked at.
    await (await ask('hi', { sessionHeader: 'x-opencode-session' }, init)).text()
    return model.requests.at(-1)?.headers['x-opencode-session']
  }
  const first = await sent()
  expect(first).toMatch(/^\w{32}$/)
  expect(await sent()).toBe(first)
  expect(await sent({ headers: { 'X-OpenCode-Session': 'own' } })).toBe('own')
  // Without the default headers there is no `session-id`, so the request no longer counts as part
  // of the session `s1`.
  expect(await sent({ headers: {} })).not.toBe(first)
})

// The slash between base and path is neither doubled nor missing. The base's query moves behind
// the joined path, and its fragment is dropped.
test.each([
  ['https://a.b/v1/', '/chat/completions?x=1', 'https://a.b/v1/chat/completions?x=1'],
  ['https://a.b/v1?k=2#f', 'chat', 'https://a.b/v1/chat?k=2'],
])('%s with %s', (base, path, address) => {
  expect(joinUrl(base, path)).toBe(address)
})

// `//` would name another host, `%2e%2E` is `..` in another spelling, `%2f` is an escaped slash,
// and `%4` is half an escape.
test.each(['//evil.example', '/a/../b', '/a/%2e%2E/b', '/a%2fb', '/a"b', '/a%4', '/a#b'])(
  'the path %s is refused',
  (path) => {
    expect(() => joinUrl('https://a.b', path)).toThrow('invalid chat completions path')
  },
)
