import { expect, test } from 'vitest'
import { isLoopbackHostname, noProxyMatches } from './envProxy'
import { parseChromiumProxyResult } from './proxyAddress'
import { isPublicAddress } from './publicAddress'
import { encodeAddress } from './socks5'
import { createSystemProxy } from './systemProxy'
import { describeUpstreamRequestFailure } from './upstreamFailure'

test.each([
  ['.example.org', 'example.org', true],
  ['.example.org', 'a.example.org', true],
  ['example.org', 'badexample.org', false],
  ['a, *', 'example.org', true],
  ['example.org:8443', 'example.org', false],
  ['example.org:443', 'Example.org', true],
  ['[fe80::1]:443', '[fe80::1]', true],
  ['[fe80::1]:80', '[fe80::1]', false],
  ['fe80::1', '[fe80::1]', true],
  ['[fe80::1', '[fe80::1]', false],
  [',,', 'example.org', false],
])('no-proxy list "%s" for %s: %s', (list, host, expected) => {
  expect(noProxyMatches(list, host, 443)).toBe(expected)
})

test.each([
  ['DIRECT', null, false],
  ['socks5 a:1; proxy b:2', 'http://b:2', false],
  ['SOCKS5 a:1; DIRECT; PROXY b:2', 'socks5://a:1', false],
  ['HTTPS a:1', null, true],
  ['PROXY; SOCKS4 a:1; SOCKS5 b:2; SOCKS5 c:3', 'socks5://b:2', true],
])('proxy decision "%s"', (text, url, skippedUnsupported) => {
  expect(parseChromiumProxyResult(text)).toEqual({ url, skippedUnsupported })
})

test('the proxy settings of the desktop', async () => {
  const settings = (mode: string) => `org.gnome.system.proxy autoconfig-url ''
org.gnome.system.proxy ignore-hosts ['localhost', '10.0.0.0/8', '*.intern', 'fd00::/8']
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http authentication-password 'p:w'
org.gnome.system.proxy.http authentication-user 'anna'
org.gnome.system.proxy.http host 'proxy.example'
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.http use-authentication true
org.gnome.system.proxy.https host ''
org.gnome.system.proxy.https port 0
org.gnome.system.proxy.socks host 'socks.example'
org.gnome.system.proxy.socks port 1080`
  const manual = createSystemProxy(async () => settings('manual'))
  const ask = (url: string) => manual(new URL(url))
  expect(await ask('http://a.example/')).toBe('PROXY anna:p%3Aw@proxy.example:8080; SOCKS5 socks.example:1080; DIRECT')
  expect(await ask('https://a.example/')).toBe('SOCKS5 socks.example:1080; DIRECT')
  for (const host of ['10.1.2.3', 'wiki.intern', '[fd00::1]']) expect(await ask(`http://${host}/`)).toBe('DIRECT')
  expect(await ask('http://11.1.2.3/')).toContain('PROXY')
  expect(await createSystemProxy(async () => settings('none'))(new URL('http://a.example/'))).toBe('DIRECT')
  expect(await createSystemProxy(async () => '')(new URL('http://a.example/'))).toBe('DIRECT')
  await expect(createSystemProxy(async () => settings('auto'))(new URL('http://a.example/'))).rejects.toThrow('script')
})

test.each([
  ['localhost', true],
  ['app.marnu.localhost', true],
  ['127.9.9.9', true],
  ['[::1]', true],
  ['[::ffff:7f00:1]', true],
  ['127.evil.example', false],
  ['localhost.example', false],
  ['0.0.0.0', false],
])('loopback host %s: %s', (host, expected) => {
  expect(isLoopbackHostname(host)).toBe(expected)
})

test.each([
  ['8.8.8.8', true],
  ['172.32.0.1', true],
  ['2606:4700::1111', true],
  ['64:ff9b::8.8.8.8', true],
  ['172.31.255.255', false],
  ['169.254.169.254', false],
  ['198.18.0.1', false],
  ['::ffff:10.0.0.1', false],
  ['64:ff9b::a01:203', false],
  ['2002:7f00:1::', false],
  ['fe80::1%eth0', false],
  ['fc00::1', false],
  ['::', false],
])('public address %s: %s', (address, expected) => {
  expect(isPublicAddress(address)).toBe(expected)
})

test.each([
  ['1.2.3.4', '0101020304'],
  ['[2001:db8::1:2%eth0]', '0420010db8000000000000000000010002'],
  ['::ffff:1.2.3.4', '0400000000000000000000ffff01020304'],
  ['::', `04${'00'.repeat(16)}`],
  ['käse.de', '03086bc3a473652e6465'],
])('SOCKS5 address of %s', (host, hex) => {
  expect(encodeAddress(host).toString('hex')).toBe(hex)
})

test.each(['', 'a'.repeat(256), '1:2:3', '::12345'])('"%s" has no SOCKS5 address', (host) => {
  expect(() => encodeAddress(host)).toThrow('socks5')
})

test('a refused connection to this computer is explained, wherever the error hides', () => {
  const refused = { code: 'ECONNREFUSED', address: '127.0.0.1', port: 7890 }
  const error = new TypeError('fetch failed', {
    cause: { errors: [{ code: 'ECONNREFUSED', address: '9.9.9.9' }, refused] },
  })
  expect(describeUpstreamRequestFailure(error, { viaOutboundProxy: true }).message).toContain(
    'ECONNREFUSED 127.0.0.1:7890 — nothing is listening on that local port, so the outbound proxy at 127.0.0.1:7890',
  )
  const loop = new Error('reset')
  loop.cause = loop
  expect(describeUpstreamRequestFailure(loop, { viaOutboundProxy: false })).toEqual({
    message: 'upstream unreachable: reset',
  })
})
