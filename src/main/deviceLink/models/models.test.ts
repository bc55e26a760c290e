/*
 * Sends model requests from one computer through another to a made-up provider, and checks what
 * arrives at either end. `begin` wires the path: `requestFromDevice` on desk opens a run over the
 * line, tower hands each call of that run to `serving.answer`, and the proxy there passes the
 * request to `upstream`. The answer streams back the same way. Tests vary the upstream's answer,
 * the `admit` decision and the timing, then compare what desk reads with what `upstream.received`
 * holds. One test calls the serving directly, without a line.
 */
import type http from 'node:http'
import { text } from 'node:stream/consumers'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { TokenCounts } from '@marnu/maker-shared/channels/spending'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { expect, onTestFinished, test, vi } from 'vitest'
import { until } from '../../../../e2e/support/app'
import { startCloud } from '../../cloud/testing'
import { provider, startProxy, startUpstream } from '../../modelProxy/testProxy'
import type { RunMethod } from '../agents/line/types'
import { scriptedDevice } from '../line/line.testing'
import {
  createModelServing,
  type DeviceModelRequest,
  MODEL_REQUESTS,
  requestFromDevice,
  runsOver,
  tellRunAnswer,
} from '.'
import type { ModelServingOptions } from './serving'

const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
/**
 * The blank line ends an event of the stream; without it the next one would run into this one.
 */
const event = (data: object) => `data: ${JSON.stringify(data)}\n\n`
const said = (text: string) => event({ type: 'content_block_delta', delta: { type: 'text_delta', text } })
/**
 * The usage in here is what `noteUse` is expected to report: 7 tokens in and 5 out.
 */
const ENDING =
  event({ type: 'message_delta', usage: { input_tokens: 7, output_tokens: 5 } }) + event({ type: 'message_stop' })

/** "tower" has the key, and "desk" asks. */
async function begin(
  answer: Parameters<typeof startUpstream>[0],
  admit: ModelServingOptions['admit'] = () => ({}),
  timing: ModelServingOptions['timing'] = {},
  { agent = 'claude-code', wireProtocol }: { readonly agent?: AgentKind; readonly wireProtocol?: WireProtocol } = {},
) {
  const cloud = await startCloud()
  const person = cloud.state.addPerson('ada@example.com')
  const upstream = await startUpstream(answer)
  const { proxy } = startProxy([
    provider('mine', agent, { upstream: upstream.url, ...(wireProtocol && { wireProtocol }) }),
  ])
  const serving = createModelServing({ admit, answerOthers: proxy.answerOthers, log: silent, timing })
  const { channels } = MODEL_REQUESTS
  const tower = scriptedDevice(cloud, person, {
    platform: 'linux',
    answer({ channel, args }, from) {
      // A call arrives under the name of its channel, while `serving.answer` wants the method,
      // which is the key in `channels`. Calls on other channels get null.
      const method = (Object.keys(channels) as RunMethod[]).find((one) => channels[one]?.name === channel)
      return method ? tellRunAnswer(serving.answer(from, method, args[0])) : null
    },
  })
  const desk = scriptedDevice(cloud, person, { platform: 'linux' })
  // The serving ends first, while the line still stands, and the cloud last, once neither client
  // uses it.
  onTestFinished(async () => {
    await serving.dispose()
    for (const { client } of [tower, desk]) client.stop()
    await cloud.close()
  })
  // Both have to be online before desk can open a link to tower.
  await Promise.all([tower.whenOnline(), desk.whenOnline()])
  await desk.client.openLink(tower.deviceId, desk.hello)
  // The defaults carry a key and a cookie on purpose: the key must be replaced on tower and the
  // cookie must not reach the provider. Whatever is in `changed` wins over the defaults.
  const request = (changed: Partial<DeviceModelRequest> = {}, signal?: AbortSignal) =>
    requestFromDevice(
      runsOver(desk.client, tower.deviceId, MODEL_REQUESTS),
      {
        ...{ agent: 'claude-code', sessionId: 's1', providerId: 'mine', path: '/v1/messages?beta=true' },
        headers: { 'anthropic-version': '2023-06-01', session_id: 's', 'x-api-key': 'placeholder', cookie: 'a=b' },
        body: JSON.stringify({ model: 'm1', stream: true, messages: [] }),
        ...changed,
      },
      { signal, timing },
    )
  return { cloud, upstream, desk, tower, serving, request }
}

