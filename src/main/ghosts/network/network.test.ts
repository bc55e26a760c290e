/*
 * Tests the slot from the plug-in's message to a real server and back. `open` puts a server behind
 * a proxy, adds the slot with a fixed answer for secrets, and returns `request` to send messages,
 * along with what the server was asked. Most tests compare both ends: the server must get the key,
 * the plug-in must not. The private addresses and the cap on bytes are tested on
 * `createNamedHostRequests` and `readBodyCapped` directly.
 */
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { describe, expect, test, vi } from 'vitest'
import { addNetworkSlot, type SecretAnswer } from '.'
import { LARGE_ANSWER_BYTES, MAX_ANSWER_BYTES, MAX_LARGE_ANSWERS } from './limits'
import { readBodyCapped } from './readBodyCapped'
import { createNamedHostRequests } from './requests'
import { ghostWith, openSlots, openWeb } from './web.testing'

/**
 * Names `service.test` alone. A test that needs `other.test` passes it as a host of a connection.
 */
const ghost = ghostWith({ network: { hosts: ['service.test'], secrets: [{ key: 'token', label: 'Token' }] } })
/**
 * Longer than the eight characters below which a filled value is not hidden.
 */
const SECRET = 'geheim-1234567890'

/**
 * A request as it reached the server, with header names in lower case as Node gives them.
 */
interface Seen {
  readonly host: string | undefined
  readonly url: string | undefined
  readonly method: string | undefined
  readonly headers: IncomingMessage['headers']
}

/**
 * Whichever key a place names, `secret` is the answer, because `readSecret` here ignores what it
 * is asked.
 */
async function open(
  answer: RequestListener,
  secret: SecretAnswer = { ok: true, value: SECRET },
  ownHosts: string[] = [],
) {
  const asked: Seen[] = []
  const web = await openWeb((request, response) => {
    const { headers, url, method } = request
    // Noted before `answer` runs, so that requests whose answer breaks off are listed too.
    asked.push({ host: headers.host, url, method, headers })
    answer(request, response)
  })
  const { slots, send } = openSlots()
  addNetworkSlot({ slots, ask: web.ask, readSecret: async () => secret, connectionHosts: () => ownHosts })
  const request = (message: object) => send(ghost, { type: 'network-request', ...message })
  // `asked` is what the server got, `seen` from `web` is what the proxy got.
  return { request, asked, ...web }
}

const json = (response: ServerResponse, value: unknown) =>
  response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(value))

