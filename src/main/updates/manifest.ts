import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import semver from 'semver'
import { MAX_PACKAGE_BYTES } from './limits'

/** A version as its maker publishes it. */
export interface PublishedVersion {
  readonly version: string
  /** Where its package lies. */
  readonly address: string
  readonly fileName: string
  readonly sha256: string
  readonly size: number
}

export const platformKey = (platform: string = process.platform, arch: string = process.arch): string =>
  `${platform}-${arch}`

/** Null for what is no version of the app. */
export const parseAppUpdateVersion = (value: unknown): string | null =>
  typeof value === 'string' && value.length <= 64 ? semver.valid(value) : null

export const isNewer = (version: string, than: string): boolean => semver.gt(version, than)

/** Below the base address. The time keeps what lies in between from answering with an old one. */
export function addressOf(base: string, place: string, now: number): string {
  const address = new URL(place, withSlash(base))
  address.searchParams.set('t', String(now))
  return address.href
}

export const manifestPlace = (key: string, isBeta: boolean): string => `manifest-${key}${isBeta ? '-beta' : ''}.json`

/** Whatever a server tells: nothing is fetched from elsewhere. */
export function isBelow(base: string, address: string): boolean {
  const root = withSlash(base)
  return URL.parse(address)?.href.startsWith(new URL(root).href) ?? false
}

/** Null for a manifest that names no package which could be told from another one. */
export function readManifest(text: string, base: string, platform: string): PublishedVersion | null {
  const app = parseJsonRecord(text)?.app
  if (!isRecord(app) || !isRecord(app.installer)) return null
  const version = parseAppUpdateVersion(app.version)
  const { file, sha256, size } = app.installer
  if (!version || typeof file !== 'string' || !isDigest(sha256) || !isSize(size)) return null
  // Its name becomes one on this disk.
  const fileName = file.slice(file.lastIndexOf('/') + 1)
  if (!/^\w[\w.+~-]{0,127}$/.test(fileName) || (platform === 'linux' && !fileName.endsWith('.deb'))) return null
  const address = URL.parse(file, withSlash(base))?.href
  if (!address || !isBelow(base, address)) return null
  return { version, address, fileName, sha256: sha256.toLowerCase(), size }
}

/** Whether a test version is published that this computer can take. Only on Linux its package is looked at. */
export function isUsableBetaManifest(text: string, platform: string): boolean {
  const app = parseJsonRecord(text)?.app
  if (!isRecord(app) || !parseAppUpdateVersion(app.version)) return false
  if (platform !== 'linux') return true
  const { file, sha256, size } = isRecord(app.installer) ? app.installer : {}
  return typeof file === 'string' && file.endsWith('.deb') && isDigest(sha256) && isSize(size)
}

const withSlash = (base: string) => (base.endsWith('/') ? base : `${base}/`)
const isDigest = (value: unknown): value is string => typeof value === 'string' && /^[\da-f]{64}$/i.test(value)
const isSize = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 && value <= MAX_PACKAGE_BYTES