test('an answer comes whole over a line that is cut, with the key and for the account of the other computer', async () => {
  // Forty words at 20 ms each take about 800 ms, long enough for both cuts to fall into the
  // answer. The ö takes two bytes, so a character torn apart on the way would show in the text.
  const words = Array.from({ length: 40 }, (_, index) => `wörd-${index} `)
  const used: TokenCounts[] = []
  const { cloud, upstream, tower, desk, request } = await begin(
    (res) => {
      res.writeHead(200, { 'content-type': 'text/event-stream', 'request-id': 'r1' })
      const timer = setInterval(() => {
        const word = words.shift()
        if (word) return void res.write(said(word))
        clearInterval(timer)
        res.end(ENDING)
      }, 20)
    },
    () => ({ noteUse: (tokens) => used.push(tokens) }),
    { retryFirstMs: 20, retryMostMs: 100 },
  )
  // Has to be worked out before the request, because the upstream takes the words out of the same
  // array as it sends them.
  const expected = words.map(said).join('') + ENDING
  const { status, headers, body } = await request()
  cloud.deviceLink.cut(desk.deviceId, 100)
  // The first cut hits the side that reads, this one the side that answers, so each has to resume
  // without losing or repeating text.
  setTimeout(() => cloud.deviceLink.cut(tower.deviceId, 100), 300)
  expect(await text(body)).toBe(expected)
  expect([status, headers['request-id']]).toEqual([200, 'r1'])
  expect(used).toMatchObject([{ inputTokens: 7, outputTokens: 5 }])
  const [{ headers: sent = {} } = {}] = upstream.received
  expect(sent).toMatchObject({ 'x-api-key': 'key-of-mine', 'anthropic-version': '2023-06-01' })
  expect(sent.cookie).toBeUndefined()
})

// The last two columns are the path that the agent asks for and the one that the provider sees.
// They differ in the second row, where the proxy turns a `/responses` request into chat
// completions.
test.each([
  ['codex', 'openai-responses', '/responses', '/responses'],
  ['codex', 'openai-chat', '/responses', '/chat/completions'],
  ['pi', 'openai-chat', '/chat/completions', '/chat/completions'],
  ['pi', 'google-generative-ai', '/v1beta/models/m1:generateContent', '/v1beta/models/m1:generateContent'],
] as const)('%s reaches a provider there that speaks %s', async (agent, wireProtocol, path, expected) => {
  // One answer serves all rows: `output` is there for the responses protocol and `choices` for
  // chat completions.
  const { upstream, request } = await begin(
    (res) => res.writeHead(200, { 'content-type': 'application/json' }).end('{"output":[],"choices":[{"message":{}}]}'),
    undefined,
    {},
    { agent, wireProtocol },
  )
  const { body } = await request({ agent, path, body: JSON.stringify({ model: 'm1', input: [], messages: [] }) })
  await text(body)
  expect(upstream.received.map(({ url }) => url)).toEqual([expected])
})

