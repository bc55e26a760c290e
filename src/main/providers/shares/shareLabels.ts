const MAX_LABEL_CHARS = 256
/** "OpenAI (2)" is the second one of its name. */
const COPY_SUFFIX = / \(\d{1,3}\)$/
const EMAIL_LIKE = /(?<![\w.%+-])[\w.%+-]{1,64}@[\w.-]{1,255}/g
const EMPTY_BRACKETS = /[([{<]\s*[)\]}>]/g
const DOUBLE_SEPARATOR = / ?[·•|](?= ?[·•|])/g
const EDGE_SEPARATORS = /^[\s·•|]+|(?<![\s·•|])[\s·•|]+$/g
/** As it is made for a login: the service, and whose it is. */
const GENERATED_ACCOUNT_NAME = /^[^·]{1,64} · [^·]{0,128}(?:@|\baccount\b)/i

/** A provider's name as strangers may read it: without whose account it is. */
export function scrubProviderShareLabel(
  label: string,
  identities: readonly (string | undefined)[] = [],
  fallback = 'Provider',
): string {
  const whole = label.slice(0, MAX_LABEL_CHARS)
  const [suffix = ''] = COPY_SUFFIX.exec(whole) ?? []
  const name = whole.slice(0, whole.length - suffix.length)
  const known = identities.filter((identity) => identity?.trim())
  const anonymous = known.reduce<string>((text, identity = '') => text.split(identity).join(' '), name)
  const bare = anonymous
    .replace(EMAIL_LIKE, ' ')
    .replace(EMPTY_BRACKETS, ' ')
    .replace(/\s+/g, ' ')
    .replace(DOUBLE_SEPARATOR, '')
    .replace(EDGE_SEPARATORS, '')
  const isOfAccount = known.length > 0 || GENERATED_ACCOUNT_NAME.test(name)
  const short = isOfAccount ? (bare.split('·', 1)[0] ?? '') : bare
  const shown = short.replace(EDGE_SEPARATORS, '').replace(/\s+/g, ' ').trim()
  return shown ? shown + suffix : fallback
}

/** By which services name accounts in what they refuse. */
const ACCOUNT_ID = /\b(?:org|proj|user|acct|team|ws)[-_][\w-]{6,100}/g

/** A text of the provider without whose account it is. */
export const withoutIdentities = (text: string): string => text.replace(EMAIL_LIKE, '…').replace(ACCOUNT_ID, '…')
