/*
 * Tests the address checks from the bottom up: how an address is classed, which hostnames a policy
 * lets through, how a pinned lookup answers, and what guarded requests send. Lookups are functions
 * with fixed answers, so names such as `a.test` need no DNS; in the request tests they lead to a
 * local server. That server notes the headers it gets in `seen`, which the tests share, so those
 * that read it empty it first.
 */
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { Agent } from 'undici'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { fetchSingleHopWithSsrFGuard, fetchWithSsrFGuard } from './guardedFetch'
import { createPinnedLookup, type LookupAll, resolvePinnedHostname } from './pinnedHost'
import { normalizeBrowserSsrFPolicy, type SsrFPolicy } from './policy'
import { kindOfAddress, parseEmbeddedIpv4Ipv6 } from './ranges'

test.each([
  ['8.8.8.8', 'public'],
  ['2606:4700::1111', 'public'],
  ['127.0.0.1', 'private'],
  ['10.1.2.3', 'private'],
  ['100.64.0.1', 'private'],
  ['0.0.0.0', 'private'],
  ['::1', 'private'],
  ['fe80::1', 'private'],
  ['::ffff:192.168.0.1', 'private'],
  ['::7f00:1', 'private'],
  ['64:ff9b::10.1.2.3', 'private'],
  ['64:ff9b::8.8.8.8', 'public'],
  ['2002:7f00:1::', 'private'],
  ['198.19.0.1', 'benchmark'],
  ['fd12::1', 'unique-local'],
  ['169.254.169.254', 'key-service'],
  ['::ffff:a9fe:a9fe', 'key-service'],
  ['fd00:ec2::254', 'key-service'],
  ['no address', 'private'],
])('%s is %s', (address, kind) => {
  expect(kindOfAddress(address)).toBe(kind)
})

test('an address of IPv6 that ends in dotted numbers is rewritten', () => {
  expect(String(parseEmbeddedIpv4Ipv6('::ffff:127.0.0.1'))).toBe('::ffff:7f00:1')
  // Two decimal numbers make one group: 10 and 1 give 0a01, 2 and 3 give 0203, and leading zeros
  // drop out.
  expect(String(parseEmbeddedIpv4Ipv6('64:ff9b::10.1.2.3'))).toBe('64:ff9b::a01:203')
  expect(parseEmbeddedIpv4Ipv6('::ffff:999.1.1.1')).toBeUndefined()
})

const answering =
  (...addresses: string[]): LookupAll =>
  async () =>
    addresses.map((address) => ({ address, family: address.includes(':') ? 6 : 4 }))

describe('which hosts may be asked', () => {
  // The last column is the expected refusal; undefined means that the name resolves. One private
  // address among several refuses the whole name, and `localhost` is refused even with a public
  // one. Neither an allowed hostname nor `dangerouslyAllowPrivateNetwork` opens 169.254.169.254.
  // The pattern `*.site.test` covers `a.site.test` but not `site.test` itself.
  test.each<[string, string[], SsrFPolicy, RegExp | undefined]>([
    ['site.test', ['8.8.8.8'], {}, undefined],
    ['site.test', ['8.8.8.8', '10.0.0.1'], {}, /private/],
    ['localhost', ['8.8.8.8'], {}, /private/],
    ['printer.local.', ['8.8.8.8'], {}, /private/],
    ['site.test', ['10.0.0.1'], { allowPrivateNetwork: true }, undefined],
    ['site.test', ['10.0.0.1'], { allowedHostnames: ['Site.test'] }, undefined],
    ['site.test', ['169.254.169.254'], { allowedHostnames: ['site.test'] }, /private/],
    ['site.test', ['169.254.169.254'], { dangerouslyAllowPrivateNetwork: true }, /private/],
    ['site.test', ['198.18.0.1'], {}, /private/],
    ['site.test', ['198.18.0.1'], { allowRfc2544BenchmarkRange: true }, undefined],
    ['site.test', ['fd12::1'], { allowIpv6UniqueLocalRange: true }, undefined],
    ['site.test', ['8.8.8.8'], { hostnameAllowlist: ['*.site.test'] }, /allowlist/],
    ['a.site.test', ['8.8.8.8'], { hostnameAllowlist: ['*.site.test'] }, undefined],
    ['site.test', [], {}, /Unable to resolve hostname: site\.test/],
  ])('%s at %j with %j: %s', async (hostname, addresses, policy, refusal) => {
    const resolving = resolvePinnedHostname(hostname, { policy, lookupFn: answering(...addresses) })
    if (refusal) await expect(resolving).rejects.toThrow(refusal)
    else expect((await resolving).addresses).toEqual(addresses)
  })
})

