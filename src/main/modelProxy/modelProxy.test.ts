/*
 * Tests the model proxy from end to end, with real HTTP on both of its sides. A test starts an
 * upstream with a canned answer, starts the proxy with providers that point to it, and lets a
 * prepare method give out the address and credentials of a session. It then asks as the agent
 * would and checks two things: what the agent got, and what arrived in the upstream's received
 * list. That list grows with each request, so the order of requests matters wherever a test reads
 * it by position or counts it.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { shippedCatalog } from '@marnu/model-providers/shippedCatalog'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import type { HeaderMap } from '../accounts/types'
import { closeLogging, configureLogging } from '../foundation/logger'
import { legacyToSdkModelString } from './index'
import { workingProviders } from './testOptions'
import { codexHeaders, model, piHeaders, provider, startProxy, startUpstream } from './testProxy'

const json = { 'content-type': 'application/json' }
const stream = { 'content-type': 'text/event-stream' }
/**
 * The given headers come last, so they win over the JSON content type when they name it too.
 */
const ask = (address: string, body: unknown, headers: Record<string, string> = {}) =>
  fetch(address, { method: 'POST', headers: { ...json, ...headers }, body: JSON.stringify(body) })

/** fetch would not let a test say who it is. */
const askAs = (address: string, headers: Record<string, string>) =>
  new Promise<number | undefined>((resolve, reject) => {
    // The body is of no interest, but it has to be drained, or the response would never end and
    // would keep its socket.
    const req = http.request(address, { method: 'POST', headers }, (res) => resolve(res.resume().statusCode))
    // The error listener is there before the request leaves, so a failed connection rejects the
    // promise instead of throwing out of the emitter.
    req.on('error', reject).end('{}')
  })

describe('who may use the proxy', () => {
  it('answers only the agents that the host has started', async () => {
    const upstream = await startUpstream((res) => res.end('{}'))
    const { proxy } = startProxy([provider('p', 'claude-code', { upstream: upstream.url })])
    const { env, release } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: 'm1' })
    const base = env.ANTHROPIC_BASE_URL ?? ''
    const { origin } = new URL(base)
    // The base address carries a path that belongs to this one process. The requests below leave
    // out that path, or keep it and give a foreign host or origin.
    const own = `${base}/v1/messages`
    expect(await askAs(own, {})).toBe(200)
    expect(await askAs(own, { host: 'localhost' })).toBe(403)
    expect(await askAs(own, { origin: 'http://evil.example' })).toBe(403)
    expect(await askAs(`${origin}/v1/messages`, {})).toBe(403)
    expect(await askAs(`${proxy.getClaudeEndpoint()}/v1/messages`, {})).toBe(403)
    // Releasing the access ends it at once: the very address that was answered with 200 above now
    // gets 403.
    release()
    expect(await askAs(own, {})).toBe(403)
    // Six requests were made and five refused. The count shows that a refused one is stopped in
    // the proxy and costs nothing upstream.
    expect(upstream.received).toHaveLength(1)
  })

  it('holds no connection for a client that wants a socket and keeps its own end open', async () => {
    const { proxy } = startProxy([provider('p', 'claude-code', { upstream: 'http://127.0.0.1:9' })])
    await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: 'm1' })
    const { hostname, port, host } = new URL(proxy.getClaudeEndpoint())
    // With allowHalfOpen the client doesn't close its side when the proxy closes the other. Only a
    // proxy that destroys the socket gets rid of such a client.
    const client = net.connect({ host: hostname, port: Number(port), allowHalfOpen: true })
    onTestFinished(() => void client.destroy())
    // Written by hand, since the test needs the bare socket after the answer. The Host is the
    // right one, so the refusal isn't due to that.
    client.write(`GET / HTTP/1.1\r\nHost: ${host}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`)
    const [answer] = await once(client, 'data')
    expect(String(answer)).toMatch(/^HTTP\/1.1 403 /)
    // Listened for before the writing starts, so that the error can't come unheard. Writing to a
    // connection that the other side has destroyed fails; if the proxy had only ended its own
    // half, the writes would go on and the test would time out.
    const isRefused = once(client, 'error')
    const writing = setInterval(() => client.write('more'), 10)
    onTestFinished(() => clearInterval(writing))
    await isRefused
  })

  it('lets pi in until its process ends, and answers whatever stands in the address', async () => {
    const upstream = await startUpstream((res) => res.end('{}'))
    const { proxy } = startProxy([provider('one', 'pi', { upstream: upstream.url, wireProtocol: 'openai-chat' })])
    const session = await proxy.preparePi({ sessionId: 's', providerId: 'one', model: 'm1' })
    const address = `${session.modelsFile.providers[session.provider]?.baseUrl}/chat/completions`
    // The address can be replaced while the token stays valid, so that a bad path is tested behind
    // the check of the token and not before it.
    const askAsPi = (to = address) => ask(to, { model: 'm1' }, piHeaders(session))
    expect((await askAsPi()).status).toBe(200)
    // The token is meant for the proxy alone and has to be taken off before the request goes on to
    // the provider.
    expect(upstream.received[0]?.headers).not.toHaveProperty('x-marnu-pi-session-token')
    // Anybody who has the token can send this.
    expect((await askAsPi(address.replace(/\/at\/[^/]+/, '/at/%zz'))).status).toBeGreaterThanOrEqual(400)
    // The token stands in a header here, not in the address, and has to lose its force in the same
    // way.
    session.release()
    expect((await askAsPi()).status).toBe(403)
  })

  it('refuses a process of an owner who has left', async () => {
    const upstream = await startUpstream((res) => res.end('{}'))
    const { proxy, owner } = startProxy([provider('p', 'claude-code', { upstream: upstream.url })])
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: 'm1' })
    // The owner changes after the process got its access, so the address is still a known one, but
    // was given out for another scope.
    owner.scope = 'other#2'
    const answer = await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'm1' })
    // Unlike the 403 for a stranger this is a 503 with a short wait, which tells the agent that it
    // may try again.
    expect([answer.status, answer.headers.get('retry-after')]).toEqual([503, '1'])
    expect(upstream.received).toEqual([])
  })
})

