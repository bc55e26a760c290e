/*
 * Runs the assembled network against target and proxy servers on this computer. The targets echo
 * what reached them and the proxies note what they were asked for, so the tests can judge both the
 * route and the content. Names such as service.test needn't exist in DNS, because a proxy or a
 * given lookup leads them to the local target. Each network is disposed of when its test ends.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import os from 'node:os'
import { fetch as undiciFetch } from 'undici'
import { describe, expect, onTestFinished, test } from 'vitest'
import { resolvePinnedHostname } from '../addresses'
import { createNetwork, type NetworkOptions } from '.'
import { testCertificate } from './testCertificate'
import { startHttpProxy, startSocksProxy, startTarget } from './testServers'

function open(options: Partial<NetworkOptions> = {}) {
  // The empty environment and the "DIRECT" answer keep the proxy settings of the machine out of
  // the tests. The given options come last, so a test can replace either.
  const network = createNetwork({
    userDataDir: os.tmpdir(),
    env: {},
    systemProxy: async () => 'DIRECT',
    extraCertificates: [testCertificate],
    ...options,
  })
  onTestFinished(() => network.dispose())
  return network
}

/** Tells how the request arrived. */
async function echo(request: IncomingMessage, response: ServerResponse) {
  let body = ''
  // The body is read to its end before the answer, so a lost or shortened body shows up in the
  // echo.
  for await (const part of request) body += part
  const { method, url, headers } = request
  response.end(JSON.stringify({ method, url, body, host: headers.host, authorization: headers.authorization }))
}

describe('every kind of proxy', () => {
  // "seen" is what the proxy was asked for. A secure target needs a tunnel, named by host and
  // port; a plain one over an HTTP proxy is requested by its full address; SOCKS gets host and
  // port in both cases. The "%3A" in the login must arrive decoded, as the password "ge:heim", and
  // not be taken for the separator.
  test.each([
    { kind: 'http', login: '', secure: true, seen: 'service.test:443' },
    { kind: 'http', login: 'anna:ge%3Aheim@', secure: true, seen: 'service.test:443' },
    { kind: 'http', login: 'anna:ge%3Aheim@', secure: false, seen: 'http://service.test/path' },
    { kind: 'socks5', login: '', secure: true, seen: 'service.test:443' },
    { kind: 'socks5', login: 'anna:ge%3Aheim@', secure: false, seen: 'service.test:80' },
  ])('$kind, login "$login", secure $secure', async ({ kind, login, secure, seen }) => {
    const target = await startTarget(echo, secure)
    const proxy =
      kind === 'http'
        ? await startHttpProxy(target, login && `Basic ${Buffer.from('anna:ge:heim').toString('base64')}`)
        : await startSocksProxy(target, { login: login && 'anna:ge:heim' })
    const network = open({ env: { all_proxy: `${kind}://${login}127.0.0.1:${proxy.port}` } })
    const url = `${secure ? 'https' : 'http'}://service.test/path`

    const answer = await network.fetch(url, { method: 'POST', body: 'hello' })
    expect(await answer.json()).toMatchObject({ method: 'POST', body: 'hello', host: 'service.test' })
    // The dispatcher is also used without the network's own fetch, as other undici callers do. The
    // set below folds repeated entries, so both requests must have asked the proxy for the same
    // thing.
    const again = await undiciFetch(url, { dispatcher: await network.dispatcherFor(url) })
    expect(again.status).toBe(200)
    expect(new Set(proxy.seen)).toEqual(new Set([seen]))
  })

  test.each([
    ['the proxy asks for a login', () => startHttpProxy(1, 'Basic x'), 'http', /407/],
    ['the SOCKS proxy refuses', () => startSocksProxy(1, { reply: 5 }), 'socks5', /connection refused/],
    ['the SOCKS login is wrong', () => startSocksProxy(1, { login: 'a:b' }), 'socks5://a:c@', /refused the login/],
    ['the proxy is not running', async () => ({ port: 1 }), 'http', /ECONNREFUSED/],
    ['the SOCKS proxy is not running', async () => ({ port: 1 }), 'socks5', /ECONNREFUSED/],
    ['the certificate is for another name', undefined, 'http', /altnames/],
  ])('%s: the request fails and says why', async (_, start, scheme, reason) => {
    // The row without a server of its own gets a working proxy in front of a secure target, so the
    // name in the certificate is what's left to fail.
    const { port } = start ? await start() : await startHttpProxy(await startTarget(echo, true))
    const prefix = scheme.includes(':') ? scheme : `${scheme}://`
    const network = open({ env: { https_proxy: `${prefix}127.0.0.1:${port}` } })
    // The error becomes the value. Had the request succeeded, the response would have no cause,
    // and "undefined" matches none of the patterns.
    const error = await network.fetch('https://wrong.test/').catch((reason: Error) => reason)
    expect(String((error as Error).cause)).toMatch(reason)
  })
})

