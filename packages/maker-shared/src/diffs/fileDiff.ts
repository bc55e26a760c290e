/** What a diff compares: the index with the last commit, the files with the index, one commit, or a branch. */
export type DiffSource = 'staged' | 'unstaged' | 'commit' | 'branch'

export type ChangeKind = 'added' | 'modified' | 'deleted' | 'renamed' | 'copied' | 'untracked'

/** Why a file has a rendered diff, or has none. */
export type DiffKind = 'text' | 'large-text' | 'too-large' | 'binary' | 'submodule' | 'unrenderable'

export interface DiffLine {
  /** Its place in the hunk. Together with the hunk's index it names the line. */
  readonly index: number
  readonly type: 'add' | 'delete' | 'context'
  /** Without the sign and the line feed. A carriage return stays. */
  readonly content: string
  readonly oldLineNumber: number | null
  readonly newLineNumber: number | null
  readonly selectable: boolean
  /** The file ends here without a line feed. */
  readonly noTrailingNewLine: boolean
}

export interface DiffHunk {
  readonly index: number
  readonly oldStart: number
  readonly oldLines: number
  readonly newStart: number
  readonly newLines: number
  /** What git names as the surroundings, for example a function's head. May be empty. */
  readonly section: string
  readonly lines: readonly DiffLine[]
  /** The indices of the lines that can be staged by themselves. */
  readonly selectableLines: readonly number[]
}

/**
 * What one file's changes look like. Names and contents that are no valid UTF-8 keep their bytes as lone surrogates
 * (U+DC80 to U+DCFF), so that the host finds the very same file again; browsers show them as "�".
 */
export interface ReviewFileDiff {
  readonly id: string
  readonly source: DiffSource
  /** Within the repository, with forward slashes. */
  readonly path: string
  /** Where a renamed or copied file came from. */
  readonly oldPath: string | null
  readonly status: ChangeKind
  readonly kind: DiffKind
  readonly size: number | null
  readonly additions: number
  readonly deletions: number
  readonly isBinary: boolean
  readonly isSubmodule: boolean
  readonly isTooLarge: boolean
  /** A merge left conflicts in it, which the diff shows with their markers. */
  readonly hasConflict: boolean
  readonly mode: { readonly old: string | null; readonly new: string | null }
  /** The blobs on both sides. */
  readonly index: { readonly oldOid: string | null; readonly newOid: string | null }
  readonly rawHeader: string
  readonly rawPatch: string
  readonly hunks: readonly DiffHunk[]
  /** Shown in place of the diff. */
  readonly error: string | null
  /** What the file was when this was read; a write sends it back. Null for what can't be written. */
  readonly version: string | null
}
