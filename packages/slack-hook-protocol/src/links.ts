// Links that the relay hands out. Only what passes here is ever opened, in the form that is answered.

const TELEGRAM_HOST = 't.me'
/**
 * Names of 5 to 32 characters that end in "bot", in any case. The anchors refuse a trailing slash
 * or a deeper path.
 */
const TELEGRAM_BOT_PATH = /^\/([a-z]\w{1,28}bot)$/i
/**
 * None of these characters needs escaping in a query, which the canonical check in
 * parseTelegramConnectUrl relies on.
 */
const TELEGRAM_BIND_TOKEN_RE = /^[\w-]{1,64}$/
const X_HOST = 'x.com'
const X_AUTHORIZE_PATH = '/i/oauth2/authorize'
const X_HANDLE = /^\/\w{1,15}$/
/**
 * Both the allowed and the required set: a parameter outside it is refused, and so is a link that
 * lacks one.
 */
const X_AUTHORIZE_REQUIRED_PARAMS = [
  ...['response_type', 'client_id', 'redirect_uri', 'scope', 'state', 'code_challenge', 'code_challenge_method'],
] as const
const MAX_LINK_CHARS = 4096

/**
 * The length is tested first, so an overlong text never gets to the URL parser.
 */
function parse(text: string, invalid: string): URL {
  const url = text.length <= MAX_LINK_CHARS && URL.canParse(text) ? new URL(text) : null
  if (!url) throw new Error(invalid)
  return url
}

/**
 * Needs the raw text beside the parsed URL, because parsing trims blanks and drops a default port,
 * and so hides what was really written.
 */
function checkBase(url: URL, text: string, label: string, host: string): void {
  const refuse = (what: string) => {
    throw new Error(`${label} link ${what}`)
  }
  if (text !== text.trim()) refuse('must not include surrounding whitespace')
  if (url.protocol !== 'https:') refuse('must use HTTPS')
  if (url.hostname !== host) refuse(`host must be exactly ${host}`)
  const [authority = ''] = text.slice(text.indexOf('://') + 3).split(/[/?#]/, 1)
  if (url.port) refuse('must not include a port')
  if (url.username || url.password) refuse('must not include credentials')
  if (authority.toLowerCase() !== host) refuse('must not include credentials or a port')
  // A bare # at the end leaves url.hash empty, so the text itself is searched.
  if (text.includes('#')) refuse('must not include a fragment')
}

function botOf(url: URL): string {
  const name = TELEGRAM_BOT_PATH.exec(url.pathname)?.[1]
  if (!name) throw new Error('Telegram link must name a bot')
  return name
}

export function parseTelegramConnectUrl(text: string): {
  readonly url: string
  readonly botUsername: string
  readonly token: string
} {
  const url = parse(text, 'Invalid Telegram binding URL')
  checkBase(url, text, 'Telegram', TELEGRAM_HOST)
  const botUsername = botOf(url)
  // Repeated keys are listed each time, so two start parameters make two names and fail.
  const names = [...url.searchParams.keys()]
  if (names.length !== 1 || names[0] !== 'start') {
    throw new Error('Telegram binding URL must contain only the start parameter')
  }
  const token = url.searchParams.get('start') ?? ''
  if (!TELEGRAM_BIND_TOKEN_RE.test(token)) throw new Error('Invalid Telegram binding token')
  // Reading the parameter decodes it: "?start=%61b" yields "ab", yet the query differs from
  // "?start=ab" and is refused.
  if (url.search !== `?start=${token}`) throw new Error('Telegram binding URL is not canonical')
  return { url: url.href, botUsername, token }
}

export const telegramBotUrl = (botUsername: string): string => `https://${TELEGRAM_HOST}/${botUsername}`

/**
 * Accepts three forms: a bare bot link, one with startgroup=true, and a binding link, which goes
 * through the stricter parser.
 */
export function validateTelegramExternalUrl(text: string): string {
  const url = parse(text, 'Invalid Telegram URL')
  checkBase(url, text, 'Telegram', TELEGRAM_HOST)
  const bot = telegramBotUrl(botOf(url))
  if (url.search === '?startgroup=true') return `${bot}?startgroup=true`
  if (url.search) return parseTelegramConnectUrl(text).url
  // A lone question mark leaves url.search empty, so only the text gives it away.
  if (text.includes('?')) throw new Error('Telegram link must not include an empty query')
  return bot
}

export function parseXConnectUrl(text: string): { readonly url: string } {
  const url = parse(text, 'Invalid X binding URL')
  checkBase(url, text, 'X', X_HOST)
  if (url.pathname !== X_AUTHORIZE_PATH) throw new Error(`X binding URL path must be exactly ${X_AUTHORIZE_PATH}`)
  const seen = new Set<string>()
  for (const [name, value] of url.searchParams) {
    if (!X_AUTHORIZE_REQUIRED_PARAMS.some((known) => known === name)) {
      throw new Error(`X binding URL contains an unexpected parameter: ${name}`)
    }
    // The later get calls return just the first value, so a repeat has to be refused before they
    // run.
    if (seen.has(name)) throw new Error(`X binding URL repeats parameter: ${name}`)
    if (!value) throw new Error(`X binding URL parameter must not be empty: ${name}`)
    seen.add(name)
  }
  const missing = X_AUTHORIZE_REQUIRED_PARAMS.find((name) => !seen.has(name))
  if (missing) throw new Error(`X binding URL is missing parameter: ${missing}`)
  if (url.searchParams.get('response_type') !== 'code') {
    throw new Error('X binding URL must request the authorization code flow')
  }
  if (url.searchParams.get('code_challenge_method') !== 'S256') {
    throw new Error('X binding URL must use the S256 PKCE challenge')
  }
  return { url: url.href }
}

export const xProfileUrl = (handle: string): string => `https://${X_HOST}/${handle.replace(/^@/, '')}`

export function validateXExternalUrl(text: string): string {
  const url = parse(text, 'Invalid X URL')
  checkBase(url, text, 'X', X_HOST)
  // This comes before the profile checks, which would refuse the path for its slashes and the link
  // for its query.
  if (url.pathname === X_AUTHORIZE_PATH) return parseXConnectUrl(text).url
  if (url.pathname.includes('%')) throw new Error('X handle must not be encoded')
  if (!X_HANDLE.test(url.pathname)) throw new Error('X link must name an account')
  if (url.search || text.includes('?')) throw new Error('X profile link must not include a query')
  // The answer is rebuilt from the handle, so the host is in lower case however it was written.
  return xProfileUrl(url.pathname.slice(1))
}

/** Slack's own pages alone: on which the user agrees, or installs the app. */
export function validateSlackExternalUrl(text: string): string {
  const url = parse(text, 'Invalid Slack URL')
  // The leading dot matters: "app.slack.com" passes, while "notslack.com" doesn't.
  const isSlack = url.hostname === 'slack.com' || url.hostname.endsWith('.slack.com')
  if (url.protocol !== 'https:' || !isSlack || url.port || url.username || url.password) {
    throw new Error('Slack link must lead to a page of Slack')
  }
  return url.href
}
