/*
 * Runs a real page server with its bridges on a loopback port and talks to it over HTTP, WebSocket
 * and bare TCP. One server, one living token, one closed token and one log are set up before the
 * first test and shared by all of them. The bridge's handler mostly echoes its call, so an answer
 * shows which channel and arguments came through. The requests build their own host, cookie and
 * origin headers, since these decide who gets an answer.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { type BridgeServer, createBridgeServer } from './bridgeServer'
import { createPageServer, type PageServer } from './pageServer'
import type { AppWindow } from './types'

let folder: string
let server: PageServer
let bridges: BridgeServer
let token: string
let closedToken: string
const logged: string[] = []

beforeAll(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'page-server-'))
  fs.mkdirSync(path.join(folder, 'pages/assets'), { recursive: true })
  fs.writeFileSync(path.join(folder, 'pages/index.html'), 'the page')
  fs.writeFileSync(path.join(folder, 'pages/assets/main-abc.js'), 'code')
  // Lies beside the served folder, so a path that climbs out of "pages" would find a real file and
  // the test would see its text.
  fs.writeFileSync(path.join(folder, 'secret.html'), 'secret')
  server = await createPageServer(path.join(folder, 'pages'))
  bridges = createBridgeServer(server, (text) => logged.push(text))
  // Gives the three outcomes a call can have: a coded error thrown at once, a promise that rejects
  // with an ordinary error, and a plain value.
  bridges.bridge.onCall(({ channel, args }) => {
    if (channel === 'refuses') throwIpcError('NOT_FOUND', 'no such thing')
    if (channel === 'breaks') return Promise.reject(new TypeError('a fault'))
    return [channel, ...args]
  })
  bridges.bridge.serve('/media/', async ({ path: name }) =>
    name === 'a b.txt' ? { headers: { 'content-type': 'text/plain' }, body: Buffer.from('media') } : null,
  )
  const window = { id: 1 } as AppWindow
  token = bridges.connect(window, () => null).token
  // This token was valid for a moment, which makes it a different case from one that never
  // existed.
  const closed = bridges.connect(window, () => null)
  closedToken = closed.token
  bridges.disconnect(closed)
})

afterAll(async () => {
  bridges.dispose()
  await server.close()
  fs.rmSync(folder, { recursive: true, force: true })
})

type Headers = Record<string, string>
/**
 * A function, because the tables of test.each are built before beforeAll has run, when there is no
 * server and no cookie yet.
 */
const own = (): Headers => ({ host: 'app.marnu.localhost', cookie: `marnu=${server.cookie}` })

/**
 * Uses http.request because it sends the path and the host header as given; fetch would resolve
 * "/../" before sending.
 */
function ask(address: string, headers: Headers, method = 'GET', body = '') {
  return new Promise<{ status?: number; headers: http.IncomingHttpHeaders; text: string }>((resolve, reject) => {
    const request = http.request(
      { port: server.port, host: '127.0.0.1', path: address, headers, method },
      async (answer) => {
        let text = ''
        for await (const chunk of answer) text += chunk
        resolve({ status: answer.statusCode, headers: answer.headers, text })
      },
    )
    request.on('error', reject)
    request.end(body)
  })
}

test('the pages come with their type, their caching and one policy', async () => {
  const page = await ask('/?view=2', own())
  expect(page).toMatchObject({ status: 200, text: 'the page', headers: { 'cache-control': 'no-cache' } })
  expect(page.headers['content-security-policy']).toContain("script-src 'self'")
  const asset = await ask('/assets/main-abc.js', own())
  expect(asset.headers).toMatchObject({ 'content-type': expect.stringContaining('javascript') })
  expect(asset.headers['cache-control']).toContain('immutable')
  expect((await ask('/media/a%20b.txt', own())).text).toBe('media')
})

// A wrong host or cookie ends in 403 before any path is looked at; with both right, a path outside
// the pages ends in 404. The URL parser itself reduces "/../secret.html" to "/secret.html", but it
// does not take %2f for a separator, so the coded rows get past it and test the checks on the file
// name.
test.each<[string, string, () => Headers, number]>([
  ['no cookie', '/', () => ({ host: 'app.marnu.localhost' }), 403],
  ['a wrong cookie', '/', () => ({ ...own(), cookie: 'marnu=guess' }), 403],
  ['the address of the port', '/', () => ({ ...own(), host: `127.0.0.1:${server.port}` }), 403],
  ['the host of a plug-in page', '/', () => ({ ...own(), host: 'ghost-a.localhost' }), 403],
  ['a path out of the pages', '/../secret.html', own, 404],
  ['a coded path out of the pages', '/..%2fsecret.html', own, 404],
  ['a coded path below a folder', '/assets/%2e%2e%2f%2e%2e%2fsecret.html', own, 404],
  ['media without a cookie', '/media/a%20b.txt', () => ({ host: 'app.marnu.localhost' }), 403],
  ['an unknown door', '/?open=guess', () => ({ host: 'app.marnu.localhost' }), 403],
])('%s gets nothing', async (_, address, headers, status) => {
  const answer = await ask(address, headers())
  expect(answer.status).toBe(status)
  expect(answer.text).not.toMatch(/secret|page|media/)
})

