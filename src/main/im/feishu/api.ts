/*
 * Calls the Feishu or Lark service as one app. `call` and `download` both go through `request`,
 * which puts a token on each request and logs in first when there is none or it is about to end.
 * The token is the only state they share. `call` also repeats requests that came too fast or whose
 * token had ended, while `download` tries once and hands over the unread response.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { type JsonRecord, parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { readBoundedText } from '../../foundation/boundedText'
import { timeLimit } from '../../foundation/timeLimit'

/** The two services: the same platform twice, each with apps and people of its own. */
export const REGIONS = {
  feishu: { api: 'https://open.feishu.cn', accounts: 'https://accounts.feishu.cn' },
  lark: { api: 'https://open.larksuite.com', accounts: 'https://accounts.larksuite.com' },
} as const
export type Region = keyof typeof REGIONS

export const isRegion = (value: unknown): value is Region => value === 'feishu' || value === 'lark'

const REQUEST_MS = 30_000
const UPLOAD_MS = 3 * 60_000
const MAX_ANSWER_BYTES = 4 * 1024 * 1024
const MAX_WAIT_S = 60
/** A token is asked for anew so long before it ends. */
const TOKEN_MARGIN_MS = 5 * 60_000
/**
 * `call` waits and repeats for the codes in this set, and fetches a new token for those in the
 * next.
 */
const TOO_FAST = new Set([99991400, 230020])
const TOKEN_ENDED = new Set([99991661, 99991663, 99991664, 99991671])

/** The platform says no. `code` is its own. */
export class FeishuError extends Error {
  override readonly name = 'FeishuError'
  readonly code: number
  constructor(code: number, message: string) {
    super(message)
    this.code = code
  }
}

export interface FeishuCredentials {
  readonly appId: string
  readonly appSecret: string
  readonly region: Region
}

/** What one app can ask of its service. Waits as long as that wants it to. */
export function createFeishuApi(
  { appId, appSecret, region }: FeishuCredentials,
  fetch: typeof globalThis.fetch,
  signal: AbortSignal,
) {
  const base = REGIONS[region].api
  let token: { readonly value: string; readonly until: number } | undefined

  // Asks for a new token even if the present one still holds, and puts it in place for later
  // requests.
  async function login(): Promise<string> {
    const response = await fetch(`${base}/open-apis/auth/v3/tenant_access_token/internal`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ app_id: appId, app_secret: appSecret }),
      signal: AbortSignal.any([signal, timeLimit(REQUEST_MS)]),
    })
    // A failing service is a plain `Error`, so it can't be mistaken for credentials that were
    // refused.
    if (response.status >= 500) throw new Error(`the service answers ${response.status}`)
    const { code, msg, expire, tenant_access_token } = await readAnswer(response)
    const value = textOf(tenant_access_token)
    if (!value) throw new FeishuError(Number(code) || response.status, `no token: ${msg ?? response.status}`)
    // A token given for 7200 seconds is used for 6900. If `expire` is missing the sum is NaN, the
    // comparison in `request` is false, and each request logs in anew.
    token = { value, until: Date.now() + Number(expire) * 1000 - TOKEN_MARGIN_MS }
    return value
  }

  async function request(method: string, path: string, body?: object): Promise<Response> {
    const isForm = body instanceof FormData
    const authorization = `Bearer ${token && Date.now() < token.until ? token.value : await login()}`
    // Uploads get three minutes, all else 30 seconds; a login before it has a limit of its own.
    return fetch(`${base}/open-apis${path}`, {
      method,
      headers: { authorization, ...(body && !isForm && { 'content-type': 'application/json; charset=utf-8' }) },
      ...(body && { body: isForm ? body : JSON.stringify(body) }),
      signal: AbortSignal.any([signal, timeLimit(isForm ? UPLOAD_MS : REQUEST_MS)]),
    })
  }

  return {
    /** Fails with a `FeishuError` for credentials that the service doesn't know. */
    login,
    async call(method: string, path: string, body?: object): Promise<JsonRecord> {
      for (let attempt = 1; ; attempt++) {
        const response = await request(method, path, body)
        const answer = await readAnswer(response)
        // The service can refuse with HTTP 200 and a code in the body, so both must be good. A
        // bare 502 without a code counts as code 502.
        const code = Number(answer.code ?? (response.ok ? 0 : response.status))
        if (response.ok && code === 0) return answer
        const pause = TOO_FAST.has(code) || response.status === 429
        // Without a usable header the wait is one second; when it asks for more than 60 the call
        // fails at once.
        const seconds = Number(response.headers.get('x-ogw-ratelimit-reset')) || 1
        // Only the first attempt may replace the token, so a service that refuses the new one too
        // gets an error thrown instead of more logins.
        const isTokenOver = TOKEN_ENDED.has(code) && attempt === 1
        if (attempt === 5 || (!isTokenOver && !(pause && seconds <= MAX_WAIT_S))) {
          throw new FeishuError(code, `${method} failed: ${code} ${answer.msg ?? ''}`)
        }
        // With the token cleared, `request` logs in on the next round, so there is no need to
        // wait.
        if (isTokenOver) token = undefined
        else await wait(seconds * 1000, undefined, { signal })
      }
    },
    /** A picture or file of a message. Whoever reads it sees to its length. */
    async download(path: string): Promise<Response> {
      const response = await request('GET', path)
      // The body is left unread on success, so its size isn't bounded here; only a refusal is
      // read, for its code.
      if (response.ok) return response
      const { code, msg } = await readAnswer(response)
      throw new FeishuError(Number(code) || response.status, String(msg ?? response.status))
    },
  }
}

export type FeishuApi = ReturnType<typeof createFeishuApi>

const readAnswer = async (response: Response): Promise<JsonRecord> =>
  recordOf(parseJsonRecord(await readBoundedText(response, MAX_ANSWER_BYTES)))
