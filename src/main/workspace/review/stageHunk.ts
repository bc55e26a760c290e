/*
 * Brings one hunk of a file's diff, or some of its lines, into the index, out of it, or out of the
 * working tree. The target is matched with the known status, its diff is read again, and the
 * chosen lines become a map from hunk index to line indices. A second status check comes last
 * before writing, so a file changed in between counts as stale. The write then takes one of four
 * ways: the action for whole files, content stored straight into the index, lines discarded in the
 * file itself, or a patch given to git apply.
 */
import type { FileBatchResult, HunkStageRequest, ReviewFileAction } from '@marnu/maker-shared/channels'
import { bytesOfText, textOfBytes } from '@marnu/maker-shared/diffs/byteText'
import type { DiffHunk, DiffLine, ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { discardLines } from './discardLines'
import { readCappedFileDiff } from './fileDiffs'
import { type LineSelection, partialPatch, returningPatch } from './partialPatch'
import type { Repository } from './repository'
import { type FileChange, WORKING_COMPARISONS } from './repositoryChanges'
import { readStatus, type WorkingStatus } from './repositoryStatus'
import { freshTargetFinder, refusalOf, runFileAction } from './stageFiles'
import { asReviewError, GitReviewStageError } from './writeErrors'

export type HunkRequest = Omit<HunkStageRequest, 'sessionId' | 'seen'>

/** Stages, unstages or discards one hunk, or some of its lines. */
export async function applyHunkSelection(
  repository: Repository,
  working: WorkingStatus,
  { action, diff: target, hunkIndex, lineIndices, ignoreWhitespace = false }: HunkRequest,
): Promise<FileBatchResult> {
  const change = freshTargetFinder(working, action)(target)
  const seen = await readCappedFileDiff(
    repository,
    WORKING_COMPARISONS[action === 'unstage' ? 'staged' : 'unstaged'],
    change,
    { ignoreWhitespace },
  )
  const hunk = seen.hunks.find(({ index }) => index === hunkIndex)
  if (!hunk) return throwIpcError('INVALID_PARAMS', 'hunk not found')
  // Filtering the selectable lines, not the request, drops duplicates and context lines: with 1
  // and 2 selectable, a request for 2, 2 and 7 leaves just 2.
  const chosen = new Set(
    lineIndices ? hunk.selectableLines.filter((at) => lineIndices.includes(at)) : hunk.selectableLines,
  )
  if (!chosen.size) return throwIpcError('INVALID_PARAMS', 'none of the lines has changed')
  const selection = new Map([[hunkIndex, chosen]])
  assertPartial(action, change, seen)
  // Only staging needs this: its patch goes on the index, whose white space may differ from the
  // context shown.
  const diff = ignoreWhitespace && action === 'stage' ? await withStoredContext(repository, change, seen) : seen
  // The agent may have written to the file while its diff was read.
  const paths = target.oldPath === null ? [target.path] : [target.oldPath, target.path]
  // Both names of a rename are asked for, since git reports the new name alone as an added file
  // and the old path would no longer match.
  freshTargetFinder(await readStatus(repository, working.scope, paths), action)(target)
  try {
    await apply(repository, action, change, diff, selection)
  } catch (error) {
    throw asReviewError(error, GitReviewStageError)
  }
  return { action, succeeded: [change.path], failed: [], partial: false }
}

/** Some files are changed as a whole or not at all. */
function assertPartial(action: ReviewFileAction, change: FileChange, { kind, mode }: ReviewFileDiff): void {
  // The first three digits tell the type: 100644 and 100755 are both plain files, so a changed
  // executable bit passes, while 100644 against 120000 is refused. A side that doesn't exist has
  // no mode and makes no type change.
  const isOtherType = mode.old !== null && mode.new !== null && mode.old.slice(0, 3) !== mode.new.slice(0, 3)
  const reason = change.hasConflict ? 'conflicted' : kind !== 'text' ? kind : isOtherType ? 'type-changed' : null
  if (reason) throw new GitReviewStageError(`partial ${action} is not supported for ${reason} files`)
}

async function apply(
  repository: Repository,
  action: ReviewFileAction,
  change: FileChange,
  diff: ReviewFileDiff,
  selection: LineSelection,
): Promise<void> {
  // Sizes are enough to compare, because the chosen lines are a subset without duplicates. A hunk
  // missing from the selection gives undefined and makes this false.
  const isWhole = diff.hunks.every(
    ({ index, selectableLines }) => selection.get(index)?.size === selectableLines.length,
  )
  const { status } = change
  const comesOrGoes = status === 'added' || status === 'untracked' || status === 'deleted'
  if (comesOrGoes && (await refusalOf(repository, action, change))) {
    throw new GitReviewStageError(`${action} is not possible: something else stands in the place of the file`)
  }
  if (comesOrGoes && isWhole) return runFileAction(repository, action, [change])
  if (comesOrGoes && status !== 'deleted' && action === 'stage') {
    return stageNewContent(repository, diff, selection)
  }
  if (action === 'discard' && status !== 'deleted' && (await discardLines(repository, change, diff, selection))) return
  // Bringing lines of a deleted file back is a forward patch that creates the file, so it isn't
  // reversed.
  const isReturning = status === 'deleted' && action !== 'stage'
  const patch = isReturning
    ? returningPatch(diff, selection)
    : partialPatch(diff, selection, action === 'stage' ? 'old' : 'new')
  if (patch === null) throw new GitReviewStageError('none of the lines has changed')
  const place = action === 'discard' ? [] : ['--cached']
  const direction = action === 'stage' || isReturning ? [] : ['--reverse']
  // The setting overrides the user's own, so that context has to match exactly.
  await repository.write(
    ['-c', 'apply.ignoreWhitespace=no', 'apply', ...place, ...direction, '--whitespace=nowarn', '-'],
    {
      stdin: bytesOfText(patch),
    },
  )
}

/**
 * A diff that hides white space shows the lines around a change as they are now. A patch has to name them as the index
 * has them.
 */
async function withStoredContext(
  repository: Repository,
  { status, oldOid }: FileChange,
  diff: ReviewFileDiff,
): Promise<ReviewFileDiff> {
  if (status === 'untracked' || oldOid === null) return diff
  const stored = textOfBytes(await repository.readBytes(['cat-file', 'blob', oldOid])).split('\n')
  const asStored = (line: DiffLine): DiffLine => {
    const { type, oldLineNumber } = line
    if (type !== 'context' || oldLineNumber === null) return line
    const content = stored[oldLineNumber - 1] ?? line.content
    return { ...line, content, noTrailingNewLine: oldLineNumber === stored.length }
  }
  return { ...diff, hunks: diff.hunks.map((hunk) => ({ ...hunk, lines: hunk.lines.map(asStored) })) }
}

/** A file that the index doesn't know has nothing to put a patch on. Its chosen lines are stored as git stores the file. */
async function stageNewContent(repository: Repository, diff: ReviewFileDiff, selection: LineSelection): Promise<void> {
  const lines = diff.hunks.flatMap((hunk: DiffHunk) =>
    hunk.lines.filter(({ index }) => selection.get(hunk.index)?.has(index)),
  )
  const content = lines.map((line) => line.content + (line.noTrailingNewLine ? '' : '\n')).join('')
  // With the path given, git applies the filters and line end rules that its attributes set for
  // this file.
  const stored = await repository.write(['hash-object', '-w', '--stdin', '--path', diff.path], {
    stdin: bytesOfText(content),
  })
  // The record ends in NUL, so a name with quotes or newlines needs no quoting.
  await repository.write(['update-index', '--add', '-z', '--index-info'], {
    stdin: bytesOfText(`${diff.mode.new ?? '100644'} ${stored.stdout.trim()}\t${diff.path}\0`),
  })
}
