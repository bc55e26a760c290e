import crypto from 'node:crypto'
import type http from 'node:http'
import { decodePath, hasCookie, readBytes, sendAnswer } from './answers'
import type { PageFileAnswer, SiteHandler } from './types'

const COOKIE = 'site'
/** The site of the app's own pages, in which frames of the others stand. */
export const EMBEDDING_SITE = 'http://marnu.localhost'

/** Whatever a page of a site does, it reaches its own site alone. Scripts may stand in the page itself. */
const POLICY = {
  'content-security-policy': [
    "default-src 'self' data: blob:",
    "script-src 'self' 'unsafe-inline' 'wasm-unsafe-eval' blob:",
    "style-src 'self' 'unsafe-inline'",
    "frame-src 'self' data: blob:",
    "object-src 'none'",
    "base-uri 'self'",
    "form-action 'self'",
    "frame-ancestors 'self' http://app.marnu.localhost",
    // It opens no windows and leads the window in which it stands nowhere.
    'sandbox allow-scripts allow-same-origin allow-forms',
  ].join('; '),
  // The user types elsewhere: a page that takes the focus would read along.
  'permissions-policy': 'focus-without-user-activation=()',
  'cross-origin-resource-policy': 'same-origin',
  'x-dns-prefetch-control': 'off',
  'x-content-type-options': 'nosniff',
  'referrer-policy': 'no-referrer',
}

export const hostOfSite = (name: string): string => `${name}.localhost`

interface ServedSite {
  readonly secret: string
  readonly handler: SiteHandler
}

export interface SiteCookie {
  readonly name: string
  readonly value: string
  readonly domain: string
  readonly path: string
  readonly httpOnly: boolean
}

export type SiteServer = ReturnType<typeof createSiteServer>

/** Sites beside the app's own. Each answers only to requests with its cookie, which the app's browsers get. */
export function createSiteServer() {
  const sites = new Map<string, ServedSite>()
  const cookieOf = (host: string, { secret }: ServedSite): SiteCookie => ({
    ...{ name: COOKIE, value: secret, domain: host, path: '/', httpOnly: true },
  })

  return {
    open(host: string, handler: SiteHandler): void {
      if (sites.has(host)) throw new Error(`two sites named ${host}`)
      sites.set(host, { secret: crypto.randomBytes(32).toString('base64url'), handler })
    },
    close: (host: string) => void sites.delete(host),
    /** For a browser in which its pages stand alone. */
    ownCookie(host: string) {
      const site = sites.get(host)
      return site && { ...cookieOf(host, site), sameSite: 'Strict' as const }
    },
    /** For frames in pages of the app, which get no other kind of cookie. */
    frameCookies: (host?: string) =>
      [...sites]
        .filter(([name]) => host === undefined || name === host)
        .map(([name, site]) => ({
          ...cookieOf(name, site),
          ...{ sameSite: 'None' as const, secure: true },
          partitionKey: { topLevelSite: EMBEDDING_SITE, hasCrossSiteAncestor: true },
        })),
    /** False for a host that is no site. */
    async answer(request: http.IncomingMessage, response: http.ServerResponse): Promise<boolean> {
      const { host = '' } = request.headers
      const site = sites.get(host)
      const url = site && URL.parse(`http://${host}${request.url}`)
      if (!site || url?.host !== host || !hasCookie(request, COOKIE, site.secret)) return false
      // A worker that outlives its page would act unseen.
      const path = request.headers['service-worker'] ? null : decodePath(url.pathname)
      const gone = new AbortController()
      response.once('close', () => gone.abort())
      const { range, 'content-type': contentType } = request.headers
      const found =
        path === null
          ? null
          : await site.handler({
              ...{ path, query: url.searchParams, signal: gone.signal, method: request.method ?? 'GET' },
              ...(range && { range }),
              ...(contentType && { contentType }),
              isClick: request.headers['sec-fetch-mode'] === 'navigate' && request.headers['sec-fetch-user'] === '?1',
              body: (limit) => readBytes(request, limit),
            })
      const { status = 200, headers, body } = found ?? NOT_FOUND
      await sendAnswer(request, response, { status, headers: { ...headers, ...POLICY }, body })
      return true
    },
  }
}

const NOT_FOUND: PageFileAnswer = {
  status: 404,
  headers: { 'content-type': 'text/plain', 'cache-control': 'no-store' },
  body: Buffer.from('Not Found'),
}
