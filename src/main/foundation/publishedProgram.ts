/*
 * Finds a command-line program on the computer, or installs a published release of it into the
 * app's folder. `createProgram` ties both to one set of options: `find` falls back on the
 * installation that `current.json` names, and `install` downloads an archive, unpacks it into a
 * new folder and only then rewrites that record, so an attempt that fails earlier leaves the
 * previous one in force. `readReleases` turns GitHub's answer into releases whose assets have the
 * shape that `findRelease` must return.
 */
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { findProgram, isProgram } from '@marnu/host-files/findProgram'
import { isWithin } from '@marnu/host-files/places'
import { isRecord, parseJson, parseJsonRecord } from '@marnu/maker-shared/records'
import { download, isHttpsAt } from './download'
import { timeLimit } from './timeLimit'

const LIST_TIMEOUT_MS = 30_000
const UNPACK_TIMEOUT_MS = 10 * 60_000
const MAX_PROGRAM_BYTES = 8 * 1024 ** 3
const MAX_WALK_DEPTH = 4

/** An archive of a program, as the maker's list of releases has it. */
export interface ProgramRelease {
  readonly version: string
  readonly name: string
  readonly address: string
  readonly size: number
  readonly sha256: string
}

export interface ProgramOptions {
  /** Where the app installs it. */
  readonly folder: string
  readonly command: string
  /** Where the user's own one lies when it is not on the path. */
  readonly usualPlaces: readonly string[]
  readonly environment: () => Promise<NodeJS.ProcessEnv>
  readonly fetch: typeof globalThis.fetch
  readonly isAllowed: (address: string) => boolean
  /** The newest one for this computer; throws a `ProgramUnavailableError` when there is none. */
  readonly findRelease: (signal: AbortSignal) => Promise<ProgramRelease>
}

export interface FoundProgram {
  readonly path: string
  /** Known of those that the app has installed. */
  readonly version?: string
}

export interface Program {
  find(): Promise<FoundProgram | undefined>
  install(signal: AbortSignal): Promise<void>
  /** From 0 to 100 while it is being installed. */
  installPercent(): number | undefined
}

export class ProgramUnavailableError extends Error {
  readonly code: 'unsupported' | 'release-unavailable'
  constructor(code: 'unsupported' | 'release-unavailable') {
    super(code === 'unsupported' ? 'there is no program for this computer' : 'no release can be verified')
    this.code = code
  }
}

/** The user's own installation comes first: they know it from the terminal, and keep it up to date. */
export function createProgram(options: ProgramOptions): Program {
  const { folder, usualPlaces, environment, fetch, isAllowed, findRelease } = options
  const command = process.platform === 'win32' ? `${options.command}.exe` : options.command
  const current = path.join(folder, 'current.json')
  let installPercent: number | undefined

  // Carries no version, and asks for the environment again at each call, so a changed path counts
  // without a restart of this object.
  async function findOwn(): Promise<FoundProgram | undefined> {
    const found = await findProgram(command, await environment(), usualPlaces)
    return found ? { path: found } : undefined
  }

  // A missing or incomplete record, or one whose program is gone, counts as not installed.
  // `binary` is relative to the folder; a value such as `../tool` resolves to a place outside it,
  // which is why `isWithin` is asked.
  async function findInstalled(): Promise<FoundProgram | undefined> {
    const record = fs.existsSync(current) ? parseJsonRecord(fs.readFileSync(current, 'utf8')) : undefined
    const { binary, version } = record ?? {}
    if (typeof binary !== 'string' || typeof version !== 'string') return undefined
    const program = path.resolve(folder, binary)
    return isWithin(folder, program) && (await isProgram(program)) ? { path: program, version } : undefined
  }

  async function install(signal: AbortSignal): Promise<void> {
    const release = await findRelease(signal)
    const archive = path.join(folder, release.name)
    fs.mkdirSync(folder, { recursive: true })
    const onProgress = (bytes: number) => {
      // Ends at 99, because unpacking is still to come when the last byte is in. 50 of 200 bytes
      // give floor(24.75) = 24.
      installPercent = Math.floor((bytes / release.size) * 99)
    }
    await download({ ...release, isAllowed, file: archive }, { fetch, signal, onProgress })
    // A version may hold characters that do not belong in a folder name: `v1/2` becomes `v1_2-`
    // and eight random hex digits. The random end lets the same version be installed again beside
    // the copy that the record still names.
    const target = `${release.version.replace(/[^\w.-]/g, '_')}-${randomUUID().slice(0, 8)}`
    const unpacked = path.join(folder, target)
    try {
      fs.mkdirSync(unpacked)
      await unpack(archive, unpacked, signal)
      const program = findFile(unpacked, command)
      if (!program) throw new Error(`there is no ${command} in ${release.name}`)
      if (process.platform !== 'win32') fs.chmodSync(program, 0o755)
      // Must be relative to the same folder that `findInstalled` resolves it against.
      const record = { binary: path.relative(folder, program), version: release.version }
      atomicWriteFileSync(current, JSON.stringify(record))
    } catch (error) {
      fs.rmSync(unpacked, { recursive: true, force: true })
      throw error
    } finally {
      fs.rmSync(archive, { force: true })
    }
    // Reached only after the new record is written, so the earlier version is not deleted before
    // its successor can be found.
    removeOthers(folder, [target, path.basename(current)])
  }

  return {
    find: async () => (await findOwn()) ?? findInstalled(),
    async install(signal) {
      // Set before the release is looked up, so that a running installation shows from the start.
      // It is cleared after a failure too: undefined means that none is running.
      installPercent = 0
      try {
        await install(signal)
      } finally {
        installPercent = undefined
      }
    },
    installPercent: () => installPercent,
  }
}

