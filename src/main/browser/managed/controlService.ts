import http from 'node:http'
import { text } from 'node:stream/consumers'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { BrowserBackend } from '../types'
import { type BrowserControlAuth, ensureBrowserControlAuth, isAllowedIn } from './controlAuth'

/** Programs from outside share tabs of their own, and reach those of no conversation. */
const CALLER = { sessionId: 'browser-control' }
const MAX_BODY_BYTES = 10 * 1024 * 1024

export interface ControlServiceOptions {
  readonly env: Readonly<Record<string, string | undefined>>
  readonly dir: string
  readonly call: BrowserBackend['call']
  readonly log: Logger
}

/** The port that the user has named, or nothing: then no service runs. */
export function controlPortOf(env: ControlServiceOptions['env']): number | undefined {
  const port = Number(env.TOVRA_BROWSER_CONTROL_PORT)
  return Number.isInteger(port) && port > 0 && port < 65_536 ? port : undefined
}

/**
 * Lets programs of the user steer the agents' browser: `POST /<action>` with the fields of the action as JSON. It is there
 * on this computer only, and for those who know the token or the password.
 */
export async function startBrowserControlService({ env, dir, call, log }: ControlServiceOptions) {
  const port = controlPortOf(env)
  if (port === undefined) return undefined
  let auth: BrowserControlAuth = {}
  try {
    const made = await ensureBrowserControlAuth(env, dir)
    auth = made.auth
    if (made.generatedToken) log.info('No browser auth configured; generated a token automatically.')
  } catch (error) {
    log.warn('failed to auto-configure browser auth', { error: errorText(error) })
  }
  const isOwnHost = (host = '') => [`127.0.0.1:${port}`, `localhost:${port}`, `[::1]:${port}`].includes(host)

  async function answer(request: http.IncomingMessage): Promise<{ readonly status: number; readonly body: unknown }> {
    const { headers, method, url = '/' } = request
    // No web page comes in, whatever name it has given this computer.
    if (!isOwnHost(headers.host) || headers.origin !== undefined) return { status: 403, body: { error: 'Forbidden' } }
    if (!isAllowedIn(headers, auth, env)) return { status: 401, body: { error: 'Unauthorized' } }
    const action = /^\/([a-z-]+)$/i.exec(url)?.[1]
    if (method !== 'POST' || !action) return { status: 404, body: { error: 'Not Found' } }
    if (!(Number(headers['content-length'] ?? 0) <= MAX_BODY_BYTES) || headers['transfer-encoding']) {
      return { status: 413, body: { error: 'The request is too large, or does not tell its length.' } }
    }
    const said = await text(request)
    const fields = said ? parseJsonRecord(said) : {}
    if (!fields) return { status: 400, body: { error: 'The request is no JSON object.' } }
    const result = await call({ ...fields, action }, CALLER)
    return { status: result.ok ? 200 : (result.status ?? 500), body: result }
  }

  const server = http.createServer((request, response) => {
    answer(request).then(
      ({ status, body }) => {
        response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
      },
      () => response.destroy(), // whoever asked has gone
    )
  })
  await listenOnLoopback(server, port)
  log.info('Browser control service ready', { port })
  return {
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
