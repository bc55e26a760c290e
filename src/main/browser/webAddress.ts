/** What pages of foreign sites may be: nothing on this computer's disk, and nothing of the browser's own. */
export function webAddressOf(text: string): string {
  const typed = text.trim()
  if (!typed || typed === 'about:blank') return 'about:blank'
  const isLocal = /^(localhost|127\.0\.0\.1|\[::1\])(?=[:/]|$)/i.test(typed)
  const address = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(typed) ? typed : `${isLocal ? 'http' : 'https'}://${typed}`
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error(`This is no web address: ${typed.slice(0, 200)}`)
  return url.href
}
