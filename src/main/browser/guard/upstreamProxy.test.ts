import { expect, test, vi } from 'vitest'
import { LoopbackProxyBypassLease } from './loopbackProxyBypass'
import {
  createProxyAdmission,
  normalizeAllowedHostname,
  parseBrowserProxyServer,
  redactBrowserProxyText,
} from './upstreamProxy'

test.each([
  [' *.Example.com ', '*.example.com'],
  ['a.example.com', 'a.example.com'],
  ['', /without whitespace/],
  ['a b.com', /without whitespace/],
  ['*.', /must be public DNS names$/],
  ['x.localhost', /must be public DNS names$/],
  [`${'a.'.repeat(127)}com`, /at most 253 characters/],
  ['a..com', /empty DNS labels/],
  [`${'a'.repeat(64)}.com`, /labels must be at most 63/],
  ['-a.com', /non-edge hyphens/],
  ['example.com:8080', /non-edge hyphens/],
  ['10.0.0.1', /not IP or local-network targets/],
  ['printer.local', /not IP or local-network targets/],
  ['intranet', /not IP or local-network targets/],
])('as an allowed host %s gives %s', (entry, expected) => {
  if (typeof expected === 'string') expect(normalizeAllowedHostname(entry)).toBe(expected)
  else expect(() => normalizeAllowedHostname(entry)).toThrow(expected)
})

test('a proxy is reached for allowed public hosts, and a refusal is remembered for a while', async () => {
  const proxy = parseBrowserProxyServer('http://user:pass@proxy.test:8080', ['*.site.test'])
  expect(proxy).toEqual({
    ...{ mode: 'proxied', server: 'http://user:pass@proxy.test:8080', allowedHostnames: ['*.site.test'] },
  })
  let time = 0
  const lookupFn = vi.fn(async (host: string) => [
    { address: host.startsWith('in') ? '10.0.0.1' : '198.18.0.5', family: 4 },
  ])
  const isAllowed = createProxyAdmission({ now: () => time, lookupFn })
  expect(await isAllowed('https://a.site.test/', proxy)).toBe(true)
  expect(await isAllowed('https://other.test/', proxy)).toBe(false)
  expect(await isAllowed('https://inside.site.test/', proxy)).toBe(false)
  expect(await isAllowed('https://inside.site.test/', proxy)).toBe(false)
  expect(lookupFn).toHaveBeenCalledTimes(2)
  time += 3_600_000
  await isAllowed('https://inside.site.test/', proxy)
  expect(lookupFn).toHaveBeenCalledTimes(3)
  expect(await isAllowed('https://inside.site.test/', parseBrowserProxyServer(' '))).toBe(true)
})

test('a proxy’s password is in no log', () => {
  expect(redactBrowserProxyText(new Error('no way to http://user:p@ss@proxy.test:8080/ now'))).toBe(
    'no way to http://***@proxy.test:8080/ now',
  )
})

test('browsers on this computer are reached without the proxy until the last one has ended', () => {
  const env: Record<string, string | undefined> = { HTTP_PROXY: 'http://proxy.test', NO_PROXY: 'a.test' }
  const lease = new LoopbackProxyBypassLease(env)
  expect(lease.acquire('http://site.test/')).toBeUndefined()
  const [first, second] = [lease.acquire('http://127.0.0.1:9222/'), lease.acquire('http://localhost:9223/')]
  const applied = 'a.test,localhost,127.0.0.1,[::1]'
  expect(env).toMatchObject({ NO_PROXY: applied, no_proxy: applied })
  first?.()
  first?.()
  expect(env.NO_PROXY).toBe(applied)
  env.no_proxy = 'changed'
  second?.()
  expect(env).toEqual({ HTTP_PROXY: 'http://proxy.test', NO_PROXY: 'a.test', no_proxy: 'changed' })
})
