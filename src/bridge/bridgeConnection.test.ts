/*
 * Runs the page's end of the bridge against a host on a real local socket, to see what survives a
 * break and when start values expire. startHost puts the globals in place that HostConnection
 * reads, so it has to come before the page is made. An answered echo serves as a barrier: what was
 * sent earlier on the same socket has arrived by then.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { PageConnection } from '../shell/pageConnection'
import { HostConnection } from './bridgeConnection'

afterEach(() => vi.unstubAllGlobals())

test('after a broken socket the open questions fail, and the events go on without a gap', async () => {
  const { host, server, close } = await startHost()
  const page = new HostConnection('token')
  const heard: unknown[] = []
  page.on('count', (value) => heard.push(value))
  host.push('count', [1]) // before the page has come
  expect(await page.request('echo', ['a'])).toEqual(['a'])

  const open = page.request('hang', [])
  // Keeps a rejection that comes before the check below from counting as unhandled.
  open.catch(() => {})
  await page.request('echo', [])
  for (const socket of server.clients) socket.terminate()
  await expect(open).rejects.toThrow('[INTERNAL] the connection to the host broke off')
  // The page may still be waiting to reconnect here, so 2 and 3 must neither get lost nor come
  // twice.
  host.push('count', [2])
  host.push('count', [3])
  await expect.poll(() => heard).toEqual([1, 2, 3])
  expect(await page.request('echo', ['b'])).toEqual(['b'])
  await close()
})

test('a value that came with the page is read anew once an event was heard by nobody', async () => {
  const { host, close } = await startHost()
  class Asked {
    status = 200
    responseText = '["new"]'
    open() {}
    setRequestHeader() {}
    send() {}
  }
  vi.stubGlobal('XMLHttpRequest', Asked)
  const page = new HostConnection('token', { first: 'old', second: 'old' })
  const stopHearing = page.on('heard', () => {})
  host.push('heard', [])
  await page.request('echo', [])
  expect(page.readSync('first', [])).toBe('old')
  stopHearing()
  host.push('heard', [])
  await page.request('echo', [])
  // Reading "first" again would prove nothing, since a start value goes with its first read.
  // "second" is still unread, so only the unheard event can have removed it.
  expect(page.readSync('second', [])).toBe('new')
  await close()
})

async function startHost() {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  await once(server, 'listening')
  vi.stubGlobal('WebSocket', WebSocket)
  vi.stubGlobal('location', { host: `127.0.0.1:${(server.address() as AddressInfo).port}` })
  const call = (_: string, channel: string, args: readonly unknown[]) =>
    channel === 'hang' ? new Promise(() => {}) : args
  const host = new PageConnection({ call, onFault: () => {}, onOverflow: () => {} })
  server.on('connection', (socket) => host.accept(socket))
  return { host, server, close: () => end(host, server) }
}

/** The page would connect again for ever; its last try must not come when the globals of the test are gone. */
async function end(host: PageConnection, server: WebSocketServer) {
  const lastTry = new Promise<void>((resolve) => {
    // Never fires onclose, so no further try follows this one.
    vi.stubGlobal(
      'WebSocket',
      class {
        constructor() {
          resolve()
        }
      },
    )
  })
  host.dispose()
  server.close()
  await lastTry
}
