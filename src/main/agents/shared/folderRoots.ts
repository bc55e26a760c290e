import fs from 'node:fs'
import path from 'node:path'

/** The main checkout of the repository that a folder lies in, also from a linked worktree. */
export function findCanonicalGitRoot(folder: string): string | undefined {
  for (let at = folder; ; at = path.dirname(at)) {
    const entry = path.join(at, '.git')
    try {
      if (!fs.statSync(entry).isFile()) return at
      const linked = /^gitdir:\s*(.+)$/m.exec(fs.readFileSync(entry, 'utf8'))?.[1]?.trim()
      const worktrees = linked && path.dirname(path.resolve(at, linked))
      return worktrees && path.basename(worktrees) === 'worktrees' ? path.resolve(worktrees, '../..') : at
    } catch {
      // Not here: further up.
    }
    if (path.dirname(at) === at) return undefined
  }
}

export function realPath(folder: string): string {
  try {
    return fs.realpathSync(folder)
  } catch {
    return folder
  }
}
