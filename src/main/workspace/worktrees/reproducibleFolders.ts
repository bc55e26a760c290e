import fs from 'node:fs/promises'
import path from 'node:path'
import { gitExecBytes } from '../git'
import { inFolder } from './archive/archivedTree'
import { PLAIN_LOOK } from './unsavedWork'
import { splitNames } from './worktreeFiles'

/** Tools put this file into folders that they can fill again at any time. */
const CACHE_TAG = 'Signature: 8a477f597d28d172789f06886806bc55'
/** The last file that an installer of packages writes. */
const INSTALL_MARKS = ['.package-lock.json', '.yarn-integrity', '.yarn-state.yml', '.modules.yaml']
const INSTALL_TIME_MS = 2000
/** So long the scripts of a package may go on writing once it is unpacked. */
const SETUP_TIME_MS = 5 * 60_000

/** Ignored folders with nothing in them that the user could miss. Their names are bytes, one character each. */
export async function findReproducibleFolders(worktree: string): Promise<string[]> {
  const list = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory']
  const ignored = splitNames((await gitExecBytes([...PLAIN_LOOK, ...list], worktree)).stdout)
  const folders = ignored.map((name) => name.toString('latin1')).filter((name) => name.endsWith('/'))
  const found: string[] = []
  for (const name of folders.map((folder) => folder.slice(0, -1))) {
    const folder = inFolder(worktree, name).toString()
    if ((await isTaggedCache(folder)) || (await isUntouchedInstallation(folder))) found.push(name)
  }
  return found
}

async function isTaggedCache(folder: string): Promise<boolean> {
  const tag = await fs.readFile(path.join(folder, 'CACHEDIR.TAG'), 'latin1').catch(() => '')
  return tag.startsWith(CACHE_TAG)
}

/** Installed packages in which nobody has changed anything by hand. */
async function isUntouchedInstallation(folder: string): Promise<boolean> {
  if (path.basename(folder) !== 'node_modules') return false
  const marks = await Promise.all(INSTALL_MARKS.map((name) => fs.stat(path.join(folder, name)).catch(() => null)))
  const installedAt = Math.max(...marks.map((mark) => mark?.mtimeMs ?? 0))
  if (!installedAt) return false
  return isOlder(folder, installedAt + INSTALL_TIME_MS, true).catch(() => false)
}

async function isOlder(folder: string, limit: number, holdsPackages = false): Promise<boolean> {
  // A package may be older than the last installation. What was written there later is no work of an installer.
  const setUpAt = holdsPackages ? Number.POSITIVE_INFINITY : await findSetupTime(folder)
  const latest = Math.min(limit, setUpAt + SETUP_TIME_MS)
  for (const entry of await fs.readdir(folder, { withFileTypes: true })) {
    // Beside the packages lie the caches of tools, and where some installers put the packages themselves.
    if (holdsPackages && entry.name.startsWith('.') && entry.name !== '.pnpm') continue
    const file = path.join(folder, entry.name)
    if (entry.isDirectory() ? !(await isOlder(file, latest)) : (await fs.lstat(file)).mtimeMs > latest) return false
  }
  return true
}

/** When the package was unpacked, whatever time its archive gave the file. */
async function findSetupTime(folder: string): Promise<number> {
  const stat = await fs.stat(path.join(folder, 'package.json')).catch(() => undefined)
  return stat ? Math.max(stat.mtimeMs, stat.ctimeMs) : Number.POSITIVE_INFINITY
}
