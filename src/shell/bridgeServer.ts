/*
 * Carries calls between the app's pages and the host, over a WebSocket at /bridge or over POST
 * requests to /bridge/sync. Both ways in look up a connection by its token, so a window must be
 * connected here before its page can get through. A call then goes to the window's own function or
 * to the single handler the host registers. Upgrades on a registered relay path skip all this and
 * are joined to a local port.
 */
import net from 'node:net'
import type { Duplex } from 'node:stream'
import { isIpcError } from '@marnu/maker-shared/ipcErrors'
import type { WebSocketServer } from 'ws'
import { readBody, refuse } from './answers'
import { errorText, PageConnection, type PageConnectionOptions } from './pageConnection'
import { type PageServer, refuseSocket } from './pageServer'
import type { AppWindow, BridgeCall, ShellBridge } from './types'

const MAX_MESSAGE_BYTES = 256 * 1024 * 1024
/**
 * 1,048,576 bytes. A body of exactly that length still passes, as readBody gives null only beyond
 * the limit.
 */
const MAX_SYNC_BYTES = 1024 * 1024
const HANDLER_LIMIT_MS = 60_000

export interface BridgeServer {
  readonly bridge: ShellBridge
  /** Opens the bridge of a window. Calls whose channel begins with "@" are the shell's own. */
  connect(window: AppWindow, own: (channel: string, args: readonly unknown[]) => unknown): PageConnection
  disconnect(connection: PageConnection): void
  /** What a new page reads first, by channel. */
  startValues(window: AppWindow): Readonly<Record<string, unknown>>
  dispose(): void
}

