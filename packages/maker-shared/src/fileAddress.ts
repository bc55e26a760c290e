const scheme = 'tovra-file://'

/** How messages name a file of this computer where an address is wanted. */
export const fileAddress = (path: string): string => scheme + encodeURIComponent(path)

/** The path behind such an address, or undefined for any other. */
export function pathOfFileAddress(address: string): string | undefined {
  if (!address.startsWith(scheme)) return undefined
  try {
    const path = decodeURIComponent(address.slice(scheme.length))
    return isAbsolutePath(path) && !path.includes('\0') ? path : undefined
  } catch {
    return undefined
  }
}

const isAbsolutePath = (path: string) => /^(?:\/|[a-z]:[\\/]|\\\\)/i.test(path)
