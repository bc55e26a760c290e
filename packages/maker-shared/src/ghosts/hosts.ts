/** Whether a manifest names the host: itself, or as one below "*.example.org". */
export function isNamedHost(host: string, patterns: readonly string[] = []): boolean {
  const name = host.toLowerCase()
  return patterns.some((pattern) => {
    const named = pattern.toLowerCase()
    return named.startsWith('*.') ? name.endsWith(named.slice(1)) && name.length >= named.length : name === named
  })
}

/** Also the port that everybody takes for this kind of address: no parser keeps it, but it is written there. */
export const namesPort = (url: string): boolean => /^https?:\/\/[^/?#]*:\d*(?:[/?#]|$)/i.test(url)

const MAX_LINK_LENGTH = 2048

/** A web page that a card may lead to. Blanks and control characters could hide where. */
export function isGhostCardLink(url: unknown): url is string {
  if (typeof url !== 'string' || url.length > MAX_LINK_LENGTH) return false
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not be there
  return /^https?:\/\/[^\x00-\x20\x7f]+$/i.test(url) && URL.canParse(url)
}

const ON_THIS_COMPUTER = ['localhost', '127.0.0.1', '[::1]']

/** Whether a plug-in may have a web page opened beside the conversation. */
export function isGhostPreviewUrl(hosts: readonly string[] | undefined, url: unknown): url is string {
  if (typeof url !== 'string' || url.length > MAX_LINK_LENGTH || !URL.canParse(url)) return false
  const { protocol, hostname, username, password } = new URL(url)
  if (username || password) return false
  const isSafe = protocol === 'https:' || (protocol === 'http:' && ON_THIS_COMPUTER.includes(hostname))
  return isSafe && isNamedHost(hostname, hosts)
}
