/*
 * Reads the driver's releases from the GitHub API and tells which one suits this computer.
 * `fetchLatestRelease` goes through the listed pages, drops what is skipped or lacks a matching
 * archive, and lets `pickLatestCuaDriverRelease` choose among the rest. Raw entries pass through
 * `readRelease`, which turns foreign or malformed ones into undefined instead of failing. The
 * wanted archive name is built from version, platform and processor, and has to equal a published
 * name exactly.
 */
import os from 'node:os'
import { isRecord, parseJson } from '@marnu/maker-shared/records'
import semver from 'semver'
import { timeLimit } from '../../foundation/timeLimit'
import { ComputerDriverError } from '../types'

export const REPOSITORY = 'trycua/cua'
const TAG_PREFIX = 'cua-driver-rs-v'
const API = `https://api.github.com/repos/${REPOSITORY}`
const HEADERS = {
  accept: 'application/vnd.github+json',
  'user-agent': 'Marnu-Desktop',
  'x-github-api-version': '2022-11-28',
}
const READ_TIMEOUT_MS = 30_000
/** Other products' releases stand between the driver's. */
const MAX_PAGES = 3

export interface ReleaseAsset {
  readonly name: string
  readonly size: number
}

export interface DriverRelease {
  readonly version: string
  readonly assets: readonly ReleaseAsset[]
}

export const tagOf = (version: string): string => `${TAG_PREFIX}${version}`

function readRelease(release: unknown): DriverRelease | undefined {
  if (!isRecord(release) || typeof release.tag_name !== 'string' || !release.tag_name.startsWith(TAG_PREFIX)) {
    return undefined
  }
  // `cua-driver-rs-v1.4.0` gives `1.4.0`; a tag whose rest is no semantic version is passed over.
  const version = semver.valid(release.tag_name.slice(TAG_PREFIX.length))
  if (!version) return undefined
  const assets = (Array.isArray(release.assets) ? release.assets : []).flatMap((asset): ReleaseAsset[] => {
    const { name, size } = isRecord(asset) ? asset : {}
    return typeof name === 'string' && typeof size === 'number' ? [{ name, size }] : []
  })
  return { version, assets }
}

/** The newest of them; of the same version the one that is listed first. */
export function pickLatestCuaDriverRelease(releases: readonly unknown[]): DriverRelease | null {
  let latest: DriverRelease | null = null
  for (const one of releases) {
    const release = readRelease(one)
    // Compared as versions, not as text: 1.10.0 beats 1.9.0. The strict comparison keeps the
    // earlier of two equal ones.
    if (release && (!latest || semver.gt(release.version, latest.version))) latest = release
  }
  return latest
}

type Architecture = 'x64' | 'arm64'

const ARCHITECTURES: Readonly<Record<string, Architecture>> = {
  x64: 'x64',
  x86_64: 'x64',
  'x86-64': 'x64',
  amd64: 'x64',
  arm64: 'arm64',
  aarch64: 'arm64',
}

/** What the computer is, not what its Node was built for: that one may run translated. */
export function resolveCuaDriverHostArch(
  platform: NodeJS.Platform = process.platform,
  machine: string = os.machine(),
  { env = process.env, builtFor = process.arch as string } = {},
): Architecture | null {
  const read = (name = '') => ARCHITECTURES[name.trim().toLowerCase()]
  const known = read(machine)
  if (known) return known
  // A machine that is named but not in the table, such as `riscv64`, ends here: falling back to
  // Node's own architecture could pick an archive that doesn't run on it.
  if (machine && machine !== 'unknown') return null
  // Reached only without a usable machine name: on Windows `AMD64` from the environment gives
  // `x64`, otherwise the architecture Node was built for decides.
  return (platform === 'win32' ? read(env.PROCESSOR_ARCHITECTURE) : undefined) ?? read(builtFor) ?? null
}

export function getCuaDriverReleaseAssetName(
  version: string,
  platform: NodeJS.Platform = process.platform,
  machine: string = os.machine(),
): string | null {
  const name = `cua-driver-rs-${version}`
  // macOS has one archive for both processors, so the architecture isn't looked up there.
  if (platform === 'darwin') return `${name}-darwin-universal.tar.gz`
  const arch = resolveCuaDriverHostArch(platform, machine)
  if (!arch) return null
  // The table's `x64` is written `x86_64` in archive names, while `arm64` stays: 1.4.0 gives
  // `cua-driver-rs-1.4.0-linux-arm64-binary.tar.gz`.
  if (platform === 'linux') return `${name}-linux-${arch === 'x64' ? 'x86_64' : arch}-binary.tar.gz`
  return platform === 'win32' ? `${name}-windows-${arch === 'x64' ? 'x86_64' : arch}.zip` : null
}

export function isInstallable({ version, assets }: DriverRelease): boolean {
  const wanted = getCuaDriverReleaseAssetName(version)
  return wanted !== null && assets.some(({ name }) => name === wanted)
}

async function ask(fetch: typeof globalThis.fetch, path: string): Promise<unknown> {
  const response = await fetch(`${API}/${path}`, { headers: HEADERS, signal: timeLimit(READ_TIMEOUT_MS) })
  const text = await response.text()
  if (!response.ok) throw new ComputerDriverError(`the driver's releases could not be read (HTTP ${response.status})`)
  return parseJson(text)
}

/** The newest release that this computer can take. */
export async function fetchLatestRelease(
  fetch: typeof globalThis.fetch,
  skipped: ReadonlySet<string> = new Set(),
): Promise<DriverRelease | null> {
  for (let page = 1; page <= MAX_PAGES; page++) {
    const listed = await ask(fetch, `releases?per_page=100&page=${page}`)
    if (!Array.isArray(listed)) throw new ComputerDriverError("the driver's releases could not be read")
    const fitting = listed.filter((one) => {
      const release = readRelease(one)
      return release && !skipped.has(release.version) && isInstallable(release)
    })
    const latest = pickLatestCuaDriverRelease(fitting)
    // The first page with a fitting release decides, and later pages are not asked for. Fewer than
    // 100 entries mean that the list has ended, so null is the answer then; three full pages
    // without a fit also end in null.
    if (latest || listed.length < 100) return latest
  }
  return null
}

export const fetchRelease = async (
  fetch: typeof globalThis.fetch,
  version: string,
): Promise<DriverRelease | undefined> =>
  readRelease(await ask(fetch, `releases/tags/${encodeURIComponent(tagOf(version))}`))