test('this computer is always reached directly, and without a proxy setting everything is', async () => {
  const target = await startTarget(echo, true)
  // With this setting a request that went to the proxy would fail, so the status 200 below proves
  // that the proxy was passed by.
  const network = open({ env: { all_proxy: 'http://127.0.0.1:1' } })
  expect((await network.fetch(`https://127.0.0.1:${target}/`)).status).toBe(200)
  expect(await network.resolveProxy('http://app.marnu.localhost/')).toBeNull()
  expect(await network.resolveProxy('https://service.test/')).toBe('http://127.0.0.1:1')
})

test('a connection to addresses that were looked at goes there, and trusts as all others do', async () => {
  const port = await startTarget(echo, true)
  const policy = { allowedHostnames: ['service.test'] }
  // This lookup stands in for DNS and leads the name to the local target.
  const lookupFn = async () => [{ address: '127.0.0.1', family: 4 }]
  const dispatcher = await open().pinnedDispatcher(await resolvePinnedHostname('service.test', { policy, lookupFn }))
  onTestFinished(() => dispatcher.destroy())
  const answer = await undiciFetch(`https://service.test:${port}/`, { dispatcher })
  // The name and port are still in the host header: pinning changes where the connection goes, not
  // what is asked for.
  expect(await answer.json()).toMatchObject({ host: `service.test:${port}` })
})

test('a proxy setting that cannot be followed means a direct connection, and never claims to be the setting', async () => {
  // The environment is empty here, so the system's proxy is asked, and its rejection is turned
  // into a direct connection.
  const network = open({ systemProxy: () => Promise.reject(new Error('proxy-script-not-supported')) })
  expect(await network.resolveProxy('https://service.test/')).toBeNull()
  // A failure may come of it, and then says what would help.
  await expect(network.fetch('https://service.invalid/')).rejects.toThrow(
    /^fetch failed.* set HTTPS_PROXY to its address/,
  )
  // This lookup never settles. The signal must end the wait after 10 ms, long before the network's
  // limit of 3000 ms would turn it into a direct connection.
  const never = open({ systemProxy: () => new Promise(() => {}) })
  const gone = AbortSignal.timeout(10)
  await expect(never.fetch('https://service.test/', { signal: gone })).rejects.toThrow('timeout')
})

describe('redirects', () => {
  async function openWithRedirects(status: number, location: string) {
    // Only "/start" redirects and other paths echo. The proxy leads each host name to this one
    // target, so a redirect to another host can be followed without a second server.
    const target = await startTarget((request, response) =>
      request.url?.endsWith('/start') ? response.writeHead(status, { location }).end('moved') : echo(request, response),
    )
    const proxy = await startHttpProxy(target)
    return open({ env: { http_proxy: `127.0.0.1:${proxy.port}` } })
  }
  const send = { method: 'POST', body: 'x', headers: { authorization: 'Bearer secret' } }

  // A 302 turns the POST into a GET without a body, while a 307 repeats it whole. The login
  // survives "/next", which stays on the origin. It is dropped for other.test and also for
  // service.test:81, since another port is another origin.
  test.each([
    [302, '/next', { method: 'GET', body: '', authorization: 'Bearer secret' }],
    [307, '/next', { method: 'POST', body: 'x', authorization: 'Bearer secret' }],
    [307, 'http://other.test/next', { method: 'POST', body: 'x', host: 'other.test' }],
    [303, '//service.test:81/next', { method: 'GET', body: '', host: 'service.test:81' }],
  ])('%i to %s', async (status, location, expected) => {
    const network = await openWithRedirects(status, location)
    const answer = (await (await network.fetch('http://service.test/start', send)).json()) as Record<string, unknown>
    expect(answer).toMatchObject(expected)
    // A partial match would overlook a login that was wrongly passed on, so its absence is checked
    // by itself.
    expect(answer.authorization).toBe('authorization' in expected ? expected.authorization : undefined)
  })

  test('come back unfollowed on request, end after twenty, and never leave the web', async () => {
    // "/start" redirects to itself, so following it can end only at the limit.
    const network = await openWithRedirects(302, '/start')
    const manual = await network.fetch('http://service.test/start', { redirect: 'manual' })
    expect([manual.status, manual.headers.get('location')]).toEqual([302, '/start'])
    await expect(network.fetch('http://service.test/start')).rejects.toThrow('fetch failed')
    const leaving = await openWithRedirects(302, 'file:///etc/passwd')
    await expect(leaving.fetch('http://service.test/start')).rejects.toThrow('fetch failed')
  })
})

test('forms, requests and streams of the platform arrive whole', async () => {
  const url = `http://127.0.0.1:${await startTarget(echo)}/`
  const network = open()
  // This is the global form class and not undici's, so the test covers its conversion before
  // sending.
  const form = new FormData()
  form.set('file', new File(['content'], 'käse.txt'))
  const bodies = [
    network.fetch(url, { method: 'POST', body: form }),
    network.fetch(new Request(url, { method: 'POST', body: 'content' })),
    network.fetch(url, { method: 'POST', body: new Blob(['content']).stream(), duplex: 'half' } as RequestInit),
  ]
  // The form arrives wrapped in multipart boundaries and part headers, so the text is searched for
  // and not compared as a whole.
  for (const answer of await Promise.all(bodies))
    expect(await answer.json()).toMatchObject({ body: expect.stringContaining('content') })
})