test('a key goes where the plug-in has left a place for it, and an echo of it is hidden', async () => {
  const { request, asked } = await open(({ url, headers }, response) => json(response, { url, said: headers }))
  const message = {
    url: 'https://service.test/user?key={{secret:token}}',
    headers: { Authorization: 'Bearer {{secret:token}}', 'X-Login': 'Basic ada:{{secret:token}}' },
  }
  const answer = await request(message)
  // The server sees the real key, and the login `Basic ada:…` already encoded.
  expect(asked[0]).toMatchObject({
    url: `/user?key=${SECRET}`,
    headers: {
      authorization: `Bearer ${SECRET}`,
      'x-login': `Basic ${Buffer.from(`ada:${SECRET}`).toString('base64')}`,
    },
  })
  expect(answer).toMatchObject({ ok: true, status: 200, encoding: 'utf8', truncated: false })
  expect(JSON.stringify(answer)).not.toMatch(/geheim|YWRhOmdl/)
  // Again with a Base64 body, where keys are hidden in the bytes: a star for each byte, so the
  // length stays.
  const { body, encoding } = await request({ ...message, answer: 'base64' })
  expect(encoding).toBe('base64')
  expect(Buffer.from(body, 'base64').toString()).toMatch(/^\{"url":"\/user\?key=\*+","said":(?!.*(?:geheim|YWRhOmdl))/)
})

describe('redirects', () => {
  // Only `/start` redirects. Any other path answers with the method it was asked with, so the body
  // tells what a redirect has made of it.
  const leadTo = (location: string, status = 302): RequestListener => {
    return (request, response) => {
      if (request.url === '/start') response.writeHead(status, { location }).end()
      else response.end(request.method)
    }
  }

  test('lead on within the named hosts, and a key stays with the first', async () => {
    const { request, asked } = await open(leadTo('https://other.test/next', 303), undefined, ['other.test'])
    const headers = { 'X-Key': '{{secret:token}}', Cookie: 'a=b', Accept: 'text/plain' }
    // A 303 turns the POST into a GET without a body, hence `GET` as the answer.
    expect(await request({ url: 'https://service.test/start', method: 'POST', body: 'hello', headers })).toMatchObject({
      ...{ ok: true, url: 'https://other.test/next', body: 'GET' },
    })
    // One row for each hop. At the other origin the filled header and the cookie are gone, while
    // `accept` has stayed.
    expect(asked.map(({ headers: seen }) => [seen['x-key'], seen.cookie, seen.accept])).toEqual([
      [SECRET, 'a=b', 'text/plain'],
      [undefined, undefined, 'text/plain'],
    ])
  })

  test('that name a key tell nobody', async () => {
    const { request } = await open(({ url }, response) => {
      // The server builds a host name from the key it got in the query. The refusal names that
      // host, so the key has to be hidden in the message as well.
      response.writeHead(302, { location: `https://${url?.split('?')[1]}.other.test/` }).end()
    })
    const answer = await request({ url: 'https://service.test/?{{secret:token}}' })
    expect(answer).toMatchObject({ errorCode: 'HOST_NOT_ALLOWED', message: expect.not.stringContaining('geheim') })
  })

  test.each(['https://other.test/', 'http://service.test/', 'https://service.test:8443/', 'file:///etc/passwd'])(
    'never lead to %s',
    async (location) => {
      const { request, asked } = await open(leadTo(location))
      expect(await request({ url: 'https://service.test/start' })).toMatchObject({ errorCode: 'HOST_NOT_ALLOWED' })
      // One request only: the place that the redirect names was never asked.
      expect(asked).toHaveLength(1)
    },
  )
})

test.each([
  ['another host', { url: 'https://other.test/' }, 'HOST_NOT_ALLOWED'],
  ['an address without encryption', { url: 'http://service.test/' }, 'HOST_NOT_ALLOWED'],
  ['a name before the host', { url: 'https://service.test@other.test/' }, 'HOST_NOT_ALLOWED'],
  [
    'another server behind the same address',
    { url: 'https://service.test/', headers: { Host: 'x' } },
    'INVALID_REQUEST',
  ],
  ['a header in a header', { url: 'https://service.test/', headers: { a: 'b\r\nc: d' } }, 'SECRET_UNFIT'],
  ['no address', { url: 7 }, 'INVALID_REQUEST'],
])('%s is refused before anything is sent', async (_, message, errorCode) => {
  // `seen` rather than `asked`, so that an attempt which got no further than the proxy would show
  // too.
  const { request, seen } = await open((_request, response) => response.end())
  expect(await request(message)).toMatchObject({ ok: false, errorCode })
  expect(seen).toEqual([])
})

test('a missing key and a broken answer are told without a word of what was sent', async () => {
  const missing = await open((_, response) => response.end(), {
    ok: false,
    errorCode: 'SECRET_MISSING',
    message: 'no key',
  })
  const message = { url: 'https://service.test/', headers: { authorization: '{{secret:token}}' } }
  // `toEqual` lets no further field through, which could carry something of the request.
  expect(await missing.request(message)).toEqual({ ok: false, errorCode: 'SECRET_MISSING', message: 'no key' })
  const broken = await open((_, response) => response.destroy())
  const answer = await broken.request(message)
  expect(answer).toMatchObject({ ok: false, errorCode: 'UNREACHABLE' })
  expect(JSON.stringify(answer)).not.toContain('geheim')
})

describe('addresses of this computer and its network', () => {
  // A lookup that gives this one address for any name.
  const to = (address: string) => async () => [{ address, family: 4 }]
  const wanted = { url: 'https://service.test/', hosts: ['service.test'], signal: new AbortController().signal }

  // Two ways through `hop`: with a proxy `refusePrivate` looks at the address, without one the
  // guarded fetch does.
  test.each([
    ['with a proxy', 'http://127.0.0.1:9'],
    ['without one', null],
  ])('are out of reach %s, unless the user has named the host', async (_, proxy) => {
    const { network } = await openWeb((_request, response) => response.end('inside'))
    // `hop` only asks whether there is a proxy, so its address here is not used there.
    const way = { ...network, resolveProxy: async () => proxy }
    await expect(createNamedHostRequests(way, to('10.0.0.7'))(wanted)).rejects.toMatchObject({
      code: 'PRIVATE_ADDRESS',
    })
    // Without a proxy the allowed request would really try to connect to 10.0.0.7.
    if (!proxy) return
    const own = { ...wanted, hosts: [], ownHosts: ['service.test'] }
    const { response } = await createNamedHostRequests(way, to('10.0.0.7'))(own)
    expect(await response.text()).toBe('inside')
  })
})

// The cap itself is still within bounds: the tenth byte is kept, and only an eleventh makes the
// answer truncated.
test.each([
  [10, 10, false],
  [11, 10, true],
])('of %i bytes %i are read', async (length, read, truncated) => {
  const answer = await readBodyCapped(new Response('x'.repeat(length)), 10)
  expect(answer).toEqual({ bytes: Buffer.alloc(read, 'x'), truncated })
})

test('a flood is cut off where nobody reads on', async () => {
  const chunk = Buffer.alloc(1024 * 1024, 'x')
  const { request } = await open((_, response) => {
    const pour = () => {
      // Writes until the buffer is full, then goes on at `drain`. Only the client's hanging up
      // ends it.
      while (!response.destroyed && response.write(chunk));
      if (!response.destroyed) response.once('drain', pour)
    }
    // Writing to a connection that was cut off can raise an error, which would bring down the run
    // if nobody listened.
    response.on('error', () => {})
    pour()
  })
  const { truncated, body } = await request({ url: 'https://service.test/' })
  // Without a content type the answer is taken for text, and each `x` is one byte, so characters
  // can be compared with bytes.
  expect([truncated, body.length]).toEqual([true, MAX_ANSWER_BYTES])
})

test('only some long answers are read at once, and then there is room again', async () => {
  const waiting: ServerResponse[] = []
  const { request } = await open((_, response) => {
    // One byte over the threshold and not ended: the reader has to pass the gate and then holds
    // its place.
    response.write(Buffer.alloc(LARGE_ANSWER_BYTES + 1, 'x'))
    waiting.push(response)
  })
  const ask = () => request({ url: 'https://service.test/' })
  const answers = Array.from({ length: MAX_LARGE_ANSWERS + 1 }, ask)
  // The others can't finish before their responses end, so the first to settle is the refused one.
  expect(await Promise.race(answers)).toMatchObject({ ok: false, errorCode: 'BUSY' })
  for (const response of waiting) response.end()
  expect((await Promise.all(answers)).filter(({ ok }) => ok)).toHaveLength(MAX_LARGE_ANSWERS)
  const next = ask()
  // The sixth request must have reached the server before its response can be ended.
  await vi.waitFor(() => expect(waiting).toHaveLength(MAX_LARGE_ANSWERS + 2))
  waiting.at(-1)?.end()
  expect(await next).toMatchObject({ ok: true })
})
