/*
 * Turns diffs into the Chinese Markdown that the reviewer reads about changes.
 * changeEvidenceSection chooses between the uncommitted changes, the branch and the change set of
 * the last turn, and passes shares of its character budget down until diffSection spends them
 * patch by patch. additionalRepositoriesSection does the same for each further repository. Entries
 * with sensitive paths are filtered out before their names or patches are written.
 */
import type { CappedDiffs, ReviewData } from '@marnu/maker-shared/channels'
import type { DiffSource, ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { hasChanges, type RepositoryEvidence } from '../evidence/evidenceRepositories'
import { MAX_DIFF_CHARS, MAX_LISTED_FILES } from '../limits'
import { isSensitiveChange } from '../unreviewedPaths'
import { clip, fenced, inline } from './promptText'

const SOURCES: Readonly<Record<DiffSource, string>> = {
  staged: '已暂存',
  unstaged: '未暂存',
  commit: '本轮改动',
  branch: '分支',
}

type DiffEntry = Pick<
  ReviewFileDiff,
  'path' | 'oldPath' | 'source' | 'status' | 'additions' | 'deletions' | 'rawPatch' | 'rawHeader'
>

/** Room for what is said of the patches that are not shown: it must not be cut off itself. */
const REMARKS_CHARS = 200

/** The patches, as many as there is room for. */
export function diffSection(entries: readonly DiffEntry[], room = MAX_DIFF_CHARS): string {
  // Done first, so that sensitive entries take no room; only their number is told at the end.
  const shown = entries.filter((entry) => !isSensitiveChange(entry))
  const pieces: string[] = []
  // With the default room of 60 000 characters, 59 800 are for the patches.
  let budget = room - REMARKS_CHARS
  for (const { path, source, status, additions, deletions, rawPatch, rawHeader } of shown) {
    // Entries are served in their order: the first ones get the room, the last one shown may be
    // cut, and the rest are only counted.
    if (budget <= 0) break
    const heading = `### ${inline(path)}（${SOURCES[source]}；${status}；+${additions}/-${deletions}）\n\n`
    const patch = rawPatch || rawHeader || '（没有可用的文本补丁）'
    // The patch is cut, not its fence: what follows would else belong to it.
    const piece = heading + fenced('diff', clip(patch, Math.max(0, budget - heading.length - 20)))
    pieces.push(piece)
    // The 2 stands for the blank line that joins the pieces.
    budget -= piece.length + 2
  }
  // Counted before a remark is pushed, while each piece still stands for one entry: 5 shown and 3
  // pieces leave 2.
  const left = shown.length - pieces.length
  if (left > 0) pieces.push(`另有 ${left} 个文件的改动未放入提示；请用只读工具检查当前工作区。`)
  const dropped = entries.length - shown.length
  if (dropped > 0) pieces.push(`已排除 ${dropped} 个敏感路径的改动；不得读取或评判其内容。`)
  return pieces.join('\n\n')
}

/** Changes of which only the list was read. */
export function cappedBucketSection(label: string, { reason, stats, files }: CappedDiffs): string {
  // Filtered before the slice, so that sensitive files use up none of the 500 places.
  const lines = files
    .filter((file) => !isSensitiveChange(file))
    .slice(0, MAX_LISTED_FILES)
    .map(({ path, status, additions, deletions, isBinary, isSubmodule }) => {
      const marks = `${isBinary ? '；二进制' : ''}${isSubmodule ? '；子模块' : ''}`
      return `- ${inline(path)}（${status}；+${additions}/-${deletions}${marks}）`
    })
  return clip(
    [
      `### ${label}变更仅有摘要`,
      '',
      `触发的限制：${inline(reason)}；共 ${stats.fileCount} 个文件、${stats.totalChangedLines} 行改动。请用只读工具检查其中相关的非敏感文件，不得读取敏感路径，也不得声称补丁覆盖了全部改动。`,
      '',
      ...lines,
    ].join('\n'),
    MAX_DIFF_CHARS,
  )
}

/**
 * Staged changes come first and so win when the room is short. Capped ones have no patches here
 * and are added as lists.
 */
export function workspaceDiffSection({ diffs }: ReviewData, budget = MAX_DIFF_CHARS): string {
  const { staged, unstaged, capped } = diffs
  return section(
    [
      staged.length + unstaged.length > 0 && diffSection([...staged, ...unstaged], budget),
      capped.staged && cappedBucketSection(SOURCES.staged, capped.staged),
      capped.unstaged && cappedBucketSection(SOURCES.unstaged, capped.unstaged),
    ],
    'git status 显示有未提交的改动，但没有可嵌入的文本补丁；请用只读工具检查工作区中的文件。',
    budget,
  )
}

export function branchDiffSection(
  { diffs, capped }: NonNullable<RepositoryEvidence['branch']>,
  budget = MAX_DIFF_CHARS,
): string {
  return section(
    [diffs.length > 0 && diffSection(diffs, budget), capped && cappedBucketSection(SOURCES.branch, capped)],
    '分支相对其基线有改动，但没有可嵌入的文本补丁；请用只读工具检查这些文件。',
    budget,
  )
}

/**
 * Absent pieces are false or null and drop out. Only when none is left does `otherwise` tell the
 * reviewer to look for himself.
 */
function section(pieces: readonly (string | false | null)[], otherwise: string, budget: number): string {
  const present = pieces.filter(Boolean)
  return present.length ? clip(present.join('\n\n'), budget) : otherwise
}

interface ChangeEvidence extends Partial<Pick<RepositoryEvidence, 'workspace' | 'branch'>> {
  /** What the last turn changed, where git tells nothing. */
  readonly changeSet?: readonly DiffEntry[] | null
}

export function changeEvidenceSection(
  { workspace, branch, changeSet }: ChangeEvidence,
  budget = MAX_DIFF_CHARS,
): string {
  // Uncommitted changes are shown together with the branch, if there is one. With a budget of 60
  // 000 each then gets 30 000 - 40 = 29 960, and without a branch the workspace gets 59 960. The
  // change set is used only when the workspace is not dirty and there is no branch.
  if (workspace?.summary.dirty) {
    // Their headings need some of it, too.
    const share = (branch ? Math.floor(budget / 2) : budget) - 40
    const parts = [`### 当前未提交修改\n\n${workspaceDiffSection(workspace, share)}`]
    // Put in front, so that the reviewer reads the committed changes before those made on top of
    // them.
    if (branch) parts.unshift(`### 已提交分支改动\n\n${branchDiffSection(branch, share)}`)
    return clip(parts.join('\n\n'), budget)
  }
  if (branch) return branchDiffSection(branch, budget)
  return changeSet?.length ? diffSection(changeSet, budget) : '（无 Git 补丁。）'
}

/** What of a repository the reviewer has before him. */
export function repositoryCoverage({ workspace, branch, branchUnavailableReason }: RepositoryEvidence): string {
  const { dirty, totalFiles, stagedFiles, unstagedFiles, untrackedFiles } = workspace.summary
  const counts = `已暂存 ${stagedFiles}，未暂存 ${unstagedFiles}，未跟踪 ${untrackedFiles}`
  // For capped changes the number comes from the stats, otherwise from the list of diffs.
  const branchFiles = branch?.capped?.stats.fileCount ?? branch?.diffs.length
  const parts = [
    dirty && `${totalFiles} 个未提交文件（${counts}）`,
    branch && `本分支相对 ${inline(branch.baseRef ?? '')} 的 ${branchFiles} 个文件的已提交改动`,
    branchUnavailableReason && `无法读取已提交的分支差异（${inline(branchUnavailableReason)}），不得声称覆盖了这部分`,
  ]
  return parts.filter(Boolean).join('；') || '没有可嵌入的变更'
}

export function additionalRepositoriesSection(repositories: readonly RepositoryEvidence[], budget: number): string {
  // Shares are reckoned from all repositories given, also those that hasChanges drops afterwards.
  // A budget of 30 000 gives 5 repositories 6000 each; 8 would get 3750 and are raised to 4000.
  // The inner maximum avoids a division by zero for an empty list.
  const share = Math.max(4000, Math.floor(budget / Math.max(1, repositories.length)))
  return repositories
    .filter(hasChanges)
    .map((repository) =>
      [
        `## 其它仓库：${inline(repository.root)}`,
        `${repositoryCoverage(repository)}。磁盘上的当前代码是最终状态。`,
        changeEvidenceSection({ workspace: repository.workspace, branch: repository.branch }, share),
      ].join('\n\n'),
    )
    .join('\n\n')
}
