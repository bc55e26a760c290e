/** Where a held back page says what has happened. No request to it leaves the browser. */
export const HELD_BACK_ORIGIN = 'https://held-back.marnu.invalid'

export const heldBackAddress = (url: string): string => `${HELD_BACK_ORIGIN}/?address=${encodeURIComponent(url)}`

/** The address that was held back; nothing for other pages, and where somebody has made up such a page's address. */
export function addressHeldBack(pageUrl: string): URL | undefined {
  if (!pageUrl.startsWith(`${HELD_BACK_ORIGIN}/`)) return undefined
  const address = new URL(pageUrl).searchParams.get('address') ?? ''
  return /^https?:/i.test(address) && URL.canParse(address) ? new URL(address) : undefined
}
