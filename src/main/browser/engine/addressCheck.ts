import { isIPv4 } from 'node:net'

/** Where a navigation wants to go. */
export interface Destination {
  readonly url: string
  readonly isMainFrame: boolean
}

/** Why a page may not go there; nothing when it may. */
export type CheckAddress = (destination: Destination) => Promise<string | undefined>

const LOADABLE = new Set(['http:', 'https:', 'about:', 'data:', 'blob:', 'chrome-error:'])

/** Every document that a page loads passes here, be it by a link, a redirect or a frame. */
export const checkAddress: CheckAddress = async ({ url }) => {
  if (!URL.canParse(url)) return 'This is no address.'
  const { protocol, hostname } = new URL(url)
  if (!LOADABLE.has(protocol)) return `Pages may not go to "${protocol}" addresses.`
  // There clouds give their servers' keys away.
  if (isIPv4(hostname) && hostname.startsWith('169.254.')) return `Pages may not go to ${hostname}.`
  return undefined
}
