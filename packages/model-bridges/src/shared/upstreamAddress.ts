import { withoutTrailingSlashes } from '@marnu/model-providers/addresses'

const MAX_PATH_LENGTH = 2048

export interface JoinOptions {
  /** The message for a path that is refused. */
  readonly invalidPath: string
  /** A path in "/v1" drops the "/v1" at the end of the base. */
  readonly sharesVersion?: boolean
  /** Characters that the path may have, when that is less than printable ASCII. */
  readonly allowed?: RegExp
}

/** Appends a request path, with or without a query, to the base address of an upstream. */
export function joinUpstreamAddress(base: string, path: string, options: JoinOptions): string {
  const address = parseBase(base)
  const target = path.startsWith('/') ? path : `/${path}`
  if (!isSafePath(target) || options.allowed?.test(target) === false) throw new Error(options.invalidPath)
  const cut = target.indexOf('?')
  const pathname = cut < 0 ? target : target.slice(0, cut)
  const query = cut < 0 ? '' : target.slice(cut + 1)

  let root = withoutTrailingSlashes(address.pathname)
  if (options.sharesVersion && /^\/v1(\/|$)/.test(pathname)) root = root.replace(/\/v1$/, '')
  address.pathname = root + pathname
  address.search = [address.search.slice(1), query].filter(Boolean).join('&')
  address.hash = ''
  return address.href
}

function parseBase(base: string): URL {
  const address = URL.canParse(base) ? new URL(base) : undefined
  if (!address || !/^https?:$/.test(address.protocol) || address.username || address.password) {
    throw new Error('invalid upstream base URL')
  }
  return address
}

function isSafePath(target: string): boolean {
  const pathname = target.split('?', 1)[0] ?? ''
  return (
    target.length <= MAX_PATH_LENGTH &&
    !target.startsWith('//') &&
    /^[\x21-\x7e]+$/.test(target) &&
    !/[\\#]/.test(target) &&
    !/%(?![0-9a-f]{2})/i.test(target) &&
    !/%(2f|5c)/i.test(pathname) &&
    !pathname.split('/').some((segment) => /^\.{1,2}$/.test(segment.replace(/%2e/gi, '.')))
  )
}
