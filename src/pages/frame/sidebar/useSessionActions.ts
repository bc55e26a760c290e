/*
 * Carries out what the user does with a session: open, rename, pin, archive, restore, delete or
 * hand over. Changes of name, pin and status go through sessionList or archivedSessions, and
 * showFailure tells of those that fail. Archiving takes the most steps: it may ask first, then
 * closes the pane, moves on to another session, changes the status and offers an undo.
 */
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { useCallback } from 'react'
import { useNavigate } from 'react-router'
import { NEW_SESSION_PATH, sessionPath } from '../../common/places'
import { showFailure } from '../../common/tellFailure'
import { bridgeOf } from '../../host'
import { chatSelection, sessionAfterDeletion } from '../../stores/chatSelection'
import { sessionActivity } from '../../stores/sessions/sessionActivity'
import { archivedSessions, sessionList } from '../../stores/sessions/sessionList'
import { translate } from '../../texts'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'
import { sessionPanes } from '../panes/SessionPaneStore'
import { arrangement } from './arrangement'
import { pinOfSession } from './groupSessions'

export const { isAtWork } = sessionActivity

/**
 * A promise that is kept does not mean that the change was made: it is kept as well after a
 * failure, an empty title or a declined question.
 */
export interface SessionActions {
  open(sessionId: string): void
  rename(row: SessionRow, title: string): Promise<void>
  pin(row: SessionRow, isPinned: boolean): void
  /** `order`: the ids as they stand in the list, to go on with the next when the open session leaves. */
  archive(row: SessionRow, order: readonly string[]): Promise<void>
}

/**
 * The functions stay the same as long as navigate does, but the object around them is new on each
 * render.
 */
export function useSessionActions(): SessionActions {
  const navigate = useNavigate()
  const open = useCallback((sessionId: string) => void navigate(sessionPath(sessionId)), [navigate])

  const rename = useCallback(async (row: SessionRow, title: string) => {
    const name = title.trim()
    if (!name) return
    await sessionList.rename(row.id, name).catch(showFailure)
  }, [])

  const pin = useCallback((row: SessionRow, isPinned: boolean) => {
    sessionList.setPinned(row, isPinned).catch(showFailure)
    // Pinned again some day, it stands on top and not where it was.
    const entryId = pinOfSession(row.id)
    if (!isPinned && arrangement.getSnapshot().pinnedOrder.includes(entryId)) {
      arrangement.changePins({ kind: 'remove', entryId }).catch(showFailure)
    }
  }, [])

  const archive = useCallback(
    async (row: SessionRow, order: readonly string[]) => {
      if (!(await isSureToStop(row))) return
      // Has to be read before the pane closes and the page changes, since both the failure and the
      // undo below rely on what was open at first.
      const selection = chatSelection.getSnapshot()
      const isOpen = selection?.kind === 'session' && selection.sessionId === row.id
      // Beside others, the session leaves its room to them.
      const neighbour = sessionPanes().close(row.id)
      // A neighbouring pane comes first, then the session that follows in the list, and with
      // neither of them the page for a new session.
      const next = neighbour ?? sessionAfterDeletion(order, row.id, new Set([row.id]))
      if (isOpen) void navigate(next ? sessionPath(next) : NEW_SESSION_PATH)
      try {
        await sessionList.setStatus(row, 'archived')
      } catch (failure) {
        // The page was left before the status changed, so a failure leads back to the session. The
        // return keeps the success notice away.
        if (isOpen) open(row.id)
        return showFailure(failure)
      }
      notices.success(translate('sessionList.archived', { title: row.title || translate('sessionList.untitled') }), {
        label: translate('sessionList.undo'),
        onSelect: () => {
          // Beside a neighbour the user has gone on with that one, so the undo only brings the row
          // back and does not change the page.
          if (isOpen && !neighbour) open(row.id)
          sessionList.setStatus(row, 'active').catch(showFailure)
        },
      })
    },
    [navigate, open],
  )

  return { open, rename, pin, archive }
}

/**
 * Needs a text for each reason with which a hand-over can be turned down, since the reason is used
 * as the key.
 */
const HAND_OVER_PROBLEMS = {
  'no-worktree': 'sessionList.handOver.noWorktree',
  busy: 'sessionList.handOver.busy',
  shared: 'sessionList.handOver.shared',
  changes: 'sessionList.handOver.changes',
  'files-in-the-way': 'sessionList.handOver.filesInTheWay',
  'no-branch': 'sessionList.handOver.noBranch',
} as const

/** A session that works in a worktree goes on in the project's main folder. */
export async function handOverSession({ id, title }: SessionRow): Promise<void> {
  try {
    const answer = await bridgeOf(id).worktrees.handOver(id)
    if (answer.ok) {
      notices.success(translate('sessionList.handOver.done', { title: title || translate('sessionList.untitled') }))
      // One notice names the first file and counts the rest: with three files left behind it shows
      // the first and the number 2.
      const [first, ...others] = answer.leftBehind
      if (first) notices.info(translate('sessionList.handOver.leftBehind', { file: first, others: others.length }))
    } else notices.error(translate(HAND_OVER_PROBLEMS[answer.reason]))
  } catch (failure) {
    showFailure(failure)
  }
}

export function restoreSession(row: SessionRow): void {
  archivedSessions.setStatus(row, 'active').catch(showFailure)
}

/** Deletes for good, after a question. True when the user was sure. */
export async function deleteSession(row: SessionRow): Promise<boolean> {
  const isSure = await confirm({
    title: translate('sessionList.deleteTitle', { title: row.title || translate('sessionList.untitled') }),
    description: translate(
      managedWorktreePlace(row.workingDir) ? 'sessionList.deleteWorktreeText' : 'sessionList.deleteText',
    ),
    confirmText: translate('sessionList.deleteConfirm'),
    destructive: true,
  })
  if (isSure) {
    // The pane closes first, so that it does not go on showing a session that is being deleted.
    sessionPanes().close(row.id)
    archivedSessions.setStatus(row, 'deleted').catch(showFailure)
  }
  // Tells only what the user answered. The deletion is still under way then, and may fail later
  // with a notice of its own.
  return isSure
}

/** The host stops the agent of an archived session, since nobody looks at it any more. */
async function isSureToStop(row: SessionRow): Promise<boolean> {
  // An idle session has nothing to stop, so it is archived without a question.
  if (!isAtWork(row.id)) return true
  return confirm({
    title: translate('sessionList.archiveRunning'),
    description: translate('sessionList.archiveRunningText'),
    confirmText: translate('sessionList.stopAndArchive'),
  })
}
