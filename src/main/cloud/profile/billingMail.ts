const FIELDS = new Set(['subject', 'body'])

/** Whether a link from the billing pages may go to the mail program: it writes to the billing support and to nobody else. */
export function isAllowedBillingMailto(link: unknown, supportAddress: string | null): link is string {
  if (typeof link !== 'string' || !supportAddress || !URL.canParse(link)) return false
  const { protocol, pathname, username, password, host, hash, searchParams } = new URL(link)
  if (protocol !== 'mailto:' || username || password || host || hash) return false
  const names = [...searchParams.keys()]
  if (names.some((name) => !FIELDS.has(name)) || new Set(names).size < names.length) return false
  // A line feed in it would begin another header.
  if (/\p{Cc}/u.test(searchParams.get('subject') ?? '')) return false
  try {
    return decodeURIComponent(pathname).toLowerCase() === supportAddress.toLowerCase()
  } catch {
    return false // no text in percent signs
  }
}
