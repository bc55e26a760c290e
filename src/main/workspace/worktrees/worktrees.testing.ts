/*
 * Gives tests of the worktrees a manager on in-memory session records, a real git repository and a
 * snapshot of a worktree to compare before and after. `startManager` reads and writes the maps and
 * sets that the caller passes in, while registry, journal and archives live under `data`. A second
 * call with the same arguments therefore acts like a restart. `makeRepository` builds its files
 * with `write` and commits them with `git`, and `stateOf` reads a worktree without changing its
 * files.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { Logger } from '../../foundation/types'
import { Archives } from './archive'
import { runArchiveOperation } from './archive/archiveOperations'
import { RecycleJournal } from './journal'
import { type ManagerDeps, WorktreeManager } from './manager'
import { WorktreeRegistry } from './worktreeRegistry'

/** Stands in for the sessions' records: where each session works, and which of them are put away. */
export interface TestSessions {
  readonly folders: Map<string, string>
  readonly putAway: Set<string>
  readonly deleted?: ReadonlySet<string>
  /** Sessions of other data owners. */
  readonly ofOthers?: ReadonlySet<string>
}

type Told = Pick<ManagerDeps, 'onNotice' | 'carryTexts'>

/**
 * The slash keeps siblings apart: for the root `/w/a`, the folder `/w/a/src` is within and `/w/ab`
 * is not.
 */
const isWithin = (folder: string, root: string) => folder === root || folder.startsWith(`${root}/`)

/** The worktrees as an app has them that starts on what its last run has left. */
export async function startManager(
  data: string,
  { folders, putAway, ofOthers = new Set(), deleted = new Set() }: TestSessions,
  log: Logger,
  now: () => number,
  { onNotice = () => {}, carryTexts = async () => ({ leftBehind: [], settle: async () => {} }) }: Partial<Told> = {},
): Promise<WorktreeManager> {
  // Turning the bytes round twice restores them: `abc` is kept as `cba`. `decrypt` copies first
  // because `reverse` works in place and would change the caller's bytes.
  const encryption = {
    keyHome: 'key-file',
    isAvailable: () => true,
    encrypt: (text: string) => Buffer.from(text).reverse(),
    decrypt: (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
  } as const
  const manager = new WorktreeManager({
    log,
    registry: new WorktreeRegistry(data),
    journal: new RecycleJournal(path.join(data, 'put-away'), log),
    archives: new Archives(path.join(data, 'put-away'), encryption, runArchiveOperation),
    sessions: {
      folderOf: async (id) => folders.get(id),
      isOfOther: async (id) => ofOthers.has(id),
      // Sessions that are put away or deleted don't hold a folder, nor does `except`. Those of
      // other owners do.
      isInUse: async (root, except) =>
        [...folders].some(([id, folder]) => ![except, ...putAway, ...deleted].includes(id) && isWithin(folder, root)),
      listIn: async (root) =>
        [...folders].flatMap(([id, folder]) =>
          isWithin(folder, root) && !deleted.has(id) ? [{ id, title: id, isArchived: putAway.has(id) }] : [],
        ),
      // An id that is both deleted and put away counts as deleted.
      listAll: async () =>
        [...folders].map(([id, folder]) => ({
          id,
          status: deleted.has(id) ? 'deleted' : putAway.has(id) ? 'archived' : 'active',
          workingDir: folder,
        })),
      // Writes to the caller's own map, so the test and the next manager see the move.
      moveTo: async (id, folder) => void folders.set(id, folder),
    },
    restSession: async () => true,
    onNotice,
    carryTexts,
    now,
  })
  await manager.start()
  return manager
}

export const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, encoding: 'utf8' })

export function write(root: string, name: string, content: string): void {
  fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true })
  fs.writeFileSync(path.join(root, name), content)
}

/** A repository with a few files, and the user's configuration of git beside it. */
export function makeRepository(home: string): string {
  // The names go between the brackets as they are. The settings count only if the environment of
  // the process, which `git` inherits, leads to this file, as with HOME set to `home`.
  const settings = {
    user: 'name = T\nemail = t@localhost',
    init: 'defaultBranch = main',
    'protocol "file"': 'allow = always',
  }
  write(
    home,
    '.gitconfig',
    Object.entries(settings).reduce((text, [name, values]) => `${text}[${name}]\n${values}\n`, ''),
  )
  const repo = path.join(home, 'my "project"')
  write(repo, 'a.txt', 'a')
  write(repo, 'b.txt', 'b')
  write(repo, 'packages/c/index.js', 'c')
  write(repo, '.gitignore', '.env\nignored/\n')
  git(repo, 'init', '-q')
  git(repo, 'add', '.')
  git(repo, 'commit', '-qm', 'first')
  return repo
}

/** Everything that the user could miss: files with their contents, what is staged, the branch. */
export function stateOf(worktree: string) {
  // latin1 gives each byte a character of its own. As UTF-8, different invalid bytes would read
  // alike and a change could go unseen.
  const inWorktree = { cwd: worktree, encoding: 'latin1' } as const
  // Each entry gives path, type, mode, link target and size, and ends in a zero byte, so a line
  // break in a name does no harm. `-printf` needs GNU find.
  const find = ['.', '-path', './.git', '-prune', '-o', '-printf', '%P %y %m %l %s\\0']
  return {
    files: execFileSync('find', find, inWorktree).split('\0').sort(),
    contents: execFileSync(
      'sh',
      ['-c', "find . -type f -not -path './.git' -print0 | sort -z | xargs -0 cat"],
      inWorktree,
    ),
    status: git(worktree, 'status', '--porcelain', '--ignored'),
    staged: git(worktree, 'diff', '--cached'),
    branch: git(worktree, 'branch', '--show-current'),
    head: git(worktree, 'rev-parse', 'HEAD'),
  }
}
