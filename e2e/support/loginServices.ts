/*
 * Answers the login requests of several providers from one handler, which the service proxy is
 * given for '*'. A request goes first to whatever `findOther` names, then to `answer`, and what
 * `answer` leaves as null is passed on to the model server. The providers share one state: the
 * challenge and nonce of the last agreement, two flags, and a counter that numbers the tokens. A
 * test plays the user through the returned methods: `confirm` lets waiting device logins through,
 * `agree` has to run before its code can be exchanged, and `endLogins` makes refreshes fail.
 */
import { createHash } from 'node:crypto'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import {
  type Service,
  type ServiceProxy,
  startServiceProxy,
} from '../../src/main/foundation/network/serviceProxy.testing'
import type { ModelServer } from './modelServer'

export interface LoginServices extends ServiceProxy {
  /** The user agrees in the browser. */
  confirm(): void
  /** The service takes the refresh tokens that it has given no more. */
  endLogins(): void
  /** The user agrees on the page of OpenRouter or xAI, which the app has opened. */
  agree(page: string): Promise<number>
}

interface LoginServicesOptions {
  /** How long a token lasts. */
  readonly lifeS?: number
  /** Who answers in place of the model server. */
  readonly findOther?: (url: string) => Service | undefined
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

/** The account that signs in to xAI. */
export const XAI_USER = { userId: 'user-1', email: 'ada@example.com' }
/**
 * Has the three parts of a JWT, but only the middle one carries data, so it suits a reader that
 * decodes the claims without checking a signature.
 */
const tokenSaying = (claims: object) => `h.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.s`

/**
 * The services that let users sign in, on loopback, as far as their logins go. They also serve models: those of the given
 * server, to whoever shows the token of the moment.
 */
export async function loginServices(
  models: ModelServer,
  { lifeS = 3600, findOther }: LoginServicesOptions = {},
): Promise<LoginServices> {
  // From a login code to its PKCE challenge. The only code ever stored is "agreed", so a second
  // agreement replaces the first.
  const challenges = new Map<string, string>()
  let nonce: string | null = null
  let isConfirmed = false
  // Numbers the newest token. Raising it makes every earlier access and refresh token stale at
  // once, since checks compare with the current number only.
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
      // PKCE with SHA-256: the hash of the verifier in base64url has to equal the challenge that
      // `agree` took from the page.
      const proof = createHash('sha256')
        .update(fields.code_verifier ?? '')
        .digest('base64url')
      // Without an agreement the map yields undefined, which equals no hash, so an early exchange
      // is refused too.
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
      // Raises the counter without `issue`, as no refresh token is given here: the client comes
      // back with its GitHub token for the next one.
      generation++
      return [
        200,
        { token: `${token()};proxy-ep=proxy.business.githubcopilot.com`, expires_at: Date.now() / 1000 + lifeS },
      ]
    }
    if (asked === 'auth.x.ai/.well-known/openid-configuration') {
      const [authorize, token] = ['authorize', 'token'].map((name) => `https://auth.x.ai/oauth2/${name}`)
      return [200, { authorization_endpoint: authorize, token_endpoint: token }]
    }
    // Fits paths that end in "oauth/token" or "oauth2/token". GitHub's "oauth/access_token" does
    // not fit and is answered above.
    if (/oauth2?\/token$/.test(asked)) {
      if (fields.grant_type === 'authorization_code') {
        const proof = createHash('sha256')
          .update(fields.code_verifier ?? '')
          .digest('base64url')
        if (challenges.get(fields.code ?? '') !== proof) return [400, { error: 'invalid_grant' }]
        return [200, { ...issue(), id_token: tokenSaying({ nonce, email: XAI_USER.email }) }]
      }
      // Whatever is neither a code nor a refresh counts as a device login asking again, and waits
      // until `confirm`.
      if (fields.grant_type !== 'refresh_token') return isConfirmed ? [200, issue()] : pending
      const given = fields.refresh_token ?? headers['x-nous-refresh-token']
      // Refresh tokens rotate: at generation 3 only "refresh-3" is taken, and the answer carries
      // "refresh-4", so using one twice fails.
      return isOver || given !== `refresh-${generation}` ? [400, { error: 'invalid_grant' }] : [200, issue()]
    }
    const shown = headers.authorization ?? headers['x-api-key'] ?? ''
    // Looks for the token inside the header because it comes in several wrappings: after "Bearer
    // ", bare in `x-api-key`, or followed by the `;proxy-ep=` part of the Copilot token.
    if (!String(shown).includes(token())) return [401, { error: { message: `no token of this moment` } }]
    if (asked === 'cli-chat-proxy.grok.com/v1/user') return [200, XAI_USER]
    // With the right user id this falls through to null, so the list of models comes from the
    // model server.
    if (asked === 'cli-chat-proxy.grok.com/v1/models' && headers['x-userid'] !== XAI_USER.userId) return [403, {}]
    return asked.startsWith('cli-chat-proxy.grok.com/v1/billing') ? [200, XAI_CREDITS] : null
  }

  async function serve(request: IncomingMessage, response: ServerResponse, host: string): Promise<void> {
    const asked = `${host}${request.url}`
    // Asked before the body is read, so that the other service still gets the request stream
    // unconsumed.
    const other = findOther?.(request.url ?? '')
    if (other) return void other(request, response, host)
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    // Kept whole because reading has used up the stream: `answer` needs its fields, and the model
    // server needs the same bytes.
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

  return {
    ...(await startServiceProxy({ '*': serve })),
    confirm() {
      isConfirmed = true
    },
    endLogins() {
      isOver = true
    },
    async agree(page) {
      const { searchParams } = new URL(page)
      // Challenge and nonce have to be in place before the fetch below, since the app may exchange
      // the code while its callback is still being answered.
      challenges.set('agreed', searchParams.get('code_challenge') ?? '')
      nonce = searchParams.get('nonce')
      const wayBack = searchParams.get('callback_url') ?? searchParams.get('redirect_uri')
      const { status } = await fetch(`${wayBack}?code=agreed&state=${searchParams.get('state')}`)
      return status
    },
  }
}

/**
 * An empty body gives no fields in either form. In a form body the last of several equal names
 * wins.
 */
function fieldsOf(body: string, type = ''): Fields {
  if (/json/.test(type)) return body ? JSON.parse(body) : {}
  return Object.fromEntries(new URLSearchParams(body))
}
