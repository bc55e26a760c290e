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

/** Installed packages in which nobody has changed anything since. */
async function isUntouchedInstallation(folder: string): Promise<boolean> {
  if (path.basename(folder) !== 'node_modules') return false
  const marks = await Promise.all(INSTALL_MARKS.map((name) => fs.stat(path.join(folder, name)).catch(() => null)))
  const installedAt = Math.max(...marks.map((mark) => mark?.mtimeMs ?? 0))
  if (!installedAt) return false
  const isOlder = async (inner: string): Promise<boolean> => {
    for (const entry of await fs.readdir(inner, { withFileTypes: true })) {
      // Beside the packages lie the caches of tools.
      if (inner === folder && entry.name.startsWith('.')) continue
      const file = path.join(inner, entry.name)
      if (
        entry.isDirectory() ? !(await isOlder(file)) : (await fs.lstat(file)).mtimeMs > installedAt + INSTALL_TIME_MS
      ) {
        return false
      }
    }
    return true
  }
  return isOlder(folder).catch(() => false)
}