/** The archive was verified, so the system's own tool may do it; on Windows that one also reads zip files. */
async function unpack(archive: string, folder: string, signal: AbortSignal): Promise<void> {
  const isWindows = process.platform === 'win32'
  // The full path matters on Windows: another `tar` on the path, such as GNU's, does not read zip
  // files.
  const tar = isWindows ? path.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'tar.exe') : 'tar'
  const how = isWindows ? ['-xf'] : archive.endsWith('.zst') ? ['--zstd', '-xf'] : ['-xzf']
  // An abort or the ten-minute limit ends the tool and rejects, upon which `install` removes the
  // half-filled folder.
  const options = { signal, timeout: UNPACK_TIMEOUT_MS, windowsHide: true }
  await promisify(execFile)(tar, [...how, archive, '-C', folder], options)
}

/**
 * Looks at a folder's own files before it descends, and at most four levels below the start:
 * `a/b/c/d/tool` is found, `a/b/c/d/e/tool` is not. Symbolic links are neither taken as the
 * program nor followed, as they count as neither file nor directory here.
 */
function findFile(folder: string, name: string, depth = MAX_WALK_DEPTH): string | undefined {
  const entries = fs.readdirSync(folder, { withFileTypes: true })
  if (entries.some((entry) => entry.isFile() && entry.name === name)) return path.join(folder, name)
  if (!depth) return undefined
  for (const entry of entries) {
    if (!entry.isDirectory() || entry.name.startsWith('.')) continue
    const found = findFile(path.join(folder, entry.name), name, depth - 1)
    if (found) return found
  }
  return undefined
}

/** Earlier versions, and what broken installations have left. A program that still runs keeps its files on Windows. */
function removeOthers(folder: string, kept: readonly string[]): void {
  for (const name of fs.readdirSync(folder)) {
    // Spares other `.json` files as well, not just the record.
    if (kept.includes(name) || name.endsWith('.json')) continue
    try {
      fs.rmSync(path.join(folder, name), { recursive: true, force: true })
    } catch {
      // The next installation tries again.
    }
  }
}

export interface ListedRelease {
  readonly tag: string
  readonly isDraft: boolean
  /** Only those whose bytes can be checked. */
  readonly assets: readonly ProgramRelease[]
}

/** What a project on GitHub has published. */
export async function readReleases(
  address: string,
  fetch: typeof globalThis.fetch,
  signal: AbortSignal,
): Promise<readonly ListedRelease[]> {
  // A redirect makes the call fail instead of being followed. The joined signal also covers the
  // reading of the body further down.
  const response = await fetch(address, {
    redirect: 'error',
    signal: AbortSignal.any([signal, timeLimit(LIST_TIMEOUT_MS)]),
    headers: {
      accept: 'application/vnd.github+json',
      'user-agent': 'Marnu-Desktop',
      'x-github-api-version': '2022-11-28',
    },
  })
  if (!response.ok) throw new Error(`the list of releases could not be read (HTTP ${response.status})`)
  const answer = parseJson(await response.text())
  // GitHub answers with an array for a list and a bare object for a single release; both end up as
  // a list.
  return (Array.isArray(answer) ? answer : [answer]).filter(isRecord).map(({ tag_name, draft, assets }) => {
    const version = String(tag_name ?? '')
    return {
      tag: version,
      isDraft: draft === true,
      assets: (Array.isArray(assets) ? assets : []).flatMap((asset) => readAsset(asset, version)),
    }
  })
}

function readAsset(asset: unknown, version: string): ProgramRelease[] {
  if (!isRecord(asset)) return []
  const { name, size, digest, browser_download_url: address } = asset
  // Without a digest the text is `undefined`, which does not match, so the asset is left out.
  const sha256 = /^sha256:([\da-f]{64})$/i.exec(String(digest))?.[1]
  // `install` joins the name to its folder, so one with a slash, such as `bin/tool.zip`, is
  // refused.
  const isSound = typeof name === 'string' && /^[\w.-]+$/.test(name) && typeof address === 'string'
  // Zero is refused because the progress is divided by the size. An empty list drops this asset
  // alone and keeps its neighbours.
  if (!isSound || !sha256 || typeof size !== 'number' || size <= 0 || size > MAX_PROGRAM_BYTES) return []
  return [{ version, name, address, size, sha256 }]
}

/** Where GitHub keeps what projects publish. */
export const isGithubAsset = (address: string, project: string): boolean =>
  isHttpsAt(address, ['github.com'])
    ? new URL(address).pathname.startsWith(`/${project}/releases/download/`)
    : isHttpsAt(address, ['githubusercontent.com'])