test('a synchronous read names its window', async () => {
  const read = (window: string) =>
    ask('/bridge/sync', { ...own(), 'x-marnu-window': window }, 'POST', JSON.stringify(['layout:get', [1]]))
  // The handler returns ["layout:get",1], and answerSync wraps each result in an array of its own,
  // hence the double brackets.
  expect(await read(token)).toMatchObject({ status: 200, text: '[["layout:get",1]]' })
  for (const other of ['guess', closedToken]) expect((await read(other)).status).toBe(403)
})

test('the log has a call that broke with its stack, and none that was refused', async () => {
  const headers = { ...own(), origin: 'http://app.marnu.localhost' }
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/bridge?token=${token}`, { headers })
  await once(socket, 'open')
  const answers: string[] = []
  socket.on('message', (data) => answers.push(String(data)))
  // Call 1 is refused with a code and is only answered. Call 2 breaks, so it is answered as
  // INTERNAL and logged. The last has no id, so its page never hears of the refusal and the log is
  // the one place for it: two answers, two log entries.
  for (const message of ['[1,"refuses",[]]', '[2,"breaks",[]]', '[null,"refuses",[]]']) socket.send(message)
  await expect
    .poll(() => answers)
    .toEqual(['["error",1,"[NOT_FOUND] no such thing"]', '["error",2,"[INTERNAL] a fault"]'])
  socket.close()
  // The log is never emptied between tests, so this count also needs the tests before it to log
  // nothing.
  expect(logged).toHaveLength(2)
  expect(logged.join('\n')).toMatch(/breaks of window 1 failed: TypeError: a fault\n +at /)
  expect(logged.join('\n')).toContain('refuses of window 1 failed: [NOT_FOUND] no such thing')
})

test('only a page of the app with the token of a living window gets a socket', async () => {
  const connect = (name: string, headers: Headers) =>
    new Promise<string>((resolve) => {
      const socket = new WebSocket(`ws://127.0.0.1:${server.port}/bridge?token=${name}`, { headers })
      socket.on('open', () => socket.send('[1,"clipboard:copy-text",["x"]]'))
      socket.on('message', (data) => {
        resolve(String(data))
        socket.close()
      })
      // A refused upgrade reaches the client as an error whose message holds the status, so one
      // string serves for both outcomes.
      socket.on('error', (error) => resolve(error.message))
    })
  const page = { ...own(), origin: 'http://app.marnu.localhost' }
  expect(await connect(token, page)).toBe('["answer",1,["clipboard:copy-text","x"]]')
  expect(await connect(token, { ...page, origin: 'https://example.org' })).toContain('403')
  // Each of these calls lacks one thing: here the origin, next the cookie, and in the last two a
  // token that belongs to a living window.
  expect(await connect(token, own())).toContain('403')
  expect(await connect(token, { host: 'app.marnu.localhost', origin: page.origin })).toContain('403')
  expect(await connect('guess', page)).toContain('403')
  expect(await connect(closedToken, page)).toContain('403')
})

// The stranger fails at the host check of the page server; the second case passes host, cookie and
// origin and is refused for its token. Both ways of refusing have to survive what follows.
test.each<[string, () => Headers]>([
  ['a stranger', () => ({ host: 'evil.example' })],
  ['a page of the app without a window', () => ({ ...own(), origin: 'http://app.marnu.localhost' })],
])('%s that is refused a socket can neither keep nor break anything', async (_, headers) => {
  const lines = Object.entries({ ...headers(), connection: 'Upgrade', upgrade: 'websocket' })
  const text = `GET /bridge?token=guess HTTP/1.1\r\n${lines.map((line) => line.join(': ')).join('\r\n')}\r\n\r\n`
  const connect = async () => {
    // With allowHalfOpen this end stays open after the server has ended its own, so the connection
    // goes away only if the server destroys it. The empty error listener keeps a reset from
    // failing the test run.
    const socket = net.connect({ port: server.port, host: '127.0.0.1', allowHalfOpen: true }).on('error', () => {})
    await once(socket, 'connect')
    socket.write(text)
    return socket
  }
  // Whoever breaks off while the answer is being written raises an error on our side.
  for (let count = 0; count < 50; count++) (await connect()).resetAndDestroy()
  // An answer here also shows that the server has outlived the fifty resets, as an unhandled
  // socket error would have been thrown in this same process.
  const patient = await connect()
  expect(String(await once(patient, 'data'))).toContain('403')
  // Once the server has destroyed its socket, further writes are met with a reset, which destroys
  // this one as well; hence the repeated attempts.
  await expect.poll(() => patient.destroyed || !patient.write('more')).toBe(true)
})
