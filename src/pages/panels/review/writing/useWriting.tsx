/*
 * Carries out an action on whole files or on a hunk, in the same order each time: a discard asks
 * first, then the store does the work, then say tells what was done. Staging and unstaging skip
 * the question. When the user declines or the store gives no result, it ends without a word from
 * here.
 */
import type { ReviewFileAction, ReviewFileTarget } from '@marnu/maker-shared/channels'
import type { DiffHunk, ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { baseName } from '@marnu/maker-shared/paths'
import { visibleText } from '../../../common/visibleText'
import { useText } from '../../../texts'
import { confirm } from '../../../ui/confirm'
import type { ReviewStore } from '../ReviewStore'
import { DiscardedFiles } from './DiscardedFiles'

export interface Writing {
  files(action: ReviewFileAction, diffs: readonly ReviewFileDiff[]): Promise<void>
  /** Without lines the whole hunk. */
  hunk(action: ReviewFileAction, diff: ReviewFileDiff, hunk: DiffHunk, lines: readonly number[] | null): Promise<void>
}

/** Stages, unstages and discards. What would be lost is named and confirmed first, and what was done is said. */
export function useWriting(store: ReviewStore, say: (text: string) => void): Writing {
  const t = useText()

  // One path is told by its file name, several by their number, and an empty list isn't told at
  // all.
  const tell = (action: ReviewFileAction, paths: readonly string[]) => {
    const [only] = paths
    if (only === undefined) return
    say(
      paths.length === 1
        ? t(`rightSidebar.review.done.${action}`, { name: visibleText(baseName(only)) })
        : t(`rightSidebar.review.doneMany.${action}`, { count: paths.length }),
    )
  }

  const agreesToLose = async (diffs: readonly ReviewFileDiff[]): Promise<readonly ReviewFileTarget[] | null> => {
    // The store tells what a discard would take away before anything is asked. Without that answer
    // there is no question and no discard.
    const loss = await store.discardLoss(diffs)
    if (!loss) return null
    const [only] = loss.files
    const lost = new Set(loss.targets.map(({ path }) => path))
    // What was chosen but isn't among the targets: with a, b and c chosen and a and b as targets,
    // c is listed as left alone.
    const leftAlone = diffs.flatMap(({ path }) => (lost.has(path) ? [] : path))
    const isAgreed = await confirm({
      title:
        loss.files.length === 1 && only
          ? t('rightSidebar.review.discard.fileTitle', { name: visibleText(baseName(only.path)) })
          : t('rightSidebar.review.discard.filesTitle', { count: loss.targets.length }),
      description: <DiscardedFiles files={loss.files} leftAlone={leftAlone} />,
      confirmText: t('rightSidebar.review.discard.confirm'),
      destructive: true,
      mustBeRead: true,
    })
    // The targets of the store are handed on, not the chosen diffs, so that the files left alone
    // stay out of the discard.
    return isAgreed ? loss.targets : null
  }

  return {
    async files(action, diffs) {
      const targets = action === 'discard' ? await agreesToLose(diffs) : diffs
      // Ends here for a refusal, for a loss that couldn't be told and for an empty list alike.
      if (!targets?.length) return
      const result = await store.stageFiles(action, targets)
      if (result) tell(action, result.succeeded)
    },
    async hunk(action, diff, hunk, lines) {
      if (action === 'discard') {
        // The question counts the selectable lines when the whole hunk is meant; the store still
        // gets null for it.
        const chosen = lines ?? hunk.selectableLines
        const isAgreed = await confirm({
          title: t('rightSidebar.review.discard.linesTitle', {
            count: chosen.length,
            name: visibleText(baseName(diff.path)),
          }),
          description: <DiscardedLines hunk={hunk} lines={chosen} />,
          confirmText: t('rightSidebar.review.discard.confirm'),
          destructive: true,
          mustBeRead: true,
        })
        if (!isAgreed) return
      }
      const result = await store.stageHunk(action, diff, hunk, lines)
      // A hunk is told as done only if nothing failed, whereas files above are told by those that
      // succeeded.
      if (result && !result.failed.length) tell(action, [diff.path])
    },
  }
}

function DiscardedLines({ hunk, lines }: { readonly hunk: DiffHunk; readonly lines: readonly number[] }) {
  const t = useText()
  // Lines are indexes into hunk.lines. Only added and deleted ones are counted, and an index
  // without a line counts for neither.
  const count = (type: string) => lines.filter((index) => hunk.lines[index]?.type === type).length
  return t('rightSidebar.review.discard.linesText', { additions: count('add'), deletions: count('delete') })
}
