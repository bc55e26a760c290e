import { randomBytes } from 'node:crypto'
import http from 'node:http'
import { textOf } from '@marnu/maker-shared/records'
import { createLogger } from '../../foundation/logger'
import { createChallenge } from '../../foundation/loginChallenge'
import { listenOnFetchSafeLoopbackPort } from '../../foundation/loopbackPort'
import { timeLimit } from '../../foundation/timeLimit'
import { askService, LOGIN_LIMIT_MS, refusalOf } from './loginRequests'
import type { LoginService } from './types'

const HOST = '127.0.0.1'
const DONE_PAGE =
  '<!doctype html><meta charset="utf-8"><title>Marnu</title><p style="font: 16px system-ui; margin: 4em">Marnu is connected. You can close this page.</p>'

/** OpenRouter makes a key for the app once the user agrees in the browser. */
export const openRouterLogin: LoginService = {
  domains: ['openrouter.ai'],
  givesKey: true,
  async signIn({ signal, onPage }, tools) {
    const { verifier, challenge } = createChallenge()
    const callback = await awaitCode(AbortSignal.any([signal, timeLimit(LOGIN_LIMIT_MS)]))
    try {
      const page = new URL('https://openrouter.ai/auth')
      page.searchParams.set('callback_url', callback.address)
      page.searchParams.set('code_challenge', challenge)
      page.searchParams.set('code_challenge_method', 'S256')
      onPage({ address: page.href })
      await tools.openPage(page.href)
      const code = await callback.code
      const answer = await askService(
        tools,
        'https://openrouter.ai/api/v1/auth/keys',
        {
          method: 'POST',
          headers: { 'content-type': 'application/json' },
          body: JSON.stringify({ code, code_verifier: verifier, code_challenge_method: 'S256' }),
        },
        signal,
      )
      const key = textOf(answer.body.key)
      if (answer.status >= 400 || !key) throw refusalOf(answer)
      return { access_token: key }
    } finally {
      callback.close()
    }
  },
}

/** The browser brings the code to this address. The service returns no other secret, so the path holds one. */
async function awaitCode(signal: AbortSignal) {
  const path = `/${randomBytes(24).toString('base64url')}`
  const server = http.createServer()
  const port = await listenOnFetchSafeLoopbackPort(server, {
    host: HOST,
    log: createLogger('providers'),
    name: 'login',
  })
  const code = new Promise<string>((resolve, reject) => {
    const giveUp = () => reject(new Error('the login was not finished in time'))
    // The user may have given up before the server was ready, and nobody says so again.
    if (signal.aborted) giveUp()
    else signal.addEventListener('abort', giveUp, { once: true })
    server.on('request', ({ url = '/' }, response) => {
      const [pathname, query] = url.split('?', 2)
      const given = new URLSearchParams(query).get('code')
      if (pathname !== path || !given) return response.writeHead(404).end()
      response.writeHead(200, { 'content-type': 'text/html', connection: 'close' }).end(DONE_PAGE)
      resolve(given)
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
