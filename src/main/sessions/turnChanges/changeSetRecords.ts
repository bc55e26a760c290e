/*
 * Defines how a change set is stored and listed, and decides whether it can be undone. Stored text
 * is parsed against a schema, and what doesn't fit becomes null instead of an error. A summary is
 * derived from the full record: it leaves out the patch, cuts the list of files, and says whether
 * the patch can be reversed, which is worked out by parsing the diff.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import {
  INCOMPLETE_REASONS,
  type TurnChangeSetSummary,
  WORKSPACE_STATES,
  type WorkspaceState,
} from '@marnu/maker-shared/channels'
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { parseGitDiffs } from '@marnu/maker-shared/diffs/parseGitDiff'
import { parseJson } from '@marnu/maker-shared/records'
import * as z from 'zod'
import { MAX_SUMMARY_FILES } from './limits'
import { isSafeRelativePath } from './workspacePaths'

const count = z.number().int().nonnegative()
const time = z.number().nonnegative()
const changedFile = z.object({
  path: z.string(),
  status: z.enum(['added', 'modified', 'deleted', 'renamed', 'copied', 'untracked']),
  additions: count,
  deletions: count,
})
/**
 * Shared by the record and its summary, so a field added here appears in both.
 */
const common = {
  id: z.string(),
  sessionId: z.string(),
  anchorClientId: z.string(),
  provider: z.enum(AGENT_KINDS),
  providerTurnId: z.string().nullable(),
  cwd: z.string(),
  state: z.enum(['complete', 'incomplete']),
  incompleteReasons: z.array(z.enum(INCOMPLETE_REASONS)),
  createdAt: time,
  completedAt: time,
  isUnclear: z.literal(true).optional(),
}

const turnChangeSetRecord = z.object({
  version: z.literal(1),
  ...common,
  unifiedDiff: z.string(),
  /** Absent in records of which it isn't known that their patch holds the exact text. */
  reversibleFormat: z.literal('exact-text-v1').optional(),
  files: z.array(changedFile),
})
/** The stored detail of one change set. */
export type TurnChangeSetRecord = z.infer<typeof turnChangeSetRecord>

/**
 * The two defaults let rows without these fields still parse, as applied and not reversible. The
 * list of files may be shorter than the count, as it is cut, but never longer.
 */
const summary = z
  .object({
    ...common,
    workspaceState: z.enum(WORKSPACE_STATES).default('applied'),
    isReversible: z.boolean().default(false),
    files: z.array(changedFile).max(MAX_SUMMARY_FILES),
    fileCount: count,
    additions: count,
    deletions: count,
  })
  .refine(({ files, fileCount }) => fileCount >= files.length)

export const parsePersisted = (text: string): TurnChangeSetRecord | null =>
  turnChangeSetRecord.safeParse(parseJson(text)).data ?? null

export function parseSummary(value: unknown, sessionId: string): TurnChangeSetSummary | null {
  const parsed = summary.safeParse(value).data
  // A row of another session is refused like a malformed one. A failed parse gives undefined here,
  // which equals no id.
  return parsed?.sessionId === sessionId ? parsed : null
}

export function toSummary(
  record: TurnChangeSetRecord,
  workspaceState: WorkspaceState = 'applied',
): TurnChangeSetSummary {
  // Picks out what a summary must not carry over from the record; the rest is copied as it is.
  const { version, unifiedDiff, reversibleFormat, files, ...rest } = record
  // Adds up all files of the record, also those that the summary's list leaves out. With 3 and 4
  // additions the sum is 7.
  const sum = (field: 'additions' | 'deletions') => files.reduce((total, file) => total + file[field], 0)
  return {
    ...rest,
    workspaceState,
    isReversible: isReversiblePatch(record),
    files: files.slice(0, MAX_SUMMARY_FILES),
    fileCount: files.length,
    additions: sum('additions'),
    deletions: sum('deletions'),
  }
}

export const diffsOf = ({ id, unifiedDiff }: Pick<TurnChangeSetRecord, 'id' | 'unifiedDiff'>) =>
  parseGitDiffs(unifiedDiff, { source: 'commit', idPrefix: id })

/** Whether the patch holds all that is needed to undo it exactly, and touches nothing but text files. */
export function isReversiblePatch(record: TurnChangeSetRecord): boolean {
  const { reversibleFormat, unifiedDiff, files, incompleteReasons } = record
  if (reversibleFormat !== 'exact-text-v1' || !unifiedDiff || files.length === 0) return false
  if (incompleteReasons.includes('concurrent-workspace')) return false
  const diffs = diffsOf(record)
  // Each listed file needs exactly one diff, so a patch that lacks a file isn't taken for whole.
  // One file that can't be undone rules out the set.
  return diffs.length === files.length && diffs.every(isReversibleDiff)
}

function isReversibleDiff(diff: ReviewFileDiff): boolean {
  const { status, path, oldPath, hunks, rawPatch, isBinary } = diff
  // Only what stands before the first hunk, so that a changed line with words such as 'new mode'
  // in it isn't taken for a header.
  const header = rawPatch.split('\n@@ ', 1)[0] ?? ''
  // A changed file mode or a submodule, which Git marks with 160000, can't be restored as text.
  if (isBinary || /^(?:old|new) mode /m.test(header) || /^index .* 160000$/m.test(header)) return false
  // A new or deleted file must be a plain one: 100755 is refused, because the mode would have to
  // be restored as well.
  if (/^(?:new|deleted) file mode (?!100644$)/m.test(header)) return false
  // A rename touches two paths, and both must stay inside the workspace.
  if (![path, oldPath ?? path].every(isSafeRelativePath)) return false
  // A change without lines around it could be made anywhere, unless the whole file was or is empty.
  const isAnchored = hunks.every(
    ({ oldStart, oldLines, newStart, newLines }) =>
      (oldLines > 0 || oldStart === 0) && (newLines > 0 || newStart === 0),
  )
  // A hunk '-5,0 +6,2' has no old lines and starts at 5, so it isn't anchored and the file is
  // refused. A rename may come without hunks, since the name alone can change.
  if (status === 'modified') return hunks.length > 0 && isAnchored
  if (status === 'renamed') return oldPath !== null && isAnchored
  // An empty file comes and goes without lines.
  return status === 'added' || status === 'deleted'
}
