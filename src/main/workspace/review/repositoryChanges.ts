import type { WorkingSource } from '@marnu/maker-shared/channels'
import type { ChangeKind, DiffSource } from '@marnu/maker-shared/diffs/fileDiff'
import { splitRawPart } from '@marnu/maker-shared/diffs/rawRecords'
import { SUMMARY_MAX_STDOUT_BYTES } from './limits'
import { pathArguments, type Repository } from './repository'

/** One file of a comparison. */
export interface FileChange {
  readonly source: DiffSource
  readonly path: string
  readonly oldPath: string | null
  readonly status: ChangeKind
  readonly isUntracked: boolean
  readonly isSubmodule: boolean
  readonly hasConflict: boolean
  /** A link in the working tree. */
  readonly isLink: boolean
  readonly oldOid: string | null
  /** Null for a file of the working tree, which git hasn't stored. */
  readonly newOid: string | null
  /** Known for files of the working tree. */
  readonly size: number | null
  readonly version: string | null
}

/** Where the file lies, and where it lay before it was renamed. The source of a copy is a file of its own. */
export function ownPaths({ path, oldPath, status }: FileChange): readonly string[] {
  return oldPath !== null && status === 'renamed' ? [oldPath, path] : [path]
}

export interface DiffOptions {
  readonly ignoreWhitespace?: boolean
}

/** What is compared with what, as git is asked for it. */
export interface Comparison {
  readonly source: DiffSource
  /** Keeps the ids of comparisons with different bases apart. */
  readonly idPrefix?: string
  readonly command: readonly string[]
  readonly revisions: readonly string[]
}

export const WORKING_COMPARISONS: Readonly<Record<WorkingSource, Comparison>> = {
  staged: { source: 'staged', command: ['diff', '--cached'], revisions: [] },
  // A file with conflicts is compared with our side of the merge.
  unstaged: { source: 'unstaged', command: ['diff', '--ours'], revisions: [] },
}

/** The trees of two commits; without a first one everything in the second is new. */
export function compareTrees(
  source: 'commit' | 'branch',
  from: string | null,
  to: string,
  idPrefix?: string,
): Comparison {
  return {
    source,
    ...(idPrefix !== undefined && { idPrefix }),
    command: ['diff-tree', '-r', ...(from === null ? ['--root', '--no-commit-id'] : [])],
    revisions: from === null ? [to] : [from, to],
  }
}

/** Whatever the user has configured for his own eyes, the output is one that can be read here. */
const READABLE = ['--no-ext-diff', '--no-textconv', '--no-color', '--submodule=short', '--ignore-submodules=none']
const PLAIN_PATCH = ['--unified=3', '--inter-hunk-context=0', '--src-prefix=a/', '--dst-prefix=b/', '--full-index']

type Form = 'raw' | 'numstat' | 'patch'
const FORMS: Readonly<Record<Form, readonly string[]>> = {
  raw: ['--raw', '--no-abbrev'],
  numstat: ['--numstat'],
  patch: ['--patch-with-raw', '--no-abbrev', ...PLAIN_PATCH],
}

/** Runs a comparison, of some files or of all. */
export function compare(
  repository: Repository,
  { command, revisions }: Comparison,
  form: Form,
  { ignoreWhitespace = false }: DiffOptions,
  paths: readonly string[] = [],
  maxStdoutBytes = SUMMARY_MAX_STDOUT_BYTES,
): Promise<string> {
  const whitespace = ignoreWhitespace ? ['-w'] : []
  return repository.read(
    [...command, ...whitespace, ...READABLE, '-z', '-M', ...FORMS[form], ...revisions, ...pathArguments(paths)],
    { maxStdoutBytes },
  )
}

/** The files in which two commits differ. */
export async function readTreeChanges(
  repository: Repository,
  comparison: Comparison,
  paths: readonly string[] = [],
): Promise<readonly FileChange[]> {
  const { metas } = splitRawPart(await compare(repository, comparison, 'raw', {}, paths))
  return metas.flatMap(({ path, oldPath, status, oldMode, newMode, oldOid, newOid }) =>
    path === null
      ? []
      : {
          source: comparison.source,
          path,
          oldPath,
          status,
          isUntracked: false,
          isSubmodule: [oldMode, newMode].includes('160000'),
          hasConflict: false,
          isLink: false,
          oldOid,
          newOid,
          size: null,
          version: null,
        },
  )
}
