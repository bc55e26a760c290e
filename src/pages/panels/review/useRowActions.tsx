/*
 * Works out which stage, unstage and discard actions a row of the review offers, and what its menu
 * holds. The section of a row decides the kinds of action, the kind of row decides their object:
 * all files of a section, one file, a hunk or the chosen lines. The work itself goes through the
 * Writing that is passed in. The menu is built from the same actions as the buttons, so both run
 * the same code.
 */
import type { ReviewFileAction } from '@marnu/maker-shared/channels'
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { Copy, ExternalLink, Minus, Plus, Undo2 } from 'lucide-react'
import { tellFailure } from '../../common/tellFailure'
import { keyLabel, REVIEW_KEYS } from '../../common/viewKeys'
import { bridgeOf } from '../../host'
import { type Translate, useText } from '../../texts'
import { copyText } from '../../ui/copyText'
import type { MenuEntry } from '../../ui/Menu'
import { notices } from '../../ui/notices'
import type { RowAction, RowActions } from './list/DiffList'
import type { ChosenLines } from './list/selection'
import type { ListRow } from './model/listRows'
import type { ReviewSection } from './model/reviewSections'
import type { Writing } from './writing/useWriting'

interface RowActionsOptions {
  readonly sessionId: string
  readonly isWritable: boolean
  readonly chosen: ChosenLines | null
  readonly writing: Writing
  /** The row under an action may go away with it; then the list has the focus. */
  readonly keepFocus: () => void
  readonly onChoose: (chosen: ChosenLines | null) => void
}

const ICONS = { stage: <Plus size={15} />, unstage: <Minus size={15} />, discard: <Undo2 size={15} /> } as const

/** What can be done with sections, files, hunks and chosen lines. */
export function useRowActions(options: RowActionsOptions): RowActions {
  const { sessionId, isWritable, chosen, writing, keepFocus, onChoose } = options
  const t = useText()

  const make = (
    kinds: readonly ReviewFileAction[],
    object: 'all' | 'file' | 'hunk' | 'lines',
    run: (action: ReviewFileAction) => Promise<void>,
    count = 0,
  ) =>
    kinds.map(
      (id): RowAction => ({
        id,
        icon: ICONS[id],
        label: t(`rightSidebar.review.do.${id}.${object}`, { count }),
        // The focus moves to the list before the work starts, and once more when it has settled,
        // done or failed, because the row that held it may be gone by then.
        run: () => {
          keepFocus()
          void run(id).finally(keepFocus)
        },
      }),
    )

  const actionsOf = (row: ListRow): readonly RowAction[] => {
    const kinds = isWritable ? kindsFor(row.section) : []
    if (row.kind === 'rest') return []
    if (row.kind === 'section') {
      const diffs = row.section.files.map(({ diff }) => diff)
      return make(kinds, 'all', (action) => writing.files(action, diffs))
    }
    const { diff, file } = row
    if (row.kind !== 'diff') {
      return make(kinds, 'file', (action) => writing.files(action, [diff]))
    }
    // With a conflict, single hunks offer nothing. The row of the file itself has already got its
    // actions above.
    if (diff.hasConflict) return []
    const { hunk } = row.row
    // The choice counts only in the hunk it was made in, compared as an object. With two lines
    // chosen here the action is for 'lines' with a count of 2; any other hunk gets null, which
    // means the whole hunk.
    const lines = chosen?.fileKey === file.key && chosen.hunk === hunk ? [...chosen.lines] : null
    const run = async (action: ReviewFileAction) => {
      // The choice is dropped once the call resolves, which it also does when the user declines
      // the discard.
      await writing.hunk(action, diff, hunk, lines)
      onChoose(null)
    }
    return make(kinds, lines ? 'lines' : 'hunk', run, lines?.length)
  }

  const menuOf = (row: ListRow): readonly MenuEntry[] => {
    const entries: MenuEntry[] = actionsOf(row).map(({ id, label, icon, run }) => ({
      ...{ label, icon, onSelect: run },
      shortcut: keyLabel(id === 'discard' ? REVIEW_KEYS.discard : REVIEW_KEYS.stage),
      danger: id === 'discard',
    }))
    // The marked text is taken while the entries are built, so the copy holds what was marked
    // then, whatever is selected at the click.
    const marked = window.getSelection()?.toString()
    if (marked)
      entries.push({ label: t('rightSidebar.review.copy'), icon: <Copy size={14} />, onSelect: copy(marked, t) })
    if (row.kind === 'section' || row.kind === 'rest') return entries
    if (entries.length) entries.push({ kind: 'separator' })
    // A deleted file has nothing to open, and the rows of 'turns' don't offer it either. The path
    // can still be copied for both.
    if (row.section.id !== 'turns' && row.diff.status !== 'deleted') {
      entries.push({
        label: t('rightSidebar.review.openFile'),
        icon: <ExternalLink size={14} />,
        onSelect: () => void openFile(sessionId, row.diff),
      })
    }
    entries.push({
      label: t('rightSidebar.review.copyPath'),
      icon: <Copy size={14} />,
      onSelect: copy(row.diff.path, t),
    })
    return entries
  }

  return { actionsOf, menuOf }
}

/**
 * Sections other than staged and unstaged can only be looked at, so they get no actions.
 */
function kindsFor({ id }: ReviewSection): readonly ReviewFileAction[] {
  if (id === 'staged') return ['unstage']
  return id === 'unstaged' ? ['discard', 'stage'] : []
}

const copy = (text: string, t: Translate) => () => {
  copyText(text).catch(() => notices.error(t('chat.copyFailed')))
}

async function openFile(sessionId: string, { path }: ReviewFileDiff): Promise<void> {
  await tellFailure(() => bridgeOf(sessionId).review.openFile({ sessionId, path }))
}