describe('credentials', () => {
  // Credentials that an agent may send of its own accord. None of these values may reach a
  // provider, not even where the route has no key to put in their place.
  const received = {
    authorization: 'Bearer agent-login',
    'x-api-key': 'agent-key',
    cookie: 'a=b',
    'chatgpt-account-id': 'me',
  }

  // With the Anthropic protocol the key goes out in both headers, with the OpenAI ones only as a
  // bearer token. The last two strategies send no key at all, so nothing may be left there.
  it.each([
    { wireProtocol: 'anthropic-messages', sent: { 'x-api-key': 'key-of-p', authorization: 'Bearer key-of-p' } },
    { wireProtocol: 'openai-responses', sent: { authorization: 'Bearer key-of-p' } },
    { wireProtocol: 'openai-chat', sent: { authorization: 'Bearer key-of-p' } },
    { wireProtocol: 'anthropic-messages', authStrategy: 'none', sent: {} },
    { wireProtocol: 'anthropic-messages', authStrategy: 'provider-oauth-header', sent: {} },
  ] as const)('only those of the route go upstream: %o', async ({ sent, ...routing }) => {
    const upstream = await startUpstream((res) => res.end('{}'))
    const { proxy } = startProxy([provider('p', 'claude-code', { upstream: upstream.url, ...routing })])
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: 'm1' })
    await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'm1', messages: [] }, received)
    const headers = upstream.received[0]?.headers ?? {}
    const names = [...Object.keys(received), 'x-goog-api-key']
    // Only the headers that can carry credentials are compared, and absent ones drop out. Equality
    // then shows both that the route's key is there and that nothing of the agent's is.
    expect(Object.fromEntries(names.flatMap((name) => (headers[name] ? [[name, headers[name]]] : [])))).toEqual(sent)
  })

  it.each([
    { status: 401, type: json, body: '{"error":{"message":"Wrong key: KEY. A token is 4 letters."}}' },
    { status: 400, type: json, body: '{"error":{"message":"Wrong key: \\u006bey-of\\u002Dp. A token is 4 letters."}}' },
    { status: 403, type: { 'content-type': 'text/plain' }, body: 'Wrong key: KEY. A token is 4 letters.' },
    { status: 200, type: json, body: '{"error":{"message":"Wrong key: KEY. A token is 4 letters."}}' },
  ])('a refusal that repeats the key reaches the agent without it: $status', async ({ status, type, body }) => {
    const text = body.replace('KEY', 'key-of-p')
    const cut = text.indexOf('Wrong key: ') + 13
    const upstream = await startUpstream((res) => {
      res.writeHead(status, type).write(text.slice(0, cut))
      // The pause lets the first piece travel alone; written at once, the two could arrive as one.
      setTimeout(() => res.end(text.slice(cut)), 20)
    })
    const routing = { upstream: upstream.url }
    // The first protocol is the agent's own, the second has to be translated, and the key must be
    // hidden on both ways.
    for (const wireProtocol of ['anthropic-messages', 'openai-chat'] as const) {
      const { proxy } = startProxy([provider('p', 'claude-code', { ...routing, wireProtocol })])
      const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: 'm1' })
      const answer = await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'm1', stream: true, messages: [] })
      const { error } = (await answer.json()) as { error: { message: string } }
      // The sentence about the token has to survive: only the key itself is replaced, not whatever
      // sounds like a secret.
      expect(error.message).toContain('Wrong key: [hidden]. A token is 4 letters.')
    }
  })

  it('neither keys nor secrets of addresses are logged', async () => {
    const logsDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-proxy-log-'))
    // At the debug level the most is written, which makes this the hardest case for keeping
    // secrets out.
    configureLogging({ logsDir, level: 'debug' })
    const upstream = await startUpstream((res) => res.writeHead(401).end('no'))
    // One provider refuses the key and the other can't be reached, so both kinds of failure get
    // their chance to log something.
    const { proxy } = startProxy([
      provider('p', 'claude-code', { upstream: upstream.url }),
      provider('down', 'claude-code', { upstream: 'http://127.0.0.1:9' }),
    ])
    // The common beginning of both keys, "key-of-p" and "key-of-down", so one search finds either
    // of them.
    const secrets = ['key-of-']
    for (const providerId of ['p', 'down']) {
      const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId, model: 'm1' })
      await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'm1' })
      // The path of the address is what lets a process in, so it counts as a secret too. The
      // leading slash is cut off, to find it in any surroundings.
      secrets.push(new URL(env.ANTHROPIC_BASE_URL ?? '').pathname.slice(1))
    }
    // Logging is closed before the files are read, so that no line is still on its way.
    await closeLogging()
    const files = fs.readdirSync(logsDir, { recursive: true, withFileTypes: true }).filter((file) => file.isFile())
    const text = files.map((file) => fs.readFileSync(path.join(file.parentPath, file.name), 'utf8')).join('')
    fs.rmSync(logsDir, { recursive: true })
    // Without this, an empty log would pass the test as well.
    expect(text).toContain('upstream request failed')
    for (const secret of secrets) expect(text).not.toContain(secret)
  })
})

