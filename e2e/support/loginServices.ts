import { createHash } from 'node:crypto'
import fs from 'node:fs'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import https from 'node:https'
import net, { type AddressInfo, type Server, type Socket } from 'node:net'
import path from 'node:path'
import type { ModelServer } from './modelServer'

export interface LoginServices {
  /** For a host in this process: every address leads here. */
  readonly fetch: typeof globalThis.fetch
  /** For an app of its own, which has to trust the certificate and to take the way by this proxy. */
  environment(folder: string): Readonly<Record<string, string>>
  /** What was asked for, as "host/path". */
  readonly requests: string[]
  /** The user agrees in the browser. */
  confirm(): void
  /** The service takes the refresh tokens that it has given no more. */
  endLogins(): void
  /** The user agrees on OpenRouter's page, which the app has opened. */
  agree(page: string): Promise<number>
  close(): Promise<void>
}

/** What xAI tells of a plan. */
export const XAI_CREDITS = {
  config: {
    creditUsagePercent: 37.5,
    currentPeriod: {
      type: 'USAGE_PERIOD_TYPE_WEEKLY',
      start: new Date(Date.now() - 86_400_000).toISOString(),
      end: new Date(Date.now() + 6 * 86_400_000).toISOString(),
    },
  },
}

type Fields = Readonly<Record<string, string>>

/**
 * The services that let users sign in, on loopback, as far as their logins go. They also serve models: those of the given
 * server, to whoever shows the token of the moment.
 */
export async function loginServices(models: ModelServer, { lifeS = 3600 } = {}): Promise<LoginServices> {
  const requests: string[] = []
  const challenges = new Map<string, string>()
  let isConfirmed = false
  let generation = 0
  let isOver = false
  const token = () => `access-${generation}`
  const issue = () => {
    generation++
    return { access_token: token(), refresh_token: `refresh-${generation}`, expires_in: lifeS }
  }

  /** Status and body; nothing for what is the model server's. */
  function answer(
    asked: string,
    headers: IncomingMessage['headers'],
    fields: Fields,
  ): readonly [number, unknown] | null {
    const pending = [400, { error: 'authorization_pending' }] as const
    if (asked === 'openrouter.ai/api/v1/auth/keys') {
      const proof = createHash('sha256')
        .update(fields.code_verifier ?? '')
        .digest('base64url')
      if (challenges.get(fields.code ?? '') !== proof) return [403, { error: { message: 'Invalid code' } }]
      return [200, { key: issue().access_token }]
    }
    if (/device\/code$/.test(asked)) {
      const page = `https://${asked.split('/')[0]}/device`
      return [200, { device_code: 'device', user_code: 'ABCD-1234', verification_uri: page, interval: 0.05 }]
    }
    if (asked === 'github.com/login/oauth/access_token')
      return isConfirmed ? [200, { access_token: 'github' }] : pending
    if (asked === 'api.github.com/copilot_internal/v2/token') {
      if (headers.authorization !== 'Bearer github') return [401, { message: 'Bad credentials' }]
      generation++
      return [
        200,
        { token: `${token()};proxy-ep=proxy.business.githubcopilot.com`, expires_at: Date.now() / 1000 + lifeS },
      ]
    }
    if (/oauth2?\/token$/.test(asked)) {
      if (fields.grant_type !== 'refresh_token') return isConfirmed ? [200, issue()] : pending
      const given = fields.refresh_token ?? headers['x-nous-refresh-token']
      return isOver || given !== `refresh-${generation}` ? [400, { error: 'invalid_grant' }] : [200, issue()]
    }
    const shown = headers.authorization ?? headers['x-api-key'] ?? ''
    if (!String(shown).includes(token())) return [401, { error: { message: `no token of this moment` } }]
    return asked.startsWith('cli-chat-proxy.grok.com/v1/billing') ? [200, XAI_CREDITS] : null
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const host = String(request.headers['x-real-host'] ?? request.headers.host).replace(/:443$/, '')
    const asked = `${host}${request.url}`
    requests.push(asked)
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const body = Buffer.concat(chunks)
    const found = answer(asked, request.headers, fieldsOf(body.toString(), request.headers['content-type']))
    if (found)
      return void response.writeHead(found[0], { 'content-type': 'application/json' }).end(JSON.stringify(found[1]))
    const { method, url, headers } = request
    const onward = http.request({ port: models.port, path: url, method, headers }, (answered) => {
      response.writeHead(answered.statusCode ?? 500, answered.headers)
      answered.pipe(response)
    })
    onward.end(body)
  }

  const plain = http.createServer(serve)
  const secure = https.createServer({ cert: CERTIFICATE, key: KEY }, serve)
  const proxy = http.createServer()
  const [plainPort, securePort, proxyPort] = await Promise.all([plain, secure, proxy].map(listen))
  proxy.on('connect', (_request: IncomingMessage, client: Socket) => {
    const target = net.connect(Number(securePort), '127.0.0.1')
    client.write('HTTP/1.1 200 OK\r\n\r\n')
    client.on('error', () => target.destroy()).pipe(target)
    target.on('error', () => client.destroy()).pipe(client)
  })

  return {
    requests,
    fetch: (address, init) => {
      const { host, pathname, search } = new URL(String(address))
      const headers = { ...Object.fromEntries(new Headers(init?.headers)), 'x-real-host': host }
      return fetch(`http://127.0.0.1:${plainPort}${pathname}${search}`, { ...init, headers })
    },
    environment(folder) {
      const file = path.join(folder, 'services.pem')
      fs.writeFileSync(file, CERTIFICATE)
      return { HTTPS_PROXY: `http://127.0.0.1:${proxyPort}`, NODE_EXTRA_CA_CERTS: file }
    },
    confirm() {
      isConfirmed = true
    },
    endLogins() {
      isOver = true
    },
    async agree(page) {
      const { searchParams } = new URL(page)
      challenges.set('agreed', searchParams.get('code_challenge') ?? '')
      const { status } = await fetch(`${searchParams.get('callback_url')}?code=agreed`)
      return status
    },
    async close() {
      for (const server of [plain, secure, proxy]) {
        server.close()
        server.closeAllConnections()
      }
    },
  }
}

