import { randomBytes } from 'node:crypto'
import http from 'node:http'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import { isSameSecret } from '@marnu/host-files/sameSecret'
import { createLogger } from './logger'
import { listenOnFetchSafeLoopbackPort } from './loopbackPort'

const HOST = '127.0.0.1'
const page = (text: string) =>
  `<!doctype html><meta charset="utf-8"><title>Marnu</title><p style="font: 16px system-ui; margin: 4em">${text}</p>`

interface WayBack {
  /** Where the service leads the browser to. */
  readonly address: string
  readonly code: Promise<string>
  close(): void
}

interface FixedWayBack {
  /** Without one that is free. */
  readonly port?: number
  readonly path: string
  /** The service returns it, and so proves that the answer belongs to this login. */
  readonly state: string
}

/**
 * The browser brings the code of a login to this address. Without a state that the service returns, the path holds a
 * secret. Whoever knows neither is sent away, and the login waits on. Fails where a fixed port is in use.
 */
export async function awaitCode(signal: AbortSignal, fixed?: FixedWayBack): Promise<WayBack> {
  const path = fixed?.path ?? `/${randomBytes(24).toString('base64url')}`
  const server = http.createServer()
  const log = createLogger('logins')
  const port = fixed?.port
    ? await listenOnLoopback(server, fixed.port)
    : await listenOnFetchSafeLoopbackPort(server, { host: HOST, log, name: 'login' })
  const code = new Promise<string>((resolve, reject) => {
    const giveUp = () => reject(new Error('the login was not finished in time'))
    // The user may have given up before the server was ready, and nobody says so again.
    if (signal.aborted) giveUp()
    else signal.addEventListener('abort', giveUp, { once: true })
    server.on('request', ({ url = '/' }, response) => {
      const [pathname, query] = url.split('?', 2)
      const given = new URLSearchParams(query)
      const isOurs = pathname === path && (!fixed || isSameSecret(given.get('state') ?? '', fixed.state))
      const tell = (status: number, text: string) =>
        response.writeHead(status, { 'content-type': 'text/html', connection: 'close' }).end(page(text))
      const found = given.get('code')
      const refusal = given.get('error')
      if (!isOurs || !(found || refusal)) return tell(404, 'Nobody waits for this sign-in.')
      if (found) {
        tell(200, 'Marnu is connected. You can close this page.')
        return resolve(found)
      }
      tell(200, 'Marnu was not connected. You can close this page.')
      reject(new Error(given.get('error_description') ?? refusal ?? ''))
    })
  })
  code.catch(() => {}) // Also where nobody waits for it yet.
  return {
    address: `http://${HOST}:${port}${path}`,
    code,
    close() {
      server.close()
      server.closeIdleConnections()
    },
  }
}