describe('what passes', () => {
  it('asks Claude for the large context where the catalog has it, and nowhere else', () => {
    const all = (shippedCatalog().modelRegistry?.models ?? []) as readonly { id: string; contextWindow?: number }[]
    const models = all.filter(({ id }) => id.startsWith('anthropic/'))
    // A model whose context window isn't given counts as 0 and therefore not as large.
    const large = models.filter(({ contextWindow = 0 }) => contextWindow >= 1_000_000).map(({ id }) => id)
    const marked = models.filter(({ id }) => legacyToSdkModelString(id.replace('anthropic/', '')).endsWith('[1m]'))
    // If the catalog had no large model, or no registry at all, two empty lists would be equal and
    // the next line would prove nothing.
    expect(large.length).toBeGreaterThan(0)
    // Both lists are filtered from the same one and so have the same order. Equality works in both
    // directions: no large model lacks the mark, and no other has it.
    expect(marked.map(({ id }) => id)).toEqual(large)
  })

  it.each(['anthropic-messages', 'openai-chat'] as const)('tells whether %s took the key', async (wireProtocol) => {
    const told: unknown[] = []
    const refusal = (message: string) => JSON.stringify({ error: { message } })
    // A 403 can mean many things. Only the last of these three speaks of the login; the other two
    // are about a model and a country, where a new login wouldn't help.
    const answers = [
      [401, '{}'],
      [200, '{}'],
      [403, refusal('Your account may not use the model m1')],
      [403, refusal('The country is not supported')],
      [403, refusal('The session has expired, log in again')],
    ] as const
    const upstream = await startUpstream((res) => {
      // The request is already in the list when this runs, so the first one gets the answer at
      // index 0. A request too many would get a 500.
      const [status, body] = answers[upstream.received.length - 1] ?? [500, '']
      res.writeHead(status, json).end(body)
    })
    const { proxy } = startProxy([provider('p', 'claude-code', { upstream: upstream.url, wireProtocol })], {
      providers: {
        ...workingProviders,
        // Both reports go into one list, so their order is checked too: a refusal as a pair with
        // the key that was used, an acceptance as the bare id.
        reportLoginRefused: (id, _agent, { headers }) => told.push([id, headers.authorization]),
        reportLoginAccepted: (id) => told.push(id),
      },
    })
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: 'm1' })
    for (const [status, body] of answers) {
      const answer = await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'm1', messages: [] })
      // Whether or not it counts against the key, the agent gets to read the provider's reason.
      if (status === 403) expect(await answer.text()).toContain(JSON.parse(body).error.message)
    }
    const refused = ['p', 'Bearer key-of-p']
    // Five answers make three reports: the 401, the 200 and the 403 about the session. The two 403
    // in between say nothing about the key, neither good nor bad.
    expect(told).toEqual([refused, 'p', refused])
  })

  it('leaves requests and streams byte for byte as they came', async () => {
    // Line ends of both kinds, a space before a comma and the number 1.0: parsing the events and
    // writing them again would lose each of these.
    const events =
      'event: message_start\r\ndata: {"type":"message_start" , "x":1.0}\r\n\r\ndata: {"type":"message_stop"}\n\n'
    const upstream = await startUpstream((res) => res.writeHead(200, stream).end(events))
    const { proxy } = startProxy([provider('p', 'claude-code', { upstream: `${upstream.url}/v1` })])
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: 'm1' })
    // Parsed and written again, the big number would become 12345678901234567000, and both the
    // escaped letter and the escaped slash would lose their escapes.
    const body = '{ "model":"m1", "stream" :true, "big": 12345678901234567890, "a\\u00e9": "\\/" }'
    const address = `${env.ANTHROPIC_BASE_URL}/v1/messages?beta=true`
    // Sent without the ask helper, which would turn the text into JSON once more.
    const answer = await fetch(address, { method: 'POST', headers: json, body })
    expect(await answer.text()).toBe(events)
    // The upstream's address ends in /v1 and the agent's path begins with it, yet it arrives only
    // once. The query stays.
    expect(upstream.received).toMatchObject([{ url: '/v1/messages?beta=true', body }])
  })

  it('gives a call an id of its own where the provider repeats an earlier one', async () => {
    const start = (id: string) => ({
      type: 'content_block_start',
      content_block: { type: 'tool_use', id, name: 'run' },
    })
    // The closing event makes this a whole answer; a stream that just ended would get an error
    // event added.
    const events = [start('call_0'), start('call_1'), { type: 'message_stop' }]
    const text = events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join('')
    const upstream = await startUpstream((res) => res.writeHead(200, stream).end(text))
    const { proxy } = startProxy([provider('p', 'claude-code', { upstream: upstream.url })])
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: 'm1' })
    // The history already has a call_0, which the provider now gives out a second time. With two
    // calls of the same id, a result could no longer be matched to its call.
    const messages = [{ role: 'assistant', content: [{ type: 'tool_use', id: 'call_0', name: 'run', input: {} }] }]
    const answer = await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'm1', stream: true, messages })
    // Only the repeated id gets an ending of its own. The other one, new in this conversation,
    // stays as the provider wrote it.
    expect([...(await answer.text()).matchAll(/"id":"(\w+)"/g)].map(([, id]) => id)).toEqual([
      expect.stringMatching(/^call_0_\w+$/),
      'call_1',
    ])
  })

  it('leads a running process to the new provider of its session', async () => {
    const [one, two] = [await startUpstream((res) => res.end('{}')), await startUpstream((res) => res.end('{}'))]
    const { proxy } = startProxy([
      provider('one', 'claude-code', { upstream: one.url }, [model('old'), model('old-haiku')]),
      provider('two', 'claude-code', { upstream: two.url }, [model('new')]),
    ])
    const access = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'one', model: 'old' })
    // The small model comes from the list of the provider and is fixed in the environment of the
    // process. It therefore stays the old one after the change of route.
    expect(access.env.ANTHROPIC_DEFAULT_HAIKU_MODEL).toBe('old-haiku')
    expect(access.changeRoute({ providerId: 'two', model: 'new' })).toBe(true)
    // The definition of a subagent can name any model.
    for (const model of ['old-haiku', 'sonnet', 'claude-opus-4-8', 'unlisted']) {
      await ask(`${access.env.ANTHROPIC_BASE_URL}/v1/messages`, { model })
    }
    // The former provider's model and Claude's own names mean nothing to the new provider, so the
    // model of the route takes their place. A name that isn't known as either passes unchanged,
    // since the provider may have it all the same.
    expect(two.received.map(({ body }) => JSON.parse(body).model)).toEqual(['new', 'new', 'new', 'unlisted'])
  })

  it('sends a history again without what only its former provider could read', async () => {
    const upstream = await startUpstream((res) => {
      // The upstream judges the request that has just come in, the last of the list, and refuses
      // as long as the encrypted part is in it.
      const isRefused = upstream.received.at(-1)?.body.includes('secret thoughts')
      const error = { message: 'the encrypted content could not be verified', code: 'invalid_encrypted_content' }
      if (isRefused) res.writeHead(400, json).end(JSON.stringify({ error }))
      else res.writeHead(200, json).end('{"output":[]}')
    })
    const { proxy } = startProxy([provider('p', 'codex', { upstream: upstream.url })])
    const { config } = await proxy.prepareCodex({ sessionId: 's', providerId: 'p', model: 'm1' })
    // Codex has a path of its own on the same port. What lets it in are the headers from its
    // config, not a part of the address.
    const { origin } = new URL(proxy.getClaudeEndpoint())
    const input = [
      { type: 'reasoning', summary: [], encrypted_content: 'secret thoughts' },
      { role: 'user', content: 'go' },
    ]
    const headers = codexHeaders(config)
    // The agent sends its full history both times, as it doesn't know that the proxy has left
    // something out.
    for (let turn = 0; turn < 2; turn++) {
      expect((await ask(`${origin}/codex/responses`, { model: 'm1', input }, headers)).status).toBe(200)
    }
    // Refused once, the next turn goes without it at once.
    expect(upstream.received.map(({ body }) => JSON.parse(body).input.length)).toEqual([2, 1, 1])
  })

  it('what a translated request is refused for is left out, also of the next one', async () => {
    const upstream = await startUpstream((res) => {
      // The proxy adds this field itself when it translates; the agent never asked for it. The
      // refusal names it in its loc, and that is how the proxy learns what to leave out.
      const isRefused = upstream.received.at(-1)?.body.includes('stream_options')
      if (isRefused)
        res.writeHead(422, json).end('{"detail":[{"type":"extra_forbidden","loc":["body","stream_options"]}]}')
      else res.writeHead(200, stream).end('data: {"choices":[{"delta":{"content":"hi"},"finish_reason":"stop"}]}\n\n')
    })
    const routing = { upstream: upstream.url, wireProtocol: 'openai-chat' } as const
    const { proxy } = startProxy([provider('p', 'claude-code', routing)])
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: 'm1' })
    for (let turn = 0; turn < 2; turn++) {
      const answer = await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'm1', messages: [] })
      // The upstream answers with a stream although the agent wanted none, so the events have to
      // be gathered into one message.
      expect(await answer.json()).toMatchObject({ content: [{ text: 'hi' }] })
    }
    // Three requests for two turns: the first is refused and repeated without the field, and the
    // second turn already leaves it out.
    expect(upstream.received.map(({ body }) => 'stream_options' in JSON.parse(body))).toEqual([true, false, false])
  })

  it('Codex: a provider that makes images gets what is asked of it as it is, whatever its models speak', async () => {
    const upstream = await startUpstream((res) => res.writeHead(200, json).end('{"data":[]}'))
    // The models of this provider speak the chat protocol, which would need a translation for
    // Codex. Requests for images have to go round it.
    const images = {
      upstream: `${upstream.url}/v1`,
      wireProtocol: 'openai-chat',
      supportsImageGeneration: true,
    } as const
    const { proxy } = startProxy([
      provider('p', 'codex', images),
      provider('plain', 'codex', { upstream: upstream.url }),
    ])
    const prepare = (providerId: string) => proxy.prepareCodex({ sessionId: 's', providerId, model: 'm1' })
    // The additional headers are there only where images can be made; a plain provider must not
    // seem to offer that.
    expect(JSON.stringify((await prepare('plain')).config)).not.toContain('http_headers')
    const { config } = await prepare('p')
    const { marnu } = config.model_providers as Record<string, { base_url: string; http_headers: HeaderMap }>
    if (!marnu) throw new Error('no provider')
    // Codex would send both sets, the fixed ones from the config and those that let it in.
    const headers = { ...marnu.http_headers, ...codexHeaders(config) }
    const wish = { prompt: 'a boat', model: 'gpt-image-2' }
    expect(await (await ask(`${marnu.base_url}/images/generations`, wish, headers)).json()).toEqual({ data: [] })
    const [received] = upstream.received
    // Both path and body are as the agent wrote them, down to the name of the model: the model of
    // the session isn't put in its place.
    expect(received).toMatchObject({ url: '/v1/images/generations', body: JSON.stringify(wish) })
    expect(received?.headers).toMatchObject({ authorization: 'Bearer key-of-p' })
    // The header from the config is meant for the proxy and must not go on to the provider; the
    // provider's key, checked above, comes in its stead.
    expect(Object.keys(received?.headers ?? {})).not.toContain(Object.keys(marnu.http_headers)[0])
  })

  it('Codex: a thread goes on with another provider, and so does what it has begun with the former one', async () => {
    const [one, two] = [await startUpstream((res) => res.end('{}')), await startUpstream((res) => res.end('{}'))]
    const { proxy } = startProxy([
      provider('one', 'codex', { upstream: one.url }, [model('first'), model('second')]),
      provider('two', 'codex', { upstream: two.url }, [model('third')]),
    ])
    const before = await proxy.prepareCodex({ sessionId: 's', providerId: 'one', model: 'first' })
    // First a change within the provider, then one to another, so that the thread has used a model
    // that the last provider doesn't have.
    before.changeRoute({ providerId: 'one', model: 'second' })
    expect(before.changeRoute({ providerId: 'two', model: 'third' })).toBe(true)
    const { origin } = new URL(proxy.getClaudeEndpoint())
    const headers = codexHeaders(before.config)
    // The new model, one of the former provider, and one that neither of them lists. The running
    // process may still ask for any of these.
    for (const asked of ['third', 'second', 'codex-auto-review']) {
      await ask(`${origin}/codex/responses`, { model: asked }, headers)
    }
    // Each becomes the model of the route. This is stricter than for Claude Code, where an
    // unlisted name passes.
    expect(two.received.map(({ body }) => JSON.parse(body).model)).toEqual(['third', 'third', 'third'])
    // Codex goes on with a thread only under the provider that it has recorded.
    const after = await proxy.prepareCodex({ sessionId: 's', providerId: 'two', model: 'third' })
    // The name has to be the same for both providers, or Codex would not find the thread's own
    // provider again.
    expect(after.modelProvider).toBe(before.modelProvider)
  })

  it('Codex: a subagent’s model is answered by the provider that it was offered with, and by no other', async () => {
    const [one, two] = [await startUpstream((res) => res.end('{}')), await startUpstream((res) => res.end('{}'))]
    const { proxy } = startProxy([
      provider('one', 'codex', { upstream: one.url }, [model('first'), model('both')]),
      provider('two', 'codex', { upstream: two.url }, [model('both'), model('offered'), model('not-offered')]),
    ])
    // Maps a model to the provider it was offered with. The first one is also in the session's own
    // list, and "not-offered" is missing here on purpose, though the second provider has it.
    const subagentModels = new Map([
      ['both', 'two'],
      ['offered', 'two'],
    ])
    const { config } = await proxy.prepareCodex({ sessionId: 's', providerId: 'one', model: 'first', subagentModels })
    const { origin } = new URL(proxy.getClaudeEndpoint())
    const headers = codexHeaders(config)
    for (const asked of ['first', 'both', 'offered', 'not-offered']) {
      await ask(`${origin}/codex/responses`, { model: asked }, headers)
    }
    const served = [one, two].map(({ received }) => received.map(({ body }) => JSON.parse(body).model))
    // The session's own provider goes first, so "both" stays there in spite of the map, and only
    // "offered" goes to the other. The model that wasn't offered is replaced by the session's
    // "first", instead of being sought at a provider that nobody chose.
    expect(served).toEqual([['first', 'both', 'first'], ['offered']])
    // With the provider the key has to change too, or the first one's key would go to the second.
    expect(two.received[0]?.headers.authorization).toBe('Bearer key-of-two')
  })

  it('Codex: what the provider has blocked comes in the way after which it does not ask again', async () => {
    // The provider ends the answer as incomplete because of its content filter, and with an empty
    // output.
    const response = { id: 'r', status: 'incomplete', incomplete_details: { reason: 'content_filter' }, output: [] }
    const event = JSON.stringify({ type: 'response.incomplete', response })
    const upstream = await startUpstream((res) =>
      res.writeHead(200, stream).end(`event: response.incomplete\ndata: ${event}\n\n`),
    )
    const { proxy } = startProxy([provider('p', 'codex', { upstream: upstream.url })])
    const { config } = await proxy.prepareCodex({ sessionId: 's', providerId: 'p', model: 'm1' })
    const address = `${new URL(proxy.getClaudeEndpoint()).origin}/codex/responses`
    const answer = await ask(address, { model: 'm1', stream: true, input: 'hi' }, codexHeaders(config))
    // The pattern is bound to the start of the text: the failure has to replace the provider's
    // event, not follow it.
    expect(await answer.text()).toMatch(/^event: response\.failed\ndata: .*"code":"invalid_prompt"/)
  })

  it('Codex: the effort that the model has, and a note for a summary that it can’t read', async () => {
    const upstream = await startUpstream((res) => res.writeHead(200, json).end('{"output":[]}'))
    // Codex will ask for an effort above both of these, and the nearest one the model has is
    // "high".
    const models = [model('m1', { efforts: ['low', 'high'] })]
    const { proxy } = startProxy([provider('p', 'codex', { upstream: upstream.url }, models)])
    const { config } = await proxy.prepareCodex({ sessionId: 's', providerId: 'p', model: 'm1' })
    const [{ base_url: address }] = Object.values(config.model_providers as Record<string, { base_url: string }>) as [
      { base_url: string },
    ]
    // A summary that only the provider that wrote it can decrypt. Passed on as it is, it would be
    // of no use to this one.
    const input = [{ type: 'compaction', encrypted_content: 'x' }]
    const headers = codexHeaders(config)
    await ask(`${address}/responses`, { model: 'm1', input, reasoning: { effort: 'xhigh' } }, headers)
    // The effort is lowered from "xhigh" to "high". The summary becomes a message of the user, so
    // the model at least learns that something is missing.
    expect(JSON.parse(upstream.received[0]?.body ?? '{}')).toMatchObject({
      reasoning: { effort: 'high' },
      input: [{ role: 'user', content: [{ text: expect.stringContaining('only the former provider can read') }] }],
    })
  })

  it.each([
    { wireProtocol: 'anthropic-messages', answer: { content: [{ type: 'text', text: 'a red square' }] } },
    {
      wireProtocol: 'openai-responses',
      answer: { output: [{ content: [{ type: 'output_text', text: 'a red square' }] }] },
    },
    { wireProtocol: 'openai-chat', answer: { choices: [{ message: { content: 'a red square' } }] } },
  ] as const)(
    'a model that sees no images reads what another one of its provider sees: %o',
    async ({ wireProtocol, answer }) => {
      const upstream = await startUpstream((res) => res.writeHead(200, json).end(JSON.stringify(answer)))
      // Used in both providers below, once with models beside it that see images and once alone.
      const blind = model('blind', { supportsImageInput: false })
      const { proxy } = startProxy([
        provider('p', 'claude-code', { upstream: `${upstream.url}/v1`, wireProtocol }, [
          blind,
          model('dear', { supportsImageInput: true, cost: { input: 9, output: 9 } }),
          model('cheap', { supportsImageInput: true, cost: { input: 1, output: 1 } }),
        ]),
        provider('alone', 'claude-code', { upstream: `${upstream.url}/v1`, wireProtocol }, [blind]),
      ])
      const image = { type: 'image', source: { type: 'url', url: 'https://a.example/b.png' } }
      // The image lies within the result of a tool and not in the message itself, so it is found
      // only by looking into the results too.
      const result = { type: 'tool_result', tool_use_id: 't', content: [image] }
      const messages = [
        { role: 'assistant', content: [{ type: 'tool_use', id: 't', name: 'look', input: {} }] },
        { role: 'user', content: [result, { type: 'text', text: 'what is it?' }] },
      ]
      const asked = async (providerId: string) => {
        const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId, model: 'blind' })
        await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'blind', max_tokens: 9, messages })
        // Emptying the list here gives each call just its own requests, each as a pair of the
        // model and the whole body.
        return upstream.received.splice(0).map(({ body }) => [JSON.parse(body).model, body])
      }
      // The dearer model stands first in the list, so the price of 1 against 9 decides, not the
      // order. The describing model gets the user's question along with the image, and only then
      // is the blind one asked.
      expect(await asked('p')).toEqual([
        ['cheap', expect.stringMatching(/what is it.*b\.png/)],
        ['blind', expect.stringContaining('a red square')],
      ])
      // The conversation sends its images again and again.
      expect(await asked('p')).toEqual([['blind', expect.stringContaining('a red square')]])
      // No model of this provider sees images, so the description can only be the one kept from
      // the other provider. This has to come last: asked first, there would be none yet.
      const [[, sent]] = (await asked('alone')) as [[string, string]]
      expect(sent).toContain('a red square')
    },
  )

  it('no other model sees an image when the user does not want that', async () => {
    const upstream = await startUpstream((res) => res.writeHead(200, json).end('{}'))
    const models = [model('blind', { supportsImageInput: false }), model('seeing', { supportsImageInput: true })]
    // The wish is asked of the providers' options. All else is as in the cases above, with a model
    // at hand that could see the image.
    const providers = { ...workingProviders, describesImages: () => false }
    const { proxy } = startProxy([provider('p', 'claude-code', { upstream: upstream.url }, models)], { providers })
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: 'blind' })
    const content = [{ type: 'image', source: { type: 'url', url: 'https://a.example/b.png' } }]
    await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'blind', messages: [{ role: 'user', content }] })
    // Just one request, and in it a note that the image was omitted, instead of the image
    // vanishing without a word.
    expect(upstream.received.map(({ body }) => [JSON.parse(body).model, /omitted/.test(body)])).toEqual([
      ['blind', true],
    ])
  })

  it('an image that could not be described is left out at once for a while', async () => {
    // A success without any text in it, which counts as a failed description.
    const upstream = await startUpstream((res) => res.writeHead(200, json).end('{}'))
    const models = [model('blind', { supportsImageInput: false }), model('seeing', { supportsImageInput: true })]
    const { proxy } = startProxy([provider('p', 'claude-code', { upstream: upstream.url }, models)])
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: 'blind' })
    const content = [{ type: 'image', source: { type: 'url', url: 'https://a.example/b.png' } }]
    const asked = async () => {
      await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'blind', messages: [{ role: 'user', content }] })
      return upstream.received.splice(0).map(({ body }) => [JSON.parse(body).model, /omitted/.test(body)])
    }
    const without = ['blind', true]
    // The first time the seeing model is tried in vain, then the blind one gets the note. The
    // second time nobody tries, so the agent doesn't wait again for the same failure.
    expect(await asked()).toEqual([['seeing', false], without])
    expect(await asked()).toEqual([without])
    // The real clock has to be taken before it is replaced, or the replacement would call itself
    // without end.
    const now = performance.now.bind(performance)
    // The pause after a failure lasts 5 minutes, so 6 are enough to be past it without waiting for
    // them.
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + 6 * 60_000)
    onTestFinished(() => clock.mockRestore())
    expect(await asked()).toEqual([['seeing', false], without])
  })
})

