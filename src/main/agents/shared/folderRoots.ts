import fs from 'node:fs'
import path from 'node:path'
import { withFoldersAbove } from '@marnu/host-files/places'

/** The main checkout of the repository that a folder lies in, also from a linked worktree. */
export function findCanonicalGitRoot(folder: string): string | undefined {
  for (const at of withFoldersAbove(folder)) {
    const entry = path.join(at, '.git')
    try {
      if (!fs.statSync(entry).isFile()) return at
      const linked = /^gitdir:\s*(.+)$/m.exec(fs.readFileSync(entry, 'utf8'))?.[1]?.trim()
      const worktrees = linked && path.dirname(path.resolve(at, linked))
      return worktrees && path.basename(worktrees) === 'worktrees' ? path.resolve(worktrees, '../..') : at
    } catch {
      // Not here: further up.
    }
  }
  return undefined
}

/** The folder and those above it, as far as somebody else may have filled them. What lies in the home folder is the user's. */
export function foldersBelowHome(folder: string, home: string): string[] {
  const folders = withFoldersAbove(folder)
  return folders.includes(home) ? folders.slice(0, folders.indexOf(home)) : folders
}

/** The folders whose definitions hold for this one: all agents look from it up to the root of the repository. */
export function foldersUpToRoot(folder: string, root: string): string[] {
  const folders = withFoldersAbove(folder)
  return folders.slice(0, folders.indexOf(root) + 1)
}
