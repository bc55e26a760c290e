/*
 * Serves one HTML text at a fresh address and hands what the page posts there to the caller's
 * answer function, whose result goes back as JSON. The route has to stand before the window opens
 * the address, and is removed once showPlainPage settles, whether it succeeds or fails.
 */
import crypto from 'node:crypto'
import { readBody, refuse } from './answers'
import type { DesktopDeps } from './desktop'
import type { PageServer } from './pageServer'
import type { ManagedWindows } from './windows'

const MAX_REQUEST_CHARS = 256 * 1024
const CONTENT_SECURITY_POLICY =
  "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data:; connect-src 'self'; frame-ancestors 'none'"

/** Small windows of the shell's own, such as a message box. The secret in the address keeps every other page away. */
export function createDialogPages(server: PageServer, windows: ManagedWindows): DesktopDeps['showDialogPage'] {
  return async ({ html, width, height, answer, closed }) => {
    const address = `/dialog/${crypto.randomUUID()}`
    const stop = server.route(address, async (request, response) => {
      if (request.method === 'GET') {
        const headers = {
          'content-type': 'text/html; charset=utf-8',
          'content-security-policy': CONTENT_SECURITY_POLICY,
        }
        return void response.writeHead(200, { ...headers, 'cache-control': 'no-store' }).end(html)
      }
      const body = request.method === 'POST' ? await readBody(request, MAX_REQUEST_CHARS) : null
      // Reached by methods other than GET and POST, and by a body that readBody gives as null.
      if (body === null) return refuse(response, 400)
      const result = await answer(JSON.parse(body))
      response.writeHead(200, { 'content-type': 'application/json', 'cache-control': 'no-store' })
      // JSON has no undefined, so an answer without a result becomes null.
      response.end(JSON.stringify(result ?? null))
    })
    try {
      await windows.showPlainPage(address, { width, height }, closed)
    } finally {
      stop()
    }
  }
}
