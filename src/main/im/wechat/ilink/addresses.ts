import type { JsonRecord } from '@marnu/maker-shared/records'
import { WechatIlinkError } from './ilinkError'

// The service hands out addresses to which logins, messages and keys are sent: only its own are taken.

const DOMAIN = 'weixin.qq.com'

/** Where a login begins. What comes after it goes to the address that came with it. */
export const LOGIN_BASE_URL = `https://ilinkai.${DOMAIN}/`
/** For files of which the service names only the parameter. */
export const CDN_FALLBACK_ORIGIN = `https://novac2c.cdn.${DOMAIN}`

export function validateTencentIlinkBaseUrl(text: string): URL {
  const address = URL.parse(text)
  if (!address) throw new WechatIlinkError('PROTOCOL_ERROR', 'iLink base URL is invalid.')
  // A port of 443 is gone by now.
  const isPlain = address.port === '' && address.search === '' && address.hash === '' && address.pathname === '/'
  if (!isOwnAddress(address) || !isPlain || /[?#]/.test(text)) {
    throw new WechatIlinkError('PROTOCOL_ERROR', 'iLink base URL must be a Tencent credential-free HTTPS origin.')
  }
  return address
}

/** What the code holds that the user scans. */
export function requiredTencentQrUrl({ qrcode_img_content: content }: JsonRecord): string {
  const address = typeof content === 'string' ? URL.parse(content) : null
  if (!address || !isOwnAddress(address))
    throw new WechatIlinkError('BAD_RESPONSE', 'iLink returned an invalid QR URL.')
  return address.href
}

/** `label` names the address for whoever reads the error. */
export function requireTencentMediaUrl(text: string, label: string): URL {
  const address = URL.parse(text)
  if (address && isOwnAddress(address)) return address
  throw new WechatIlinkError('PROTOCOL_ERROR', `${label} must be a Tencent HTTPS address.`)
}

const isOwnAddress = ({ protocol, username, password, hostname }: URL): boolean =>
  protocol === 'https:' && !username && !password && (hostname === DOMAIN || hostname.endsWith(`.${DOMAIN}`))
