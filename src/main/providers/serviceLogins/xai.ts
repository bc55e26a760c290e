import { randomBytes } from 'node:crypto'
import { isRecord } from '@marnu/maker-shared/records'
import type { HeaderMap } from '../../accounts/types'
import { createChallenge } from '../../foundation/loginChallenge'
import { awaitCode } from '../../foundation/loopbackCode'
import { timeLimit } from '../../foundation/timeLimit'
import { claimsOf } from '../../foundation/tokenClaims'
import type { LoginWatch, UsageReport } from '../types'
import { deviceLogin } from './deviceLogin'
import { askService, blobFromTokenResponse, LOGIN_LIMIT_MS, postForm, refusalOf } from './loginRequests'
import type { LoginService, LoginTokens, LoginTools } from './types'
import { ACCOUNT_HEADERS, fetchXaiModels } from './xaiAccount'
import { resolveEndpoints, type XaiEndpoints } from './xaiEndpoints'

const BILLING = 'https://cli-chat-proxy.grok.com/v1/billing?format=credits'
const WEEK = 7 * 24 * 60
const SCOPE = 'openid profile email offline_access grok-cli:access api:access'
const DEFAULT_TOKEN_TTL_MS = 60 * 60_000
/** The service leads back only to an address that is registered with the client id. */
const REDIRECT_PORT = 56_121
const REDIRECT_PATH = '/callback'

/** The user's SuperGrok subscription: signed in to in the browser, or with a code on any device. */
export function xaiLogin(clientId: string, port = REDIRECT_PORT): LoginService {
  const domains = ['api.x.ai']
  const byCode = ({ device, token }: XaiEndpoints) =>
    deviceLogin({
      ...{ domains, clientId, scope: SCOPE, usualLifeMs: DEFAULT_TOKEN_TTL_MS },
      ...{ codeAddress: device, tokenAddress: token },
    })
  return {
    domains,
    async signIn(watch, tools) {
      const endpoints = await resolveEndpoints(tools, watch.signal)
      const tokens = await signInWithBrowser({ clientId, port }, endpoints, watch, tools)
      return tokens ?? byCode(endpoints).signIn(watch, tools)
    },
    async signInWithCode(watch, tools) {
      return byCode(await resolveEndpoints(tools, watch.signal)).signIn(watch, tools)
    },
    async renew(refreshToken, tools) {
      const tokens = await byCode(await resolveEndpoints(tools)).renew?.(refreshToken, tools)
      return tokens ?? Promise.reject(new Error('nobody renews this login'))
    },
    readUsage,
    listModels: fetchXaiModels,
  }
}

/** Null where another program has the port to which the service leads back. */
async function signInWithBrowser(
  { clientId, port }: { readonly clientId: string; readonly port: number },
  { authorize, token }: XaiEndpoints,
  { signal, onPage }: LoginWatch,
  tools: LoginTools,
): Promise<LoginTokens | null> {
  const { verifier, challenge } = createChallenge()
  const [state, nonce] = [randomBytes(16).toString('base64url'), randomBytes(16).toString('base64url')]
  const patience = AbortSignal.any([signal, timeLimit(LOGIN_LIMIT_MS)])
  const callback = await awaitCode(patience, { port, path: REDIRECT_PATH, state }).catch(() => null)
  if (!callback) return null
  try {
    const address = buildAuthUrl(authorize, { clientId, wayBack: callback.address, challenge, state, nonce })
    onPage({ address })
    await tools.openPage(address)
    const fields = {
      grant_type: 'authorization_code',
      client_id: clientId,
      code: await callback.code,
      redirect_uri: callback.address,
      code_verifier: verifier,
    }
    const answer = await postForm(tools, token, fields, { signal })
    verifyIdTokenNonce(answer.body.id_token, nonce)
    return blobFromTokenResponse(answer, tools.now(), { usualLifeMs: DEFAULT_TOKEN_TTL_MS })
  } finally {
    callback.close()
  }
}

interface AuthRequest {
  readonly clientId: string
  readonly wayBack: string
  readonly challenge: string
  readonly state: string
  readonly nonce: string
}

function buildAuthUrl(authorize: string, { clientId, wayBack, challenge, state, nonce }: AuthRequest): string {
  const url = new URL(authorize)
  url.search = new URLSearchParams({
    response_type: 'code',
    client_id: clientId,
    redirect_uri: wayBack,
    scope: SCOPE,
    code_challenge: challenge,
    code_challenge_method: 'S256',
    state,
    nonce,
    plan: 'generic',
    referrer: 'tovra-maker',
  }).toString()
  return url.href
}

/** Not every answer has such a token, and not every token says it. One that says another belongs to another login. */
export function verifyIdTokenNonce(idToken: unknown, expected: string): void {
  const { nonce } = claimsOf(idToken)
  if (typeof nonce !== 'string' || nonce === expected) return
  throw new Error('id_token nonce 不匹配(疑似重放),已拒绝本次登录')
}

async function readUsage(proof: HeaderMap, tools: LoginTools): Promise<UsageReport> {
  const answer = await askService(tools, BILLING, { headers: { ...proof, ...ACCOUNT_HEADERS } })
  if (answer.status >= 400) throw refusalOf(answer)
  return readCredits(answer.body, tools.now())
}

/** How much of the plan's credits is used. The service leaves the figure out as long as it is zero. */
function readCredits({ config, ...plain }: Readonly<Record<string, unknown>>, now: number): UsageReport {
  const credits = isRecord(config) ? config : plain
  const { currentPeriod, billingPeriodEnd, creditUsagePercent: told } = credits
  const { type, end } = isRecord(currentPeriod) ? currentPeriod : {}
  const resetsAtMs = Date.parse(String(end ?? billingPeriodEnd))
  const isWeekly = String(type).endsWith('WEEKLY')
  const isUntouched = told === undefined && isWeekly && resetsAtMs > now
  const usedPercent = isUntouched ? 0 : told
  const isKnown = typeof usedPercent === 'number' && Number.isFinite(usedPercent)
  const length = { ...(isWeekly && { minutes: WEEK }), ...(resetsAtMs > now && { resetsAtMs }) }
  return { windows: isKnown ? [{ id: 'credits', usedPercent, ...length }] : [], isComplete: true }
}
