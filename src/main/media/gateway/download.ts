import { BlockList, isIP } from 'node:net'
import { parseProviderUrl } from '@marnu/model-providers/addresses'
import { timeLimit } from '../../foundation/timeLimit'
import { MediaDownloadError } from './failures'
import { readBoundedResponse } from './invocations/answers'
import { DOWNLOAD_TIMEOUT_MS, MAX_MEDIUM_BYTES } from './limits'

export interface DownloadOptions {
  readonly fetch: typeof globalThis.fetch
  /** The address of the service that has named the file. */
  readonly baseUrl: string
  readonly signal: AbortSignal
}

const MAX_REDIRECTS = 3

/**
 * The bytes of a file that an answer names. Services keep what they make with others, so that its host can be any on the
 * open network; it gets neither key nor words. An address within the user's own network is never asked.
 */
export async function downloadMedium(address: string, options: DownloadOptions): Promise<Buffer> {
  const signal = AbortSignal.any([options.signal, timeLimit(DOWNLOAD_TIMEOUT_MS)])
  let wanted = address
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (!isFetchable(wanted, options.baseUrl)) {
      throw new MediaDownloadError('MEDIA_ADDRESS_REFUSED', '媒体结果的下载地址不可信')
    }
    const response = await options.fetch(wanted, { redirect: 'manual', signal })
    const { status, headers, body } = response
    if (status >= 200 && status < 300) return readBoundedResponse(response, MAX_MEDIUM_BYTES)
    await body?.cancel()
    const location = headers.get('location')
    if (status < 300 || status >= 400 || !location) {
      const isGone = status >= 400 && status < 500 && status !== 408 && status !== 429
      const code = isGone ? 'MEDIA_GONE' : 'MEDIA_DOWNLOAD_FAILED'
      throw new MediaDownloadError(code, `媒体结果下载失败 (HTTP ${status})`)
    }
    wanted = URL.canParse(location, wanted) ? new URL(location, wanted).href : location
  }
  throw new MediaDownloadError('MEDIA_DOWNLOAD_FAILED', '媒体结果下载重定向过多')
}

const OWN_NETWORKS = new BlockList()
for (const [network, bits] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['224.0.0.0', 3],
] as const) {
  OWN_NETWORKS.addSubnet(network, bits)
}
for (const [network, bits] of [
  ['::', 127],
  ['fc00::', 7],
  ['fe80::', 10],
  ['ff00::', 8],
] as const) {
  OWN_NETWORKS.addSubnet(network, bits, 'ipv6')
}

/** Only a gateway on this computer may name files here, and only at its own address. */
function isFetchable(address: string, baseUrl: string): boolean {
  const url = parseProviderUrl(address)
  if (!url) return false
  if (url.origin === new URL(baseUrl).origin) return true
  const host = url.hostname.replace(/^\[|\]$/g, '').replace(/\.$/, '')
  const version = isIP(host)
  if (url.protocol !== 'https:') return false
  if (version) return !OWN_NETWORKS.check(host, version === 6 ? 'ipv6' : 'ipv4')
  return host.includes('.') && !/\.(?:localhost|local|internal|home\.arpa|lan)$/i.test(host)
}
