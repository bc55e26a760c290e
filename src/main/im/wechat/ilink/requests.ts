import { randomInt } from 'node:crypto'
import { type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { readBoundedText } from '../../../foundation/boundedText'
import { timeLimit } from '../../../foundation/timeLimit'
import { WechatIlinkError } from './ilinkError'

const MAX_ANSWER_BYTES = 16 * 1024 * 1024
const REQUEST_TIMEOUT_MS = 12_000
const MAX_TOLD_CHARS = 200
const LOGIN_EXPIRED = -14

export interface IlinkClient {
  readonly fetch: typeof globalThis.fetch
  /** The app's own, such as "1.2.3". */
  readonly appVersion: string
}

interface IlinkRequest {
  /** Below "/ilink/bot/". */
  readonly path: string
  /** Without one it is a GET. */
  readonly body?: JsonRecord
  readonly botToken?: string
  readonly timeoutMs?: number
}

/** Asks the service, and fails unless it has done what was asked for. */
export async function askIlink(
  { fetch, appVersion }: IlinkClient,
  baseUrl: URL,
  { path, body, botToken, timeoutMs = REQUEST_TIMEOUT_MS }: IlinkRequest,
  signal: AbortSignal,
): Promise<JsonRecord> {
  const about = { channel_version: appVersion, bot_agent: `Marnu/${appVersion}` }
  const response = await fetch(new URL(`/ilink/bot/${path}`, baseUrl), {
    method: body ? 'POST' : 'GET',
    headers: {
      'iLink-App-Id': 'bot',
      'iLink-App-ClientVersion': String(versionNumber(appVersion)),
      'X-WECHAT-UIN': Buffer.from(String(randomInt(2 ** 32))).toString('base64'),
      ...(body && { 'Content-Type': 'application/json' }),
      ...(botToken && { AuthorizationType: 'ilink_bot_token', Authorization: `Bearer ${botToken}` }),
    },
    ...(body && { body: JSON.stringify({ ...body, base_info: about }) }),
    redirect: 'manual',
    signal: AbortSignal.any([signal, timeLimit(timeoutMs)]),
  })
  if (!response.ok) {
    const { status } = response
    await response.body?.cancel()
    throw new WechatIlinkError(
      'HTTP_ERROR',
      `iLink request failed with HTTP ${status}.`,
      status >= 500 || status === 429,
    )
  }
  const tooLong = () => new WechatIlinkError('BAD_RESPONSE', 'iLink response exceeded the size limit.', true)
  const answer = parseJsonRecord(keepLongIds(await readBoundedText(response, MAX_ANSWER_BYTES, tooLong)))
  if (!answer) throw new WechatIlinkError('BAD_RESPONSE', 'iLink returned no JSON.', true)
  refuseFailure(answer)
  return answer
}

/** Ids can be longer than a number holds exactly: two messages would become one. */
const keepLongIds = (text: string): string =>
  text.replace(/"([a-z]{1,64}(?:_[a-z]{1,64}){0,8}_id)"\s{0,8}:\s{0,8}(\d{16,64})(?!\d)/g, '"$1":"$2"')

/** The status of the answer is 200 all the same. */
function refuseFailure({ ret, errcode, errmsg }: JsonRecord): void {
  const code = [errcode, ret].find((value) => typeof value === 'number' && value !== 0)
  if (code === undefined) return
  if (code === LOGIN_EXPIRED) throw new WechatIlinkError('LOGIN_EXPIRED', 'The iLink login is no longer valid.')
  const told = typeof errmsg === 'string' && errmsg ? `: ${errmsg.slice(0, MAX_TOLD_CHARS)}` : ''
  throw new WechatIlinkError('REFUSED', `iLink refused the request (${code})${told}`, true)
}

function versionNumber(version: string): number {
  const [major = 0, minor = 0, patch = 0] = version.split(/[.+-]/).map((part) => Number.parseInt(part, 10) || 0)
  return major * 65_536 + minor * 256 + patch
}