export function createBridgeServer(server: PageServer, log: (text: string) => void): BridgeServer {
  const connections = new Map<string, PageConnection>()
  // Null before the host registers and again after it withdraws; in both states new calls wait.
  let handler: ((call: BridgeCall) => unknown) | null = null
  let startChannels: readonly string[] = []
  const waitingForHandler = new Set<() => void>()

  // Pages load while the host still starts: their first calls wait for it.
  const handlerReady = () =>
    new Promise<void>((resolve, reject) => {
      // A call that times out leaves the set, so a handler that comes later has only live waiters
      // to wake.
      const timer = setTimeout(() => {
        waitingForHandler.delete(done)
        reject(new Error('the host does not answer yet'))
      }, HANDLER_LIMIT_MS)
      const done = () => {
        clearTimeout(timer)
        resolve()
      }
      waitingForHandler.add(done)
    })

  // Loaded with the first window, while the browser starts.
  let sockets: Promise<WebSocketServer> | undefined
  async function loadSockets() {
    const { WebSocketServer } = await import('ws')
    return new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: MAX_MESSAGE_BYTES })
  }
  const relays = new Map<string, Parameters<ShellBridge['relaySockets']>[1]>()
  server.onUpgrade(async (request, socket, head) => {
    const url = new URL(request.url ?? '', 'http://host')
    const relay = relays.get(url.pathname)
    if (relay) return relaySocket(request.headers, socket, head, { ...relay, search: url.search })
    const token = url.searchParams.get('token') ?? ''
    // The token is checked before the wait, so an unknown one is refused without waiting for the
    // import. A failed import becomes null and ends in the same refusal.
    const loaded = url.pathname === '/bridge' && connections.has(token) ? await sockets?.catch(() => null) : null
    const connection = connections.get(token) // the window may have closed meanwhile
    if (!loaded || !connection) return refuseSocket(socket)
    loaded.handleUpgrade(request, socket, head, (accepted) => connection.accept(accepted))
  })

  const stopSync = server.route('/bridge/sync', async (request, response) => {
    const token = request.headers['x-marnu-window']
    const connection = typeof token === 'string' ? connections.get(token) : undefined
    if (!connection || request.method !== 'POST') return refuse(response, 403)
    const body = await readBody(request, MAX_SYNC_BYTES)
    if (body === null) return refuse(response, 413)
    // Success and failure both become a status and a text, so a failing call still gets its HTTP
    // answer.
    const [status, text] = await connection.answerSync(body).then(
      (answer) => [200, answer],
      (error) => [500, errorText(error)],
    )
    response.writeHead(status as number, { 'content-type': 'application/json', 'cache-control': 'no-store' })
    response.end(text)
  })

  return {
    bridge: {
      onCall(wanted, channels = []) {
        if (handler) throw new Error('the calls of the pages have a handler already')
        handler = wanted
        startChannels = channels
        // The handler is set before the waiters wake, because each of them reads it only when it
        // goes on.
        for (const done of waitingForHandler) done()
        waitingForHandler.clear()
        return () => {
          // A late second call of this function must not remove a handler registered since.
          if (handler === wanted) handler = null
        }
      },
      serve: server.serveFiles,
      relaySockets(path, to) {
        relays.set(path, to)
        return () => void (relays.get(path) === to && relays.delete(path))
      },
    },
    connect(window, own) {
      // Set before the first token is stored, so an upgrade with a known token finds the import
      // under way. Later windows share it.
      sockets ??= loadSockets()
      const call: PageConnectionOptions['call'] = (kind, channel, args) => {
        // The shell's own channels never wait for the host's handler.
        if (channel.startsWith('@')) return own(channel, args)
        const toHandler = () => handler?.({ kind, channel, args, sender: { window } })
        return handler ? toHandler() : handlerReady().then(toHandler)
      }
      const connection = new PageConnection({
        call,
        onFault(channel, error) {
          const text = error instanceof Error && !isIpcError(error) ? error.stack : errorText(error)
          log(`${channel} of window ${window.id} failed: ${text}`)
        },
        onOverflow: () => void window.reload(),
      })
      connections.set(connection.token, connection)
      return connection
    },
    startValues(window) {
      // A channel that throws adds no entry: if "a" gives 1 and "b" throws, the page gets { a: 1
      // }.
      const values = startChannels.flatMap((channel) => {
        try {
          return [[channel, handler?.({ kind: 'sync', channel, args: [], sender: { window } })]]
        } catch {
          return [] // the page asks for it and learns of the failure
        }
      })
      return Object.fromEntries(values)
    },
    disconnect(connection) {
      // The token goes first, so no new request can reach a connection that is being disposed.
      connections.delete(connection.token)
      connection.dispose()
    },
    dispose() {
      stopSync()
      for (const connection of connections.values()) connection.dispose()
      connections.clear()
      sockets?.then((all) => all.close())
    },
  }
}

/** Both sides speak to each other directly; the cookie stays here. */
function relaySocket(
  { 'sec-websocket-key': key = '' }: Readonly<Record<string, string | readonly string[] | undefined>>,
  socket: Duplex,
  head: Buffer,
  { port, path, search }: { readonly port: number; readonly path: string; readonly search: string },
): void {
  const other = net.connect(port, '127.0.0.1', () => {
    const lines = [`GET ${path}${search} HTTP/1.1`, 'host: 127.0.0.1', 'upgrade: websocket', 'connection: Upgrade']
    // The page's key is passed on because the handshake answer, piped back unchanged, is computed
    // from it. The two empty strings produce the blank line that ends the headers.
    other.write([...lines, 'sec-websocket-version: 13', `sec-websocket-key: ${String(key)}`, '', ''].join('\r\n'))
    // These bytes were already read from the socket along with the upgrade request, so the pipe
    // would not deliver them. They must go out before it starts.
    other.write(head)
    socket.pipe(other).pipe(socket)
  })
  // A pipe passes on a normal end but not an error or a destroyed socket, so each side takes the
  // other down explicitly.
  other.on('error', () => socket.destroy())
  other.on('close', () => socket.destroy())
  socket.on('close', () => other.destroy())
}
