/** The first two bytes of an address. */
export type Ipv4Prefix = { readonly a: number; readonly b: number } | { readonly unprovable: true }

/** A number in one of the notations that addresses may have: decimal, octal with a leading zero, hexadecimal. */
function parseNumericHostComponent(text: string): number | undefined {
  if (/^0x[\da-f]*$/i.test(text)) return Number.parseInt(text.slice(2) || '0', 16)
  if (/^0[0-7]*$/.test(text)) return Number.parseInt(text, 8)
  return /^[1-9]\d*$/.test(text) ? Number(text) : undefined
}

/** How a numeric host begins, read like the classic parser of addresses does; nothing for a name. */
export function fetchHostIpv4Prefix(host: string): Ipv4Prefix | undefined {
  const mapped = /^\[(?:0*:)*:?(?:ffff:)?(?:(\d+\.\d+\.\d+\.\d+)|([\da-f]{1,4}):([\da-f]{1,4}))\]$/i.exec(host)
  if (mapped?.[1]) return fetchHostIpv4Prefix(mapped[1])
  if (mapped?.[2]) {
    const high = Number.parseInt(mapped[2], 16)
    return { a: high >> 8, b: high & 255 }
  }
  // Curl chooses from braces and brackets itself.
  if (/[{}]|.\[/.test(host)) return { unprovable: true }
  const parts = host.replace(/\.$/, '').split('.')
  if (parts.length > 4 || !parts.every((part) => /^(?:0x[\da-f]*|\d+)$/i.test(part))) return undefined
  const values = parts.map(parseNumericHostComponent)
  const [first, second] = values
  if (first === undefined || values.includes(undefined)) return { unprovable: true }
  // The last part holds all the bytes that no other part names.
  if (parts.length === 1)
    return first > 0xffffffff ? { unprovable: true } : { a: first >>> 24, b: (first >>> 16) & 255 }
  if (first > 255 || second === undefined) return { unprovable: true }
  return { a: first, b: parts.length === 2 ? (second >>> 16) & 255 : second & 255 }
}

/** The host of a web address, or of one that is written without its scheme; what follows the address doesn't matter. */
function fetchHostOf(address: string): string {
  const rest = address.replace(/^(?:[a-z][\w+.-]*:(?=\/))?\/*/i, '')
  const authority = /^[^/?#\\\s'"`)>,;]*/.exec(rest)?.[0] ?? ''
  const host = authority.slice(authority.lastIndexOf('@') + 1)
  return (/^\[[^\]]*\]/.exec(host)?.[0] ?? host.replace(/:\d*$/, '')).toLowerCase()
}

/** The address as it is written, and as it is after each decoding. */
function variantsOf(address: string): readonly string[] {
  const variants = [address]
  for (let round = 0; round < 3; round++) {
    const last = variants.at(-1) ?? ''
    const decoded = last.replace(/%([0-7][\da-f])/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    if (decoded === last) break
    variants.push(decoded)
  }
  return variants
}

/** Whether an address leads to the service that hands out the credentials of a computer in the cloud. */
export const isCloudMetadataFetchTarget = (address: string): boolean =>
  variantsOf(address).some((variant) => {
    const host = fetchHostOf(variant).replace(/\.$/, '')
    const prefix = fetchHostIpv4Prefix(host)
    const isLinkLocal = prefix !== undefined && 'a' in prefix && prefix.a === 169 && prefix.b === 254
    return isLinkLocal || host.endsWith('.internal') || /^\[fd00:ec2:/.test(host)
  })

/** Whether an address leads to this computer or its network, by what is written alone. */
function isInternalFetchHostForm(address: string): boolean {
  const host = fetchHostOf(address).replace(/\.$/, '')
  if (/^(?:localhost|.*\.localhost|.*\.internal|::1|\[.*\])$/.test(host)) return true
  const prefix = fetchHostIpv4Prefix(host)
  if (!prefix) return false
  if ('unprovable' in prefix) return true
  const { a, b } = prefix
  return [0, 10, 127].includes(a) || (a === 169 && b === 254) || (a === 172 && b >> 4 === 1) || (a === 192 && b === 168)
}

/** Whether it leads to this very computer, where servers under development run. */
function isLoopbackFetchHostForm(address: string): boolean {
  const host = fetchHostOf(address)
  const prefix = fetchHostIpv4Prefix(host)
  return (
    /^(?:localhost|.*\.localhost|\[::1?\])$/.test(host) ||
    (!!prefix && 'a' in prefix && (prefix.a === 127 || prefix.a === 0))
  )
}

/** What answers there is meant for this computer alone, as the keys of a cloud machine are. */
export const isWithinOwnNetwork = (address: string): boolean =>
  isCloudMetadataFetchTarget(address) || (isInternalFetchHostForm(address) && !isLoopbackFetchHostForm(address))