describe('a broken-off answer is an error', () => {
  const cases = [
    {
      agent: 'claude-code',
      path: '/v1/messages',
      start: '{"type":"message_start"}',
      says: /event: error\ndata: {"type":"error"/,
    },
    {
      agent: 'pi',
      path: '/chat/completions',
      start: '{"choices":[{"delta":{"content":"a"}}]}',
      says: /data: {"error":{/,
    },
  ] as const

  // A client that sees a stream just stop could take the half answer for a whole one. Each agent
  // therefore gets an error in the form of its own protocol.
  it.each(cases)(
    '$agent, whether the connection broke or the stream just ended',
    async ({ agent, path: url, start, says }) => {
      for (const isCut of [true, false]) {
        const upstream = await startUpstream((res) => {
          // With 9999 bytes announced and far fewer sent, the destroyed socket is a plain break.
          // Without a length the stream ends properly as far as HTTP can tell, and only the
          // missing closing event gives it away.
          const length = isCut ? { 'content-length': '9999' } : {}
          res.writeHead(200, { ...stream, ...length }).write(`data: ${start}\n\ndata: {"half`)
          // The delay lets the whole event and the half one leave before the connection ends.
          setTimeout(() => (isCut ? res.destroy() : res.end()), 20)
        })
        const wireProtocol = agent === 'pi' ? 'openai-chat' : 'anthropic-messages'
        const { proxy } = startProxy([provider('p', agent, { upstream: upstream.url, wireProtocol })])
        const request = { sessionId: 's', providerId: 'p', model: 'm1' }
        const pi = agent === 'pi' ? await proxy.preparePi(request) : undefined
        // Claude Code is prepared only when there is no address for pi, as the right side isn't
        // evaluated otherwise.
        const base =
          pi?.modelsFile.providers[pi.provider]?.baseUrl ??
          (await proxy.prepareClaudeCode(request)).env.ANTHROPIC_BASE_URL
        const text = await (await ask(`${base}${url}`, { model: 'm1', stream: true }, pi && piHeaders(pi))).text()
        // What came whole before the break still reaches the agent; the error is added and doesn't
        // replace it.
        expect(text).toContain(start)
        expect(text).toMatch(says)
      }
    },
  )
})

describe('an error that pi would pass over, or take for final, comes in the form that it knows', () => {
  // A piece of text without a finish reason, so the answer is still open when the error comes.
  const half = 'data: {"choices":[{"delta":{"content":"a"}}]}\n\n'
  // Used twice, once bare and once wrapped in an error object, as the line may carry either.
  const failed = '{"code":500,"message":"failed to decode","type":"server_error"}'
  it.each([
    ['a line of its own before the closing mark', `error: ${failed}\n\ndata: [DONE]\n\n`, 'failed to decode'],
    ['a line of its own at the end', `error: {"error":${failed}}`, 'failed to decode'],
    ['bare JSON', `{"error":{"code":400,"message":"exceeds the context size"}}`, 'prompt is too long'],
    [
      'a spoilt call',
      'data: {"error":{"message":"no such tool","type":"invalid_request_error","code":"tool_use_failed"}}\n\n',
      'api_error',
    ],
  ])('%s', async (_, text, says) => {
    // The status is 200 and the stream has begun, so the error can't be told by a status any more
    // and has to come as an event.
    const upstream = await startUpstream((res) => res.writeHead(200, stream).end(half + text))
    const { proxy } = startProxy([provider('p', 'pi', { upstream: upstream.url, wireProtocol: 'openai-chat' })])
    const pi = await proxy.preparePi({ sessionId: 's', providerId: 'p', model: 'm1' })
    const listed = pi.modelsFile.providers[pi.provider]
    const answer = await ask(`${listed?.baseUrl}/chat/completions`, { model: 'm1', stream: true }, piHeaders(pi))
    // The first event is the half answer and is dropped. What follows has to begin with the error.
    const [, ...events] = (await answer.text()).split(/\n\n+/)
    // The event must hold the error and nothing beside it. If there is none, parsing the empty
    // text throws and the test fails.
    expect(JSON.parse(events[0]?.replace(/^data: /, '') ?? '')).toEqual({ error: expect.anything() })
    // Two cases are reworded: the exceeded context gets the words "prompt is too long", and the
    // spoilt call, which came as a fault of the request, becomes an api_error.
    expect(events[0]).toContain(says)
    // After the error only the closing mark may come, and it may also be missing.
    expect(events.slice(1).join('')).toMatch(/^(data: \[DONE\])?$/)
    // With that, pi leaves it to the proxy to tell a whole answer from a half one.
    expect(listed?.models[0]?.compat).toEqual({ supportsFinishReason: false })
  })
})

describe('what no model says becomes a text that helps', () => {
  const page = { 'content-type': 'text/html' }
  it.each([
    {
      fault: 'a web page',
      status: 200,
      headers: page,
      body: '<html>Welcome',
      says: /invalid success response.*text\/html.*check the address/,
    },
    {
      fault: 'an error in a success',
      status: 200,
      headers: json,
      body: '{"error":{"message":"quota used up"}}',
      says: /quota used up/,
    },
    {
      fault: 'a page for a wrong key',
      status: 401,
      headers: page,
      body: '<html>',
      says: /refused the API key or login/,
    },
    {
      fault: 'a refused login that calls itself a fault of the server',
      status: 401,
      headers: json,
      body: '{"type":"error","error":{"type":"api_error","message":"the key has expired"}}',
      type: 'authentication_error',
      says: /^the key has expired$/,
    },
    {
      fault: 'a wrong path',
      status: 404,
      headers: json,
      body: '{"detail":"Not Found"}',
      says: /there is no model API at .*Not Found/,
    },
    {
      fault: 'a redirect',
      status: 308,
      headers: { location: 'https://other.example/v1' },
      body: '',
      says: /redirects to https:\/\/other\.example/,
    },
  ])('$fault', async ({ status, headers, body, says, type }) => {
    // Each case answers with its fault at once, so no part of a real answer comes before it.
    const upstream = await startUpstream((res) => res.writeHead(status, headers as Record<string, string>).end(body))
    // One provider speaks the agent's protocol and the other has to be translated. The faults take
    // different ways through the proxy there, but have to end in a readable error on both.
    const { proxy } = startProxy([
      provider('same', 'claude-code', { upstream: upstream.url }),
      provider('translated', 'claude-code', { upstream: upstream.url, wireProtocol: 'openai-responses' }),
    ])
    for (const providerId of ['same', 'translated']) {
      const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId, model: 'm1' })
      const answer = await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'm1', stream: true, messages: [] })
      const text = await answer.text()
      // The error can be the whole body or the data of an event, since the agent asked for a
      // stream. The pattern finds it in either, and if there is none, the empty object fails the
      // checks below.
      const error = JSON.parse(/\{.*"type":"error".*\}/.exec(text)?.[0] ?? '{}')
      // Where a translated answer has status 200, the wording may differ, so only some message is
      // asked for.
      if (providerId === 'same' || status !== 200) expect(error.error?.message).toMatch(says)
      else expect(error.error?.message).toBeTruthy()
      // The status 401 outweighs the body, which calls itself an api_error. An agent could take
      // that for a passing fault and try again.
      if (type) expect(error.error?.type).toBe(type)
    }
  })

  it('a session without provider goes to the connected one of those that have its model', async () => {
    const upstream = await startUpstream((res) => res.end('{}'))
    const routing = { upstream: upstream.url }
    // The unconnected provider stands first in the list and has the model as well, so taking the
    // first match would be wrong.
    const isConnected = (id: string) => id === 'own'
    const { proxy } = startProxy(
      [provider('nobody', 'claude-code', routing), provider('own', 'claude-code', routing)],
      { providers: { ...workingProviders, isConnected } },
    )
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', model: 'm1' })
    await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'm1' })
    // Both providers have the same upstream, so only the key tells which of them was chosen.
    expect(upstream.received[0]?.headers['x-api-key']).toBe('key-of-own')
  })

  it('a provider that is gone, disabled or being changed', async () => {
    const upstream = 'http://127.0.0.1:9'
    let isPaused = false
    const providers = {
      ...workingProviders,
      // Stands for a change of the provider's settings that is still under way.
      isProviderRouteMutationInProgress: (id: string) => id === 'busy',
      // Returns the text that the agent will read, or undefined as long as the provider works.
      findOutage: (id: string) => (id === 'paused' && isPaused ? 'switched off in the settings' : undefined),
    }
    const { proxy } = startProxy(
      [
        provider('busy', 'claude-code', { upstream }),
        provider('off', 'claude-code', { upstream, disabled: true }),
        provider('paused', 'claude-code', { upstream }),
      ],
      { providers },
    )
    // The four run at the same time and share the flag. That does no harm, as only the provider
    // "paused" looks at it.
    const answers = ['gone', 'off', 'busy', 'paused'].map(async (providerId) => {
      // Preparing works even for a provider that doesn't exist; the refusal comes with the first
      // request, where the agent can show it.
      const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId, model: 'm1' })
      // Set before the request leaves, so the outage is found when a request comes in, whatever
      // held while the session was prepared.
      isPaused = true
      const answer = await ask(`${env.ANTHROPIC_BASE_URL}/v1/messages`, { model: 'm1' })
      return JSON.parse(await answer.text()).error.message
    })
    // Each text names the cause, and the first three also say what to do. The results keep the
    // order of the ids, whichever request ended first.
    expect(await Promise.all(answers)).toEqual([
      'provider "gone" is unavailable; select an available provider before sending',
      "Provider 'off' is disabled; update its endpoint or authentication settings before retrying.",
      "Provider 'busy' is updating; retry after the configuration change completes.",
      'switched off in the settings',
    ])
  })
})
