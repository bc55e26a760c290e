import http, { type IncomingMessage, type RequestListener } from 'node:http'
import https from 'node:https'
import net, { type AddressInfo, type Server, type Socket } from 'node:net'
import { onTestFinished } from 'vitest'
import { testCertificate, testKey } from './testCertificate'

// Proxies and targets on this computer. The proxies lead every name to the one target, so that a test can ask for
// addresses like "https://service.test" and nothing leaves the machine.

export async function startTarget(listener: RequestListener, secure = false): Promise<number> {
  const server = secure
    ? https.createServer({ cert: testCertificate, key: testKey }, listener)
    : http.createServer(listener)
  return listen(server)
}

export interface TestProxy {
  readonly port: number
  /** Where clients wanted to go, as "host:port" for tunnels and as an address for forwarded requests. */
  readonly seen: string[]
}

export async function startHttpProxy(targetPort: number, authorization?: string): Promise<TestProxy> {
  const seen: string[] = []
  const allowed = (request: IncomingMessage) =>
    !authorization || request.headers['proxy-authorization'] === authorization
  const server = http.createServer((request, response) => {
    seen.push(request.url ?? '')
    if (!allowed(request)) return response.writeHead(407).end()
    const { 'proxy-authorization': _, ...headers } = request.headers
    const onward = http.request({ port: targetPort, method: request.method, path: request.url, headers }, (answer) => {
      response.writeHead(answer.statusCode ?? 500, answer.headers)
      answer.pipe(response)
    })
    request.pipe(onward)
  })
  server.on('connect', (request: IncomingMessage, client: Socket) => {
    seen.push(request.url ?? '')
    if (!allowed(request)) return client.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n')
    client.write('HTTP/1.1 200 OK\r\n\r\n')
    join(client, net.connect(targetPort, '127.0.0.1'))
  })
  return { port: await listen(server), seen }
}

export interface SocksOptions {
  readonly login?: string
  /** Refuses every connection with this code. */
  readonly reply?: number
}

export async function startSocksProxy(targetPort: number, { login, reply = 0 }: SocksOptions = {}): Promise<TestProxy> {
  const seen: string[] = []
  const server = net.createServer(async (client) => {
    client.on('error', () => {})
    const bytes = readBytes(client)
    const [, methods = 0] = await bytes(2)
    await bytes(methods)
    client.write(Buffer.from([5, login ? 2 : 0]))
    if (login) {
      const [, nameLength = 0] = await bytes(2)
      const name = await bytes(nameLength)
      const password = await bytes((await bytes(1))[0] ?? 0)
      const right = `${name}:${password}` === login
      client.write(Buffer.from([1, right ? 0 : 1]))
      if (!right) return client.end()
    }
    const [, , , type] = await bytes(4)
    const address = type === 1 ? (await bytes(4)).join('.') : String(await bytes((await bytes(1))[0] ?? 0))
    seen.push(`${address}:${(await bytes(2)).readUInt16BE()}`)
    // In pieces, as a slow network brings it.
    for (const part of [[5, reply], [0, 3, 2], [...Buffer.from('me')], [0, 80]]) {
      client.write(Buffer.from(part))
      await new Promise((resolve) => setTimeout(resolve, 2))
    }
    if (reply) client.end()
    else join(client, net.connect(targetPort, '127.0.0.1'))
  })
  return { port: await listen(server), seen }
}

async function listen(server: Server): Promise<number> {
  const sockets = new Set<Socket>()
  server.on('connection', (socket: Socket) => sockets.add(socket.on('error', () => {})))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    for (const socket of sockets) socket.destroy()
    server.close()
  })
  return (server.address() as AddressInfo).port
}

function join(a: Socket, b: Socket): void {
  a.on('error', () => b.destroy()).pipe(b)
  b.on('error', () => a.destroy()).pipe(a)
}

function readBytes(socket: Socket) {
  return async (count: number): Promise<Buffer> => {
    for (;;) {
      const bytes: Buffer | null = count ? socket.read(count) : Buffer.alloc(0)
      if (bytes) return bytes
      await new Promise((resolve) => socket.once('readable', resolve))
    }
  }
}
