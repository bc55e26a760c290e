/** Begins the fragment with which the page of a captcha tells its end. */
const CALLBACK = '#marnu-captcha:'
const MAX_TOKEN = 16_384

export type CaptchaResult =
  { readonly status: 'ok'; readonly token: string } | { readonly status: 'err'; readonly code: string }

/** Whether both addresses are those of one page, whatever they hand to it. */
export function isSamePage(address: string, other: string): boolean {
  const [one, two] = [urlOf(address), urlOf(other)]
  return one !== undefined && two !== undefined && one.origin === two.origin && one.pathname === two.pathname
}

/** What the page has come to; null while the user is still at it. */
export function parseCaptchaCallback(address: string, expected: string): CaptchaResult | null {
  const { hash = '' } = urlOf(address) ?? {}
  if (!hash.startsWith(CALLBACK) || !isSamePage(address, expected)) return null
  const [, kind, value = ''] = /^(ok|err)\.(.*)$/s.exec(hash.slice(CALLBACK.length)) ?? []
  if (kind === 'err') return { status: 'err', code: /^[\w-]{1,64}$/.test(value) ? value : 'unknown' }
  if (kind !== 'ok') return null
  try {
    const token = decodeURIComponent(value)
    return token && token.length <= MAX_TOKEN ? { status: 'ok', token } : null
  } catch {
    return null
  }
}

const urlOf = (address: string): URL | undefined => (URL.canParse(address) ? new URL(address) : undefined)
