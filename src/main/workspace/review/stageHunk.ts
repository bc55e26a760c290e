import type { FileBatchResult, HunkStageRequest, ReviewFileAction } from '@marnu/maker-shared/channels'
import { bytesOfText } from '@marnu/maker-shared/diffs/byteText'
import type { DiffHunk, ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { readCappedFileDiff } from './fileDiffs'
import { type LineSelection, mapWhitespaceHiddenStageSelection, partialPatch } from './partialPatch'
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
  const read = (isHidden: boolean) =>
    readCappedFileDiff(repository, WORKING_COMPARISONS[action === 'unstage' ? 'staged' : 'unstaged'], change, {
      ignoreWhitespace: isHidden,
    })
  const seen = await read(ignoreWhitespace)
  const hunk = seen.hunks.find(({ index }) => index === hunkIndex)
  if (!hunk) return throwIpcError('INVALID_PARAMS', 'hunk not found')
  const chosen = new Set(
    lineIndices ? hunk.selectableLines.filter((at) => lineIndices.includes(at)) : hunk.selectableLines,
  )
  if (!chosen.size) return throwIpcError('INVALID_PARAMS', 'none of the lines has changed')
  const selection = new Map([[hunkIndex, chosen]])
  // What is hidden can stay as it is where a patch is taken back, but a patch must fit what it is put on.
  const mustMap = ignoreWhitespace && action === 'stage'
  const diff = mustMap ? await read(false) : seen
  assertPartial(action, change, diff)
  // The agent may have written to the file while its diff was read.
  const paths = target.oldPath === null ? [target.path] : [target.oldPath, target.path]
  freshTargetFinder(await readStatus(repository, working.scope, paths), action)(target)
  try {
    await apply(
      repository,
      action,
      change,
      diff,
      mustMap ? mapWhitespaceHiddenStageSelection(seen.hunks, diff.hunks, selection) : selection,
    )
  } catch (error) {
    throw asReviewError(error, GitReviewStageError)
  }
  return { action, succeeded: [change.path], failed: [], partial: false }
}

/** Some files are changed as a whole or not at all. */
function assertPartial(action: ReviewFileAction, change: FileChange, { kind, mode }: ReviewFileDiff): void {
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
  const isWhole = diff.hunks.every(
    ({ index, selectableLines }) => selection.get(index)?.size === selectableLines.length,
  )
  const { status } = change
  const comesOrGoes = status === 'added' || status === 'untracked' || status === 'deleted'
  if (comesOrGoes && isWhole) {
    if (await refusalOf(repository, action, change)) {
      throw new GitReviewStageError(`${action} is not possible: something else stands in the place of the file`)
    }
    return runFileAction(repository, action, [change])
  }
  if (status === 'deleted' && action !== 'stage') {
    throw new GitReviewStageError(`partial ${action} is not supported for deleted files`)
  }
  if (comesOrGoes && status !== 'deleted' && action === 'stage') {
    return stageNewContent(repository, diff, selection)
  }
  const patch = partialPatch(diff, selection, action === 'stage' ? 'old' : 'new')
  if (patch === null) throw new GitReviewStageError('none of the lines has changed')
  const place = action === 'discard' ? [] : ['--cached']
  const direction = action === 'stage' ? [] : ['--reverse']
  await repository.write(
    ['-c', 'apply.ignoreWhitespace=no', 'apply', ...place, ...direction, '--whitespace=nowarn', '-'],
    {
      stdin: bytesOfText(patch),
    },
  )
}

/** A file that the index doesn't know has nothing to put a patch on. Its chosen lines are stored as git stores the file. */
async function stageNewContent(repository: Repository, diff: ReviewFileDiff, selection: LineSelection): Promise<void> {
  const lines = diff.hunks.flatMap((hunk: DiffHunk) =>
    hunk.lines.filter(({ index }) => selection.get(hunk.index)?.has(index)),
  )
  const content = lines.map((line) => line.content + (line.noTrailingNewLine ? '' : '\n')).join('')
  const stored = await repository.write(['hash-object', '-w', '--stdin', '--path', diff.path], {
    stdin: bytesOfText(content),
  })
  await repository.write(['update-index', '--add', '-z', '--index-info'], {
    stdin: bytesOfText(`${diff.mode.new ?? '100644'} ${stored.stdout.trim()}\t${diff.path}\0`),
  })
}
