import fs from 'node:fs'
import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'
import { askProgram } from '../../foundation/shortPrograms'
import { maskHome } from '../maskHome'

const PROBE_TIMEOUT_MS = 2000
const MARKERS = { 'marnu-user-install-v1:global': 'global', 'marnu-user-install-v1:cn': 'cn' } as const
const isWindows = process.platform === 'win32'
/** By which a release is started, and told from a clone of the sources. */
export const START_FILE = isWindows ? 'Marnu.cmd' : 'Marnu'

export interface UserInstallation {
  /** The folder that holds all versions. */
  readonly prefix: string
  /** What the link "current" says. */
  readonly current: string
  readonly region: 'global' | 'cn'
}

/** The installation in the user's own folders to which this start file belongs. Changes nothing, like all of this. */
export function recognizeLinuxUserInstallation(
  executablePath: string,
  baseDirectory: string,
  userId: number,
): UserInstallation | null {
  try {
    const executable = fs.realpathSync(executablePath)
    const release = path.dirname(executable)
    const releases = path.dirname(release)
    const prefix = path.dirname(releases)
    const below = path.relative(fs.realpathSync(baseDirectory), prefix)
    if (!below || below.split(path.sep)[0] === '..' || path.isAbsolute(below)) return null
    if (path.basename(executable) !== START_FILE || path.basename(releases) !== 'releases') return null
    const marker = path.join(prefix, '.marnu-user-install')
    if (!isOwnFile(marker, userId) || fs.statSync(prefix).uid !== userId) return null
    const text = fs.readFileSync(marker, 'utf8').trim()
    const region = Object.entries(MARKERS).find(([known]) => known === text)?.[1]
    const link = path.join(prefix, 'current')
    const current = readLink(prefix, link)
    if (!region || !/^releases\/[A-Za-z\d.+-]+$/.test(current)) return null
    return fs.realpathSync(link) === release ? { prefix, current, region } : null
  } catch {
    return null // whatever can't be read is no installation of ours
  }
}

/** The same, where another version can be put beside this one. */
export function findLinuxUserInstallation(
  executablePath: string,
  baseDirectory: string,
  userId: number,
): UserInstallation | null {
  const found = recognizeLinuxUserInstallation(executablePath, baseDirectory, userId)
  if (!found) return null
  try {
    const { prefix } = found
    const releases = path.join(prefix, 'releases')
    const status = fs.lstatSync(releases)
    if (!status.isDirectory() || status.uid !== userId) return null
    for (const folder of [prefix, releases]) fs.accessSync(folder, fs.constants.W_OK | fs.constants.X_OK)
    const lock = path.join(prefix, '.install.lock')
    if (isThere(lock)) {
      if (!isOwnFile(lock, userId)) return null
      fs.accessSync(lock, fs.constants.W_OK)
    }
    const previous = path.join(prefix, 'previous')
    return !isThere(previous) || fs.lstatSync(previous).isSymbolicLink() ? found : null
  } catch {
    return null
  }
}

/** Windows keeps the whole path of what a link between folders leads to. */
const readLink = (prefix: string, link: string): string =>
  isWindows ? path.relative(prefix, fs.readlinkSync(link)).replaceAll('\\', '/') : fs.readlinkSync(link)

function isOwnFile(file: string, userId: number): boolean {
  const status = fs.lstatSync(file)
  return status.isFile() && status.uid === userId
}

/** Only what surely is missing counts as that. */
function isThere(place: string): boolean {
  try {
    fs.lstatSync(place)
    return true
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false
    throw error
  }
}

export type DebianOwnership =
  | { readonly status: 'managed' }
  | { readonly status: 'not-managed' }
  | { readonly status: 'error'; readonly error: unknown }

/** Whether the package manager has put the file there, as a part of this app's package. */
export async function checkDebianManagedInstallation(file: string): Promise<DebianOwnership> {
  const { stdout, stderr, failure } = await askProgram.call({
    file: '/usr/bin/dpkg-query',
    args: ['-S', file],
    env: { ...process.env, LC_ALL: 'C' },
    timeoutMs: PROBE_TIMEOUT_MS,
  })
  if (failure) {
    const { code } = failure
    if (code === 1 && stderr.includes('no path found matching pattern')) return { status: 'not-managed' }
    const told = typeof code === 'number' ? { status: code } : code === null ? { signal: 'SIGTERM' } : { code }
    return { status: 'error', error: Object.assign(new Error(failure.text), told) }
  }
  const isOwner = (line: string) => {
    const [owner = ''] = line.split(': ', 1)
    return /^marnu(:[a-z\d]+)?$/.test(owner) && line.slice(owner.length + 2) === file
  }
  return { status: stdout.split('\n').some(isOwner) ? 'managed' : 'not-managed' }
}

/** What a script needs that keeps such an installation up to date. */
const USER_INSTALL_TOOLS = [
  'bsdtar',
  'sha256sum',
  'stat',
  'dd',
  'mktemp',
  'realpath',
  'flock',
  'find',
  'readlink',
  'mv',
  'ln',
  'setsid',
  'pgrep',
] as const

/** Those of the tools that the PATH doesn't lead to. */
export async function missingLinuxUserInstallTools(
  tools: readonly string[] = USER_INSTALL_TOOLS,
): Promise<readonly string[]> {
  const answers = await Promise.all(
    tools.map(async (tool) => {
      const args = ['-c', 'command -v -- "$1" >/dev/null 2>&1', 'marnu-probe', tool]
      const { failure } = await askProgram.call({ file: '/bin/bash', args, timeoutMs: PROBE_TIMEOUT_MS })
      // Null: it took too long, which is no answer.
      return failure && failure.code !== null ? [tool] : []
    }),
  )
  return answers.flat()
}

/** Why a look at the system has failed, for the log: nothing of what the program has said. */
export function formatLinuxProbeError(error: unknown, file: string): string {
  const { code, status, signal } = (error ?? {}) as { code?: unknown; status?: unknown; signal?: unknown }
  const told = {
    status: Number.isInteger(status) ? status : undefined,
    code: typeof code === 'string' && /^\w+$/.test(code) ? code : undefined,
    signal: typeof signal === 'string' && /^[A-Za-z\d]+$/.test(signal) ? signal : undefined,
  }
  const isTimeout = told.code === 'ETIMEDOUT' || (told.signal !== undefined && told.status === undefined)
  const isNotExecutable = ['ENOENT', 'EACCES', 'EPERM'].includes(told.code ?? '')
  const reason = isTimeout ? 'timeout' : isNotExecutable ? 'not-executable' : 'query-failed'
  return JSON.stringify({ reason, ...told, path: maskHome(file) })
}