test('the policy of a configuration has only what was set', () => {
  expect(normalizeBrowserSsrFPolicy({})).toEqual({})
  const ssrfPolicy = { allowPrivateNetwork: true, dangerouslyAllowPrivateNetwork: false, allowedHostnames: [] }
  // `allowPrivateNetwork` comes out under the other name and wins over the false there, while the
  // empty list vanishes.
  expect(normalizeBrowserSsrFPolicy({ ssrfPolicy })).toEqual({ dangerouslyAllowPrivateNetwork: true })
  // Spaces, capitals and the closing dot go, so that ` A.test.` and `a.test` are one host.
  expect(normalizeBrowserSsrFPolicy({ ssrfPolicy: { hostnameAllowlist: [' A.test.'] } })).toEqual({
    hostnameAllowlist: ['a.test'],
  })
})

test('a pinned name is answered in turns, IPv4 first, and other names by the fallback', () => {
  const fallback = vi.fn()
  const lookup = createPinnedLookup({ hostname: 'a.test', addresses: ['::2', '1.1.1.1', '1.1.1.2'], fallback })
  const ask = (options: object) => {
    let answer: unknown
    lookup('A.test', options, (_, address) => {
      answer = address
    })
    return answer
  }
  // `::2` stands first in the list, yet without a family the two IPv4 addresses take turns and the
  // third question starts over. Only a request for family 6 gets `::2`.
  expect([ask({}), ask({}), ask({}), ask({ family: 6 })]).toEqual(['1.1.1.1', '1.1.1.2', '1.1.1.1', '::2'])
  expect(ask({ all: true })).toHaveLength(2)
  lookup('b.test', {}, vi.fn())
  expect(fallback).toHaveBeenCalledOnce()
  expect(() => createPinnedLookup({ hostname: 'a.test', addresses: [] })).toThrow('at least one address for a.test')
})

describe('requests', () => {
  const seen: http.IncomingHttpHeaders[] = []
  let port: number
  const server = http.createServer((request, response) => {
    seen.push(request.headers)
    // `/hops/2/b.test` leads to `/hops/1` at b.test, and from there, as no host is named any more,
    // to `/hops/0` at a.test. A path of another form counts as 0 hops left and is answered at
    // once.
    const [, left = '0', next] = /^\/hops\/(\d+)(?:\/(.*))?/.exec(request.url ?? '') ?? []
    if (!Number(left)) return response.end('arrived')
    const host = next ?? 'a.test'
    response.writeHead(302, { location: `http://${host}:${port}/hops/${Number(left) - 1}` }).end()
  })
  beforeAll(async () => {
    // Port 0 lets the system choose a free one, which is known only once the server listens. The
    // tests therefore build their URLs when they run.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    port = (server.address() as AddressInfo).port
  })
  afterAll(() => server.close())
  const policy = { allowedHostnames: ['a.test', 'b.test'] }
  const lookupFn: LookupAll = async () => [{ address: '127.0.0.1', family: 4 }]

  test('follow ten redirects and no more, each to a checked address', async () => {
    const ask = (path: string) => fetchWithSsrFGuard({ url: `http://a.test:${port}${path}`, policy, lookupFn })
    const { response, finalUrl, release } = await ask('/hops/10')
    expect([await response.text(), finalUrl]).toEqual(['arrived', `http://a.test:${port}/hops/0`])
    await release()
    await expect(ask('/hops/11')).rejects.toThrow('Too many redirects (>10)')
    await expect(ask('/hops/1/c.test')).rejects.toThrow(/private/)
  })

  test('leave logins behind where they reach another origin, also on the way back', async () => {
    seen.length = 0
    const init = { headers: { authorization: 'secret', 'x-marnu-password': 'secret', accept: 'text/plain' } }
    const { release } = await fetchWithSsrFGuard({ url: `http://a.test:${port}/hops/2/b.test`, init, policy, lookupFn })
    await release()
    // Three requests arrive, at a.test, b.test and a.test again. The last one reaches the first
    // origin, but a login once dropped doesn't come back; `accept` stays throughout.
    expect(seen.map((headers) => headers.authorization)).toEqual(['secret', undefined, undefined])
    expect(seen.at(-1)).toMatchObject({ accept: 'text/plain', host: `a.test:${port}` })
    expect(seen.at(-1)).not.toHaveProperty('x-marnu-password')
  })

  test('that are not wanted any more send nothing and leave no connection', async () => {
    seen.length = 0
    const made = new Agent()
    const stop = new AbortController()
    const asked = fetchSingleHopWithSsrFGuard({
      ...{ url: `http://a.test:${port}/`, policy, lookupFn, signal: stop.signal },
      dispatcherFactory() {
        // Stopping inside the factory hits the moment when a dispatcher is made but nothing is
        // sent. The caller gets no `release` then, so the guard itself has to destroy the
        // dispatcher.
        stop.abort(new Error('not wanted'))
        return made
      },
    })
    await expect(asked).rejects.toThrow('not wanted')
    expect([made.destroyed, seen.length]).toEqual([true, 0])
  })

  test.each([
    ['file:///etc/passwd', false, 'must be http or https'],
    ['http://a.test/', true, 'must use https'],
  ])('to %s are refused', async (url, requireHttps, message) => {
    await expect(fetchWithSsrFGuard({ url, requireHttps })).rejects.toThrow(message)
  })
})
