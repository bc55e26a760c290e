import { isNamedHost, namesPort } from '@marnu/maker-shared/ghosts/hosts'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import { MAX_LOGIN_ADDRESS_CHARS } from './limits'

/** Whether a program may lead the user there to sign in: to a service that the plug-in has named, and plainly so. */
export function isLoginAddress({ network }: Pick<GhostManifest, 'network'>, address: unknown): address is string {
  if (typeof address !== 'string' || address.length > MAX_LOGIN_ADDRESS_CHARS) return false
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not be there
  if (/[\x00-\x20\x7f\\]/.test(address) || !URL.canParse(address) || namesPort(address)) return false
  const { protocol, username, password, hash, hostname, port, origin } = new URL(address)
  if (protocol !== 'https:' || username || password || hash || port) return false
  const isPublicName = /^[a-z\d.-]+$/.test(hostname) && hostname.includes('.') && !/^[\d.]+$/.test(hostname)
  if (!isPublicName || hostname.endsWith('.localhost')) return false
  const isOfSecret = network?.secrets?.some(({ oauth }) => oauth && URL.parse(oauth.authorizeUrl)?.origin === origin)
  return isOfSecret === true || isNamedHost(hostname, network?.hosts)
}
