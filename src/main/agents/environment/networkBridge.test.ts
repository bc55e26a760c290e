import http from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { startHttpProxy, startSocksProxy, startTarget } from '../../foundation/network/testServers'
import { createNetworkBridge } from './networkBridge'

const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

function bridgeTo(proxy: string | null, env: Record<string, string> = {}) {
  const bridge = createNetworkBridge({
    network: { resolveProxy: async () => proxy },
    log: silent,
    environment: async () => env,
  })
  onTestFinished(bridge.dispose)
  return bridge
}

/** What a program gets that asks the bridge for a tunnel and speaks plain HTTP through it. */
async function askThrough(bridge: ReturnType<typeof bridgeTo>, authority: string, login?: string): Promise<string> {
  const { HTTPS_PROXY = '' } = await bridge.environment()
  const { hostname, port, username, password } = new URL(HTTPS_PROXY)
  const credentials = Buffer.from(login ?? `${username}:${password}`).toString('base64')
  const headers = { 'proxy-authorization': `Basic ${credentials}` }
  return new Promise((resolve, reject) => {
    const connect = http.request({ host: hostname, port, method: 'CONNECT', path: authority, headers, agent: false })
    connect.on('error', reject).on('connect', ({ statusCode }, socket) => {
      if (statusCode !== 200) return resolve(String(statusCode))
      socket.write('GET / HTTP/1.1\r\nhost: a\r\nconnection: close\r\n\r\n')
      let text = ''
      socket.on('data', (data) => (text += data)).on('end', () => resolve(text.split('\r\n\r\n')[1] ?? ''))
    })
    connect.end()
  })
}

test('a program reaches its target through the proxies of the desktop, whatever their kind', async () => {
  const target = await startTarget((_, response) => response.end('here'))
  const login = `Basic ${Buffer.from('ann:secret').toString('base64')}`
  const proxies = [await startHttpProxy(target, login), await startSocksProxy(target)] as const
  const addresses = [`http://ann:secret@127.0.0.1:${proxies[0].port}`, `socks5://127.0.0.1:${proxies[1].port}`]
  for (const [index, address] of addresses.entries()) {
    expect(await askThrough(bridgeTo(address), 'api.test:443')).toContain('here')
    expect(proxies[index]?.seen).toEqual(['api.test:443'])
  }
  const wrong = bridgeTo(`http://127.0.0.1:${proxies[0].port}`)
  expect(await askThrough(wrong, 'api.test:443')).toBe('502')
  for (const authority of ['api.test', 'ann@api.test:443', 'api.test:0']) {
    expect(await askThrough(wrong, authority)).toBe('400')
  }
})

test('nobody else on this computer gets out through the bridge', async () => {
  const target = await startTarget((_, response) => response.end('here'))
  const proxy = await startHttpProxy(target)
  const bridge = bridgeTo(`http://127.0.0.1:${proxy.port}`)
  expect(await askThrough(bridge, 'api.test:443', 'marnu:guess')).toBe('407')
  expect(await askThrough(bridge, 'api.test:443', '')).toBe('407')
  expect(proxy.seen).toEqual([])
  expect(await askThrough(bridge, 'api.test:443')).toContain('here')
})

test('a proxy that the program finds by itself, or none, needs no bridge', async () => {
  const proxy = 'http://127.0.0.1:9'
  expect(await bridgeTo(null).environment()).toEqual({})
  expect(await bridgeTo(proxy, { https_proxy: proxy }).environment()).toEqual({})
  const { HTTPS_PROXY = '', NO_PROXY } = await bridgeTo(proxy).environment()
  expect(NO_PROXY).toContain('127.0.0.1')
  expect((await fetch(new URL(HTTPS_PROXY).origin)).status).toBe(405)
})
