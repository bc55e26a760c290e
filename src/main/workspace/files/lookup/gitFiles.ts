/*
 * Lists the files of a folder by running `git ls-files` three times at once and merging the
 * answers into one set. A repository inside the folder comes back as a single entry, so the same
 * function lists it in turn and its files join the set under its prefix. The runs share the
 * caller's limit and abort signal: one stopped by them keeps what it has read, while one that
 * fails by itself gives null.
 */
import { spawn } from 'node:child_process'
import fs from 'node:fs/promises'
import path from 'node:path'
import { environmentOfNoRepository, QUIET } from '../../git'
import { MAX_REPOSITORY_DEPTH } from './limits'

export interface FileList {
  readonly files: readonly string[]
  readonly truncated: boolean
}

export interface ListBounds {
  readonly maxFiles: number
  /** Aborted when the time is up; what was found until then counts. */
  readonly signal: AbortSignal
}

/** The files below a folder as git knows them, without the ignored ones; null where git has no list. */
export async function listGitFiles(root: string, bounds: ListBounds, depth = 0): Promise<FileList | null> {
  const ask = (...args: string[]) => readGitList(root, args, bounds)
  // `--stage` reads the index, which still names files that are gone from the disk; `--deleted`
  // tells which ones to take out again.
  const [tracked, untracked, deleted] = await Promise.all([
    ask('--stage'),
    ask('--others', '--exclude-standard'),
    ask('--deleted'),
  ])
  if (!tracked || !untracked || !deleted) return null
  // A set, because a file in a merge conflict stands in the index once for each of its stages.
  const files = new Set<string>()
  const repositories: string[] = []
  for (const entry of tracked.entries) {
    // An entry is mode, hash and stage, then a tab and the name. Only the first tab counts, as a
    // name may hold one itself.
    const name = entry.slice(entry.indexOf('\t') + 1)
    if (entry.startsWith(SUBMODULE_MODE)) repositories.push(name)
    else files.add(name)
  }
  for (const name of untracked.entries) {
    if (name.endsWith('/')) repositories.push(name.slice(0, -1))
    else files.add(name)
  }
  for (const name of deleted.entries) files.delete(name)

  let truncated = tracked.truncated || untracked.truncated
  if (depth < MAX_REPOSITORY_DEPTH) {
    for (const repository of repositories) {
      if (files.size >= bounds.maxFiles || bounds.signal.aborted) break
      const folder = path.join(root, repository)
      if (!(await isRepositoryOfItsOwn(folder))) continue
      const inner = await listGitFiles(folder, bounds, depth + 1)
      for (const name of inner?.files ?? []) files.add(`${repository}/${name}`)
      truncated ||= inner?.truncated ?? false
    }
  }
  const all = [...files]
  // Each inner listing gets the full limit, so the sum can exceed it: with a limit of 100, 80
  // files here and 50 others inside become 100, truncated.
  return { files: all.slice(0, bounds.maxFiles), truncated: truncated || all.length > bounds.maxFiles }
}

const SUBMODULE_MODE = '160000 '

/** A further working tree of a repository would only repeat the files of the first one. */
async function isRepositoryOfItsOwn(folder: string): Promise<boolean> {
  const link = path.join(folder, '.git')
  try {
    if ((await fs.lstat(link)).isDirectory()) return true
    // `gitdir: ../.git/modules/lib` passes, `gitdir: /a/.git/worktrees/b` doesn't.
    return !/[\\/]worktrees[\\/][^\\/]+$/.test((await fs.readFile(link, 'utf8')).trimEnd())
  } catch {
    return false // a submodule that was never fetched
  }
}

interface GitEntries {
  readonly entries: readonly string[]
  readonly truncated: boolean
}

function readGitList(
  cwd: string,
  args: readonly string[],
  { maxFiles, signal }: ListBounds,
): Promise<GitEntries | null> {
  return new Promise((resolve) => {
    // No watcher, and nothing is fetched: that could start programs that the repository names.
    const child = spawn('git', [...QUIET, 'ls-files', '-z', ...args], {
      cwd,
      env: { ...environmentOfNoRepository(), GIT_OPTIONAL_LOCKS: '0', GIT_ALLOW_PROTOCOL: 'none' },
      stdio: ['ignore', 'pipe', 'ignore'],
      windowsHide: true,
    })
    const entries: string[] = []
    let rest = ''
    let truncated = false
    // The flag makes the answer count although a killed git doesn't end with code 0.
    const stop = () => {
      truncated = true
      child.kill()
    }
    // A signal that is already aborted sends no further event.
    if (signal.aborted) stop()
    signal.addEventListener('abort', stop)
    child.stdout.setEncoding('utf8')
    child.stdout.on('data', (text: string) => {
      if (truncated) return
      const parts = (rest + text).split('\0')
      // A chunk may end within a name: from `a\0b` only `a` is taken, and `b` waits for the next
      // chunk.
      rest = parts.pop() ?? ''
      for (const part of parts) entries.push(part)
      if (entries.length >= maxFiles) stop()
    })
    const settle = (answer: GitEntries | null) => {
      signal.removeEventListener('abort', stop)
      resolve(answer)
    }
    child.on('error', () => settle(null))
    child.on('close', (code) => settle(code === 0 || truncated ? { entries, truncated } : null))
  })
}
