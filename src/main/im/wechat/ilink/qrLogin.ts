import { textOf } from '@marnu/maker-shared/records'
import { LOGIN_BASE_URL, requiredTencentQrUrl, validateTencentIlinkBaseUrl } from './addresses'
import { WechatIlinkError } from './ilinkError'
import { askIlink, type IlinkClient } from './requests'
import type { IlinkAccount } from './transport'

const STATUS_TIMEOUT_MS = 60_000

export interface QrCode {
  /** What the QR code shows. */
  readonly address: string
  readonly qrcode: string
  /** Where its status is asked for. */
  readonly baseUrl: string
}

export interface IlinkLogin extends IlinkAccount {
  readonly ilinkBotId: string
  /** Who has scanned the code: the bot's owner. */
  readonly userId: string
}

export type QrStatus =
  | { readonly kind: 'waiting' | 'scanned' | 'expired' }
  /** The phone shows a code that the user has to type in here. */
  | { readonly kind: 'code-wanted' }
  | { readonly kind: 'code-blocked' }
  /** The earlier login goes on. */
  | { readonly kind: 'already-bound' }
  /** Another server knows more: ask with this code from now on. */
  | { readonly kind: 'moved'; readonly code: QrCode }
  | { readonly kind: 'confirmed'; readonly login: IlinkLogin }

export async function requestQrCode(client: IlinkClient, signal: AbortSignal): Promise<QrCode> {
  const request = { path: 'get_bot_qrcode?bot_type=3', body: { local_token_list: [] } }
  const answer = await askIlink(client, new URL(LOGIN_BASE_URL), request, signal)
  const qrcode = textOf(answer.qrcode)
  if (!qrcode) throw new WechatIlinkError('BAD_RESPONSE', 'iLink omitted the QR code.', true)
  return { address: requiredTencentQrUrl(answer), qrcode, baseUrl: LOGIN_BASE_URL }
}

/** Waits until something happens on the phone, or for about half a minute. */
export async function readQrStatus(
  client: IlinkClient,
  code: QrCode & { readonly typedCode?: string },
  signal: AbortSignal,
): Promise<QrStatus> {
  const { qrcode, baseUrl, typedCode } = code
  const query = new URLSearchParams({ qrcode, ...(typedCode && { verify_code: typedCode }) })
  const request = { path: `get_qrcode_status?${query}`, timeoutMs: STATUS_TIMEOUT_MS }
  const answer = await askIlink(client, validateTencentIlinkBaseUrl(baseUrl), request, signal)
  switch (answer.status) {
    case 'wait':
      return { kind: 'waiting' }
    case 'scaned':
      return { kind: 'scanned' }
    case 'expired':
      return { kind: 'expired' }
    case 'need_verifycode':
      return { kind: 'code-wanted' }
    case 'verify_code_blocked':
      return { kind: 'code-blocked' }
    case 'binded_redirect':
      return { kind: 'already-bound' }
    case 'scaned_but_redirect': {
      const next = validateTencentIlinkBaseUrl(`https://${answer.redirect_host}/`)
      return { kind: 'moved', code: { qrcode, address: code.address, baseUrl: next.href } }
    }
    case 'confirmed': {
      const [botToken, ilinkBotId, userId] = [answer.bot_token, answer.ilink_bot_id, answer.ilink_user_id].map(textOf)
      if (!botToken || !ilinkBotId || !userId) break
      const { href } = validateTencentIlinkBaseUrl(textOf(answer.baseurl) ?? LOGIN_BASE_URL)
      return { kind: 'confirmed', login: { botToken, ilinkBotId, userId, baseUrl: href } }
    }
  }
  throw new WechatIlinkError('BAD_RESPONSE', 'iLink returned a login status that is not understood.')
}
