import { expect, test } from 'vitest'
import {
  type DesktopProxies,
  parseGnomeProxies,
  parseKdeProxies,
  parseMacProxies,
  parseWindowsProxies,
} from './desktopProxies'
import { isLoopbackHostname, noProxyMatches } from './envProxy'
import { parseChromiumProxyResult, parseOutboundProxyUrl, proxyCredentials } from './proxyAddress'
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

const gnome = (mode: string) => `org.gnome.system.proxy autoconfig-url ''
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
const kde = `[Other]
ProxyType=0
[Proxy Settings]
NoProxyFor=wiki.intern,10.0.0.0/8
ProxyType=1
httpProxy=http://proxy.example 8080
httpsProxy=http://proxy.example:8081
`
const mac = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.intern
    1 : 10/8
  }
  HTTPEnable : 1
  HTTPPort : 8080
  HTTPProxy : proxy.example
  HTTPSEnable : 0
  HTTPSProxy : old.example
  HTTPSPort : 1
  SOCKSEnable : 1
  SOCKSPort : 1080
  SOCKSProxy : socks.example
}`
const windows = (server: string) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x1
    ProxyServer    REG_SZ    ${server}
    ProxyOverride    REG_SZ    10.*;*.intern;<local>
`
const DIRECT = 'DIRECT'

test.each<[string, DesktopProxies, http: string, https: string]>([
  [
    'GNOME',
    parseGnomeProxies(gnome('manual')),
    'PROXY anna:p%3Aw@proxy.example:8080; SOCKS5 socks.example:1080; DIRECT',
    'SOCKS5 socks.example:1080; DIRECT',
  ],
  ['KDE', parseKdeProxies(kde), 'PROXY proxy.example:8080; DIRECT', 'PROXY proxy.example:8081; DIRECT'],
  [
    'macOS',
    parseMacProxies(mac),
    'PROXY proxy.example:8080; SOCKS5 socks.example:1080; DIRECT',
    'SOCKS5 socks.example:1080; DIRECT',
  ],
  ['Windows', parseWindowsProxies(windows('a.example:80')), 'PROXY a.example:80; DIRECT', 'PROXY a.example:80; DIRECT'],
  [
    'Windows with one for each',
    parseWindowsProxies(windows('http=a.example:80;socks=b.example:1080')),
    'PROXY a.example:80; SOCKS5 b.example:1080; DIRECT',
    'SOCKS5 b.example:1080; DIRECT',
  ],
])('the proxy settings of %s', async (_, settings, http, https) => {
  const resolve = createSystemProxy(async () => settings)
  const ask = (url: string) => resolve(new URL(url))
  expect(await ask('http://a.example/')).toBe(http)
  expect(await ask('https://a.example/')).toBe(https)
  for (const host of ['10.1.2.3', 'wiki.intern']) expect(await ask(`http://${host}/`)).toBe(DIRECT)
  expect(await ask('http://11.1.2.3/')).toBe(http)
})

test.each<[string, DesktopProxies]>([
  ['GNOME', parseGnomeProxies(gnome('auto'))],
  ['KDE', parseKdeProxies(kde.replace('ProxyType=1', 'ProxyType=2'))],
  ['macOS', parseMacProxies(`${mac}\n  ProxyAutoConfigEnable : 1`)],
  ['Windows', parseWindowsProxies(`${windows('a:1')}    AutoConfigURL    REG_SZ    http://a.example/pac`)],
])('a proxy script of %s is never taken for a direct connection', async (_, settings) => {
  await expect(createSystemProxy(async () => settings)(new URL('http://a.example/'))).rejects.toThrow('script')
})

test.each([
  parseGnomeProxies(gnome('none')),
  parseGnomeProxies(''),
  parseKdeProxies(''),
  parseMacProxies('<dictionary> {\n}'),
  parseWindowsProxies(windows('a:1').replace('0x1', '0x0')),
])('a desktop without a proxy: %o', async (settings) => {
  expect(await createSystemProxy(async () => settings)(new URL('http://a.example/'))).toBe(DIRECT)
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

test.each([
  ['http://anna:50%@proxy.example:80', { username: 'anna', password: '50%' }],
  ['http://anna:50%25%3A@proxy.example:80', { username: 'anna', password: '50%:' }],
  ['proxy.example:80', undefined],
])('the login of the proxy %s', (address, expected) => {
  const proxy = parseOutboundProxyUrl(address)
  expect(proxy && proxyCredentials(proxy)).toEqual(expected)
})
