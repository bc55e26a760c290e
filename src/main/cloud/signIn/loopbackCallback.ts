/*
 * Serves one loopback address until the browser has brought its answer, and tells each caller
 * there how it went. A request goes through parseAuthLoopbackCallback, gets a 404 or a page from
 * renderResultPage, and only then may settle the promise. There is no time limit here and the
 * server doesn't stop by itself, so whoever called listenForCallback has to call close.
 */
import http from 'node:http'
import { listenOnFetchSafeLoopbackPort } from '../../foundation/loopbackPort'
import type { Logger } from '../../foundation/types'
import { renderResultPage } from './resultPage'

const HOST = '127.0.0.1'
const CALLBACK_PATH = '/auth/callback'

export type BrowserAnswer = { readonly code: string } | { readonly error: string }

/** Null for a request that is no callback, such as the one for an icon. */
export function parseAuthLoopbackCallback(address: string | undefined, expectedState: string): BrowserAnswer | null {
  const base = `http://${HOST}`
  if (!address || !URL.canParse(address, base)) return null
  const { origin, pathname, searchParams } = new URL(address, base)
  // "//host/auth/callback" has the right path but resolves to another origin, so both are
  // compared.
  if (origin !== base || pathname !== CALLBACK_PATH) return null
  // Checked before anything else is read: an error that comes without the right state is a
  // mismatch too.
  if (searchParams.get('state') !== expectedState) return { error: 'STATE_MISMATCH' }
  const error = searchParams.get('error')
  if (error !== null) return { error }
  const code = searchParams.get('code')
  return code ? { code } : { error: 'INVALID_AUTH_CODE' }
}

export interface LoopbackCallback {
  readonly redirectUri: string
  readonly answer: Promise<BrowserAnswer>
  close(): void
}

/** The browser brings the answer here. Whoever doesn't know the state is told so, and ends nothing. */
export async function listenForCallback(expectedState: string, log: Logger): Promise<LoopbackCallback> {
  const server = http.createServer()
  const port = await listenOnFetchSafeLoopbackPort(server, { host: HOST, log, name: 'sign-in' })
  const answer = new Promise<BrowserAnswer>((resolve) => {
    server.on('request', async (request, response) => {
      const found = request.method === 'GET' ? parseAuthLoopbackCallback(request.url, expectedState) : null
      if (!found) return response.writeHead(404, { connection: 'close' }).end()
      const isForeign = 'error' in found && found.error === 'STATE_MISMATCH'
      const variant = 'code' in found ? 'success' : isForeign ? 'warning' : 'error'
      const page = await renderResultPage(variant, request.headers['accept-language'])
      response.writeHead('code' in found ? 200 : 400, {
        'content-type': 'text/html; charset=utf-8',
        'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; img-src data:",
        'cache-control': 'no-store',
        'referrer-policy': 'no-referrer',
        connection: 'close',
      })
      // Resolving waits until the page is written out, so closing the server on the answer doesn't
      // cut the page off. Later answers still get a page, but a promise settles once, so the first
      // one stands.
      response.end(page, () => {
        if (!isForeign) resolve(found)
      })
    })
  })
  return {
    redirectUri: `http://${HOST}:${port}${CALLBACK_PATH}`,
    answer,
    close() {
      server.close()
      server.closeIdleConnections()
    },
  }
}
