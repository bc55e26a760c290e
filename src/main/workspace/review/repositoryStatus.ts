import { createHash } from 'node:crypto'
import { type BigIntStats, lstatSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import type {
  AheadBehind,
  GitOperationInProgress,
  ReviewScope,
  ReviewStatus,
  WorkingSource,
  WriteDisabledReason,
} from '@marnu/maker-shared/channels'
import type { ChangeKind } from '@marnu/maker-shared/diffs/fileDiff'
import { changeKindOf } from '@marnu/maker-shared/diffs/rawRecords'
import { REVIEW_DIFF_IO_CONCURRENCY, STATUS_MAX_STDOUT_BYTES } from './limits'
import { mapLimited } from './mapLimited'
import { hasPushTarget, readAheadBehind, readPushConfig } from './pushTarget'
import { fileAddress, pathArguments, type Repository } from './repository'
import type { FileChange } from './repositoryChanges'
import { resolveHeadLocation } from './reviewedDirectories'

/** What is uncommitted in a repository. */
export interface WorkingStatus {
  readonly scope: ReviewScope
  readonly status: ReviewStatus
  /** A file that was changed after it was staged stands in both lists. */
  readonly staged: readonly FileChange[]
  readonly unstaged: readonly FileChange[]
  /** When the last of these files, or what is staged, was changed. */
  readonly changedAt: number
}

/**
 * Reads the status, of some files or of all. Each file's `version` is taken before any diff is read: a change that the
 * diff doesn't show any more makes it old, never the reverse.
 */
export async function readStatus(
  repository: Repository,
  scope: ReviewScope,
  paths: readonly string[] = [],
): Promise<WorkingStatus> {
  const [output, inProgress, config, stagedAt] = await Promise.all([
    repository.read(
      [
        ...['status', '--porcelain=2', '-z', '--branch', '--renames', '--untracked-files=all'],
        ...['--ignore-submodules=none', ...pathArguments(paths)],
      ],
      { maxStdoutBytes: STATUS_MAX_STDOUT_BYTES },
    ),
    readInProgressState(repository),
    readPushConfig(repository).catch(() => new Map<string, string>()), // then there is nowhere to push to
    readStagingTime(repository),
  ])
  const { branch, headOid, aheadBehind: counted, entries } = parsePorcelainV2Status(output)
  const aheadBehind = await readAheadBehind(repository, config, branch, counted)
  const staged = entries.flatMap((entry) => changesOf(entry, 'staged'))
  const inWorktree = entries.flatMap((entry) => changesOf(entry, 'unstaged'))
  let changedAt = stagedAt
  const unstaged = await mapLimited(inWorktree, REVIEW_DIFF_IO_CONCURRENCY, (change) =>
    withFileVersion(repository, change, (time) => {
      changedAt = Math.max(changedAt, time)
    }),
  )
  const unmergedCount = unstaged.filter(({ hasConflict }) => hasConflict).length
  const writeDisabledReasons: WriteDisabledReason[] = [
    ...(unmergedCount ? (['unmerged'] as const) : []),
    ...(inProgress.length ? (['in-progress'] as const) : []),
  ]
  return {
    scope: { ...scope, branch, aheadBehind, hasPushTarget: hasPushTarget(config, branch) },
    status: {
      stagedCount: staged.length,
      unstagedCount: unstaged.length,
      untrackedCount: unstaged.filter(({ isUntracked }) => isUntracked).length,
      unmergedCount,
      inProgress,
      writeDisabledReasons,
      dirty: entries.length > 0,
      snapshot: {
        repoRoot: repository.root,
        branch,
        headOid,
        staged: digestOf([...staged, ...unstaged.filter(({ hasConflict }) => hasConflict)]),
        changed: digestOf([...staged, ...unstaged]),
      },
    },
    staged,
    unstaged,
    changedAt,
  }
}

async function readStagingTime({ root }: Repository): Promise<number> {
  const gitDir = (await resolveHeadLocation(root))?.gitDir
  const index = gitDir && (await fs.stat(path.join(gitDir, 'index')).catch(() => undefined))
  return index ? index.ctimeMs : 0
}

interface StatusEntry {
  /** Git's letters for the index and for the working tree; "." is no change. */
  readonly letters: Readonly<Record<WorkingSource, string>>
  readonly path: string
  readonly oldPath: string | null
  /** "N..." for a file; for a submodule what has changed in it. */
  readonly submodule: string
  readonly hasConflict: boolean
  readonly modes: { readonly head: string; readonly index: string }
  readonly oids: { readonly head: string; readonly index: string }
}

function parsePorcelainV2Status(output: string) {
  const entries: StatusEntry[] = []
  const headers = new Map<string, string>()
  const items = output.split('\0')
  for (let at = 0; at < items.length; at++) {
    const item = items[at] ?? ''
    const type = item[0]
    if (type === '#') {
      const [, name = '', value = ''] = /^# (\S+) (.*)$/s.exec(item) ?? []
      headers.set(name, value)
    } else if (type === '?') {
      entries.push({ ...UNTRACKED, path: item.slice(2) })
    } else if (type === '1' || type === '2') {
      const [, xy = '..', submodule = '', head = '', index = '', , headOid = '', indexOid = ''] = item.split(' ', 8)
      entries.push({
        letters: { staged: xy[0] ?? '.', unstaged: xy[1] ?? '.' },
        path: afterFields(item, type === '1' ? 8 : 9),
        oldPath: type === '2' ? (items[++at] ?? null) : null,
        submodule,
        hasConflict: false,
        modes: { head, index },
        oids: { head: headOid, index: indexOid },
      })
    } else if (type === 'u') {
      const fields = item.split(' ', 10)
      entries.push({
        letters: { staged: '.', unstaged: 'U' },
        path: afterFields(item, 10),
        oldPath: null,
        submodule: fields[2] ?? '',
        hasConflict: true,
        // Ours is what the working tree is compared with.
        modes: { head: '', index: fields[4] ?? '' },
        oids: { head: fields.slice(7).join(), index: fields[8] ?? '' },
      })
    }
  }
  const branch = headers.get('branch.head')
  const headOid = headers.get('branch.oid')
  return {
    branch: !branch || branch === '(detached)' ? null : branch,
    headOid: !headOid || headOid === '(initial)' ? null : headOid,
    aheadBehind: aheadBehindOf(headers),
    entries,
  }
}

const UNTRACKED = {
  letters: { staged: '.', unstaged: '?' },
  oldPath: null,
  submodule: 'N...',
  hasConflict: false,
  modes: { head: '', index: '' },
  oids: { head: '', index: '' },
} as const

/** A path is the last field and may hold blanks. */
function afterFields(item: string, count: number): string {
  let at = 0
  for (let field = 0; field < count; field++) at = item.indexOf(' ', at) + 1
  return item.slice(at)
}

/** An upstream that is configured but gone has no counts, and is none. */
function aheadBehindOf(headers: ReadonlyMap<string, string>): AheadBehind {
  const counts = /^\+(\d+) -(\d+)$/.exec(headers.get('branch.ab') ?? '')
  if (!counts) return { ahead: 0, behind: 0, upstream: null }
  return { ahead: Number(counts[1]), behind: Number(counts[2]), upstream: headers.get('branch.upstream') ?? null }
}

function changesOf(entry: StatusEntry, source: WorkingSource): readonly FileChange[] {
  const letter = entry.letters[source]
  if (letter === '.') return []
  const { modes, oids } = entry
  const status: ChangeKind = changeKindOf(letter)
  const isStaged = source === 'staged'
  const isMoved = status === 'renamed' || status === 'copied'
  return [
    {
      source,
      path: entry.path,
      oldPath: isMoved ? entry.oldPath : null,
      status,
      isUntracked: letter === '?',
      // Git lists a new folder by itself only when it is a repository of its own.
      isSubmodule: entry.submodule.startsWith('S') || entry.path.endsWith('/'),
      hasConflict: entry.hasConflict,
      isLink: false,
      oldOid: isStaged ? oids.head : oids.index,
      newOid: isStaged ? oids.index : null,
      size: null,
      version: isStaged
        ? [modes.head, modes.index, oids.head.slice(0, 16), oids.index.slice(0, 16)].join()
        : [letter, modes.index, entry.hasConflict ? oids.head : oids.index.slice(0, 16), entry.submodule].join(),
    },
  ]
}

/** Size and times of the file, or the commit that is checked out in a submodule, tell whether it is still the same. */
async function withFileVersion(
  repository: Repository,
  change: FileChange,
  noteTime: (changedAt: number) => void,
): Promise<FileChange> {
  if (change.status === 'deleted') return change
  const stat = lookAt(fileAddress(repository.root, change.path))
  if (!stat) return change
  noteTime(Number(stat.ctimeMs))
  const commit = change.isSubmodule
    ? await repository.read(['-C', change.path, 'rev-parse', 'HEAD']).catch(() => '')
    : ''
  const marks = [stat.size, stat.mtimeNs, stat.ctimeNs, stat.ino, stat.mode].map((value) => value.toString(36))
  const isLink = stat.isSymbolicLink()
  return { ...change, isLink, size: Number(stat.size), version: [change.version, ...marks, commit.trim()].join() }
}

/** Git has just looked at the file, so the system answers at once. To wait for each answer takes ten times as long. */
function lookAt(address: Buffer): BigIntStats | undefined {
  try {
    return lstatSync(address, { bigint: true, throwIfNoEntry: false })
  } catch {
    return undefined // its folder is a file by now, or closed to this user
  }
}

function digestOf(changes: readonly FileChange[]): string {
  const hash = createHash('sha256')
  for (const { source, path, version } of changes) {
    hash.update(`${source}\0${path}\0${version}\0`)
  }
  return hash.digest('base64url')
}

const OPERATION_FILES: readonly (readonly [string, GitOperationInProgress])[] = [
  ['rebase-merge', 'rebase'],
  ['rebase-apply/applying', 'am'],
  ['rebase-apply', 'rebase'],
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
  ['BISECT_LOG', 'bisect'],
]

/** What git is in the middle of. It leaves files in its folder until it is done. */
export async function readInProgressState(repository: Repository): Promise<readonly GitOperationInProgress[]> {
  const gitDir = (await resolveHeadLocation(repository.root))?.gitDir
  if (!gitDir) return []
  const found = await Promise.all(
    OPERATION_FILES.map(([name]) =>
      fs.access(fileAddress(gitDir, name)).then(
        () => true,
        () => false,
      ),
    ),
  )
  const names = OPERATION_FILES.flatMap(([, name], at) => (found[at] ? name : []))
  return names.filter((name, at) => names.indexOf(name) === at && !(name === 'rebase' && names.includes('am')))
}