function fieldsOf(body: string, type = ''): Fields {
  if (/json/.test(type)) return body ? JSON.parse(body) : {}
  return Object.fromEntries(new URLSearchParams(body))
}

async function listen(server: Server): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return (server.address() as AddressInfo).port
}

// For the names of these services, and protecting nothing.
const CERTIFICATE = `-----BEGIN CERTIFICATE-----
MIICDzCCAbagAwIBAgIUbBFO5ARnQykzQAA2giL8PG+nmU0wCgYIKoZIzj0EAwIw
EzERMA8GA1UEAwwIc2VydmljZXMwIBcNMjYxMjMxMjE0MjA2WhgPMjEyNjEyMDcy
MTQyMDZaMBMxETAPBgNVBAMMCHNlcnZpY2VzMFkwEwYHKoZIzj0CAQYIKoZIzj0D
AQcDQgAEJA/+y5DLYjrRR2a26AUgOPJUxh3Wj/s7nx0bqgpvaKwqfphALRs9goYc
/akwTaqkGtgT5kPq79ZF9DKMkd7i86OB5TCB4jAdBgNVHQ4EFgQUuWO4KOPofaGb
3fVKR+IhNdLmKGMwHwYDVR0jBBgwFoAUuWO4KOPofaGb3fVKR+IhNdLmKGMwDwYD
VR0TAQH/BAUwAwEB/zCBjgYDVR0RBIGGMIGDgg1vcGVucm91dGVyLmFpghIqLm5v
dXNyZXNlYXJjaC5jb22CCmdpdGh1Yi5jb22CDCouZ2l0aHViLmNvbYIcKi5idXNp
bmVzcy5naXRodWJjb3BpbG90LmNvbYIeYXBpLmJ1c2luZXNzLmdpdGh1YmNvcGls
b3QuY29tggYqLnguYWkwCgYIKoZIzj0EAwIDRwAwRAIgfXyr1MPkTfZYq7ez7gnB
k6tRSJ73macFtyXEs1gWEGwCID9MrXFjpuzUOnj4h38Fl7XrFNu0jsDGqiEyQ5aT
An6r
-----END CERTIFICATE-----`
const KEY = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgs1/yt1b3+84H+B5r
p2by+daZcWSy6ekeailOwuKQummhRANCAAQkD/7LkMtiOtFHZrboBSA48lTGHdaP
+zufHRuqCm9orCp+mEAtGz2Chhz9qTBNqqQa2BPmQ+rv1kX0MoyR3uLz
-----END PRIVATE KEY-----`
