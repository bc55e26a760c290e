import { parseUrl } from '@marnu/model-providers/addresses'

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

const ADDRESS = /https?:\/\/[^\s"'<>\\]+/g
/** In a network, with its port. */
const NUMBER_OF_COMPUTER = /\b\d{1,3}(?:\.\d{1,3}){3}(?::\d{1,5})?\b/g

/** The same without where a provider is reached: at all addresses that stand in `routes`, and by their names alone. */
export function withoutAddresses(text: string, routes: string): string {
  const known = [...routes.matchAll(ADDRESS)].flatMap(([address]) => parseUrl(address) ?? [])
  const names = [...new Set(known.flatMap(({ host, hostname }) => [host, hostname]))]
  const hidden = text.replace(ADDRESS, (address) => (names.some((name) => address.includes(name)) ? '…' : address))
  return names.reduce((rest, name) => rest.replaceAll(name, '…'), hidden).replace(NUMBER_OF_COMPUTER, '…')
}