test('who asks hears why there is no answer, and the provider hears of nothing but models', async () => {
  const { upstream, request } = await begin(
    (res) => res.writeHead(429, { 'content-type': 'application/json', 'retry-after': '90' }).end('{"error":{}}'),
    (_, { providerId }) => {
      if (providerId === 'mine') return {}
      throw Object.assign(new Error('it is paused'), { reason: 'paused' })
    },
  )
  // A refusal by the provider is an answer like others: it resolves with its status and
  // `retry-after` and doesn't reject.
  expect(await request()).toMatchObject({ status: 429, headers: { 'retry-after': '90' } })
  // Both the message and the `reason` of the error thrown by `admit` have to survive the way to
  // desk.
  await expect(request({ providerId: 'other' })).rejects.toMatchObject({ message: 'it is paused', reason: 'paused' })
  // These go to the provider that `admit` lets through, so it is the path alone that gets them
  // refused.
  for (const path of ['/v1/files', '/v1/messages/../files', '//example.com/v1/messages', '/v1/messages#a', 'x']) {
    await expect(request({ path }), path).rejects.toThrow('no model at this address')
  }
  // The address names m1 and the body m2.
  const twoModels = { path: '/v1beta/models/m1:generateContent', body: '{"model":"m2"}' }
  await expect(request(twoModels)).rejects.toThrow('the request names two models')
  // Only the request that got the 429 went out; the refused ones ended before the provider.
  expect(upstream.received).toHaveLength(1)
})

test('nobody gets more at once than he may have, in whatever way he asks', async () => {
  const answerOthers = async () => Promise.reject(new Error('nobody answers'))
  const serving = createModelServing({ admit: () => ({}), answerOthers, maxOfOne: 2, log: silent })
  onTestFinished(serving.dispose)
  const open = (run: string, device = 'eve') => serving.answer(device, 'open', { run })
  await open('a')
  // Each message in a run is one line of JSON, so the line break at its end is needed.
  const ask = (id: number) => `${JSON.stringify({ t: 'ask', id, method: 'request', args: {} })}\n`
  // Two requests in a single write: a run may carry one, so the second is turned down and can't be
  // used to get round `maxOfOne`.
  await serving.answer('eve', 'write', { run: 'a', at: 0, text: ask(1) + ask(2) })
  await vi.waitFor(async () =>
    expect(await serving.answer('eve', 'read', { run: 'a', from: 0 })).toMatchObject({
      text: expect.stringContaining('one request was made already'),
    }),
  )
  await open('b')
  // With `maxOfOne` at 2, the runs a and b fill eve's share and c is refused. Bob still gets in,
  // even with a run id that eve uses too, as the count and the ids belong to each device.
  await expect(open('c')).rejects.toThrow('too much works here')
  await open('a', 'bob')
})

test('an answer ends at once where nobody wants it, or nobody may have it any more', async () => {
  const paused = new AbortController()
  // Holds the answers that the upstream still has open. They are never ended there, so one leaves
  // the set only when its connection is closed from the other side.
  const open = new Set<http.ServerResponse>()
  const { request } = await begin(
    (res) => {
      open.add(res)
      res.on('close', () => open.delete(res))
      res.writeHead(200, { 'content-type': 'text/event-stream' }).write(said('a'))
    },
    () => ({ signal: paused.signal }),
  )
  const unwanted = new AbortController()
  const { body } = await request({}, unwanted.signal)
  const { body: other } = await request()
  expect(open.size).toBe(2)
  // Only the first request carries this signal, so one answer must remain open. Desk hears of the
  // end at once, but it reaches the upstream a little later, hence `until`.
  unwanted.abort()
  await expect(text(body)).rejects.toThrow()
  await until('the end of the first answer', async () => open.size === 1)
  // This signal came from `admit` on tower, so here the answering side ends it, and the reason
  // given to `abort` is what desk reads as the error.
  paused.abort(new Error('it is paused'))
  await expect(text(other)).rejects.toThrow('it is paused')
  await until('the end of the second answer', async () => open.size === 0)
})

test('a computer that is off is known to be off soon', async () => {
  const { request, tower } = await begin((res) => res.end('{}'))
  tower.client.stop()
  const began = performance.now()
  // The link was already open when tower stopped, so the failure may show in several ways, and any
  // of these codes will do.
  await expect(request()).rejects.toMatchObject({ code: expect.stringMatching(/OFFLINE|TIMEOUT|LINK/) })
  // `OPEN_LIMIT_MS` is 8000, which leaves a second to spare.
  expect(performance.now() - began).toBeLessThan(9000)
})
