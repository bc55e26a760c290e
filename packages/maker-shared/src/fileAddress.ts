const scheme = 'tovra-file://'

/** How messages name a file of this computer where an address is wanted. */
export const fileAddress = (path: string): string => `${scheme}file?path=${encodeURIComponent(path)}`

/** The path behind such an address, or undefined for any other. Older ones are the scheme and the path alone. */
export function pathOfFileAddress(address: string): string | undefined {
  if (!address.startsWith(scheme)) return undefined
  const rest = address.slice(scheme.length)
  try {
    const path = /[?&]path=([^&#]*)/.exec(rest)?.[1] ?? rest
    const decoded = decodeURIComponent(path)
    return isAbsolutePath(decoded) && !decoded.includes('\0') ? decoded : undefined
  } catch {
    return undefined
  }
}

const isAbsolutePath = (path: string) => /^(?:\/|[a-z]:[\\/]|\\\\)/i.test(path)
