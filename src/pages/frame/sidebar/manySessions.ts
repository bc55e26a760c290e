import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import type { SessionRow, SessionStatus } from '@marnu/maker-shared/sessionRecords'
import type { NavigateFunction } from 'react-router'
import { NEW_SESSION_PATH, sessionPath } from '../../common/places'
import { chatSelection, sessionAfterDeletion } from '../../stores/chatSelection'
import type { AllSessions } from '../../stores/sessions/AllSessions'
import { archivedSessions, sessionList } from '../../stores/sessions/sessionList'
import { translate } from '../../texts'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'
import { sessionPanes } from '../panes/SessionPaneStore'
import { isAtWork } from './useSessionActions'

/** So many titles are named; of the others the number. */
const NAMED = 3

type Rows = readonly SessionRow[]

export interface ListPlace {
  /** The ids as they stand in the list, to go on with the next when the open session leaves. */
  readonly order: readonly string[]
  readonly navigate: NavigateFunction
}

/** Puts sessions away, after one question when some of them still work. True when the user was sure. */
export async function archiveMany(rows: Rows, place: ListPlace): Promise<boolean> {
  const working = rows.filter(({ id }) => isAtWork(id))
  const isSure =
    !working.length ||
    (await confirm({
      title: translate('arrangement.many.archiveTitle', { count: rows.length }),
      description: translate('arrangement.many.stillWorking', { titles: titlesOf(working) }),
      confirmText: translate('sessionList.stopAndArchive'),
    }))
  if (!isSure) return false
  const left = leave(rows, place)
  const failed = await changeAll(sessionList, rows, 'archived')
  left.reopenAmong(failed)
  if (failed.length) notices.error(translate('arrangement.many.notArchived', { titles: titlesOf(failed) }))
  const done = rows.filter((row) => !failed.includes(row))
  if (!done.length) return true
  notices.success(translate('arrangement.many.archived', { count: done.length }), {
    label: translate('sessionList.undo'),
    async onSelect() {
      left.reopenAmong(done)
      const stayed = await changeAll(sessionList, done, 'active')
      if (stayed.length) notices.error(translate('arrangement.many.notRestored', { titles: titlesOf(stayed) }))
    },
  })
  return true
}

/** Deletes for good, after one question that says how many and which of them still work. True when the user was sure. */
export async function deleteMany(list: AllSessions, rows: Rows, place: ListPlace): Promise<boolean> {
  const working = rows.filter(({ id }) => isAtWork(id))
  const hasWorktree = rows.some(({ workingDir }) => managedWorktreePlace(workingDir))
  const isSure = await confirm({
    title: translate('arrangement.many.deleteTitle', { count: rows.length }),
    description: [
      ...(working.length ? [translate('arrangement.many.stillWorking', { titles: titlesOf(working) })] : []),
      translate(hasWorktree ? 'arrangement.many.deleteWorktreeText' : 'arrangement.many.deleteText'),
    ].join(' '),
    confirmText: translate('sessionList.deleteConfirm'),
    destructive: true,
  })
  if (!isSure) return false
  const left = leave(rows, place)
  const failed = await changeAll(list, rows, 'deleted')
  left.reopenAmong(failed)
  if (failed.length) notices.error(translate('arrangement.many.notDeleted', { titles: titlesOf(failed) }))
  return true
}

export async function restoreMany(rows: Rows): Promise<void> {
  const failed = await changeAll(archivedSessions, rows, 'active')
  if (failed.length) notices.error(translate('arrangement.many.notRestored', { titles: titlesOf(failed) }))
}

/** Of a whole project, only what nobody needs now: pinned sessions stay, and those at work. */
export function selectBulkArchiveCandidates(rows: Rows, isRunning: (sessionId: string) => boolean) {
  const unpinned = rows.filter((row) => !row.pinnedAt)
  const candidates = unpinned.filter(({ id }) => !isRunning(id))
  return {
    candidates,
    skippedPinned: rows.length - unpinned.length,
    skippedRunning: unpinned.length - candidates.length,
  }
}

/** Answers those that could not be changed. */
async function changeAll(list: AllSessions, rows: Rows, status: SessionStatus): Promise<Rows> {
  const answers = await Promise.allSettled(rows.map((row) => list.setStatus(row, status)))
  return rows.filter((_, index) => answers[index]?.status === 'rejected')
}

/** Goes on with another session when the open one is among these. It comes back when it is one of those that stay. */
function leave(rows: Rows, { order, navigate }: ListPlace): { readonly reopenAmong: (staying: Rows) => void } {
  const ids = new Set(rows.map(({ id }) => id))
  const selection = chatSelection.getSnapshot()
  const openId = selection?.kind === 'session' && ids.has(selection.sessionId) ? selection.sessionId : null
  const neighbours = rows.map(({ id }) => sessionPanes().close(id))
  if (openId === null) return { reopenAmong() {} }
  const next = neighbours.findLast((id) => id && !ids.has(id)) ?? sessionAfterDeletion(order, openId, ids)
  void navigate(next ? sessionPath(next) : NEW_SESSION_PATH)
  return {
    reopenAmong(staying) {
      if (staying.some(({ id }) => id === openId)) void navigate(sessionPath(openId))
    },
  }
}

function titlesOf(rows: Rows): string {
  const titles = rows.slice(0, NAMED).map(({ title }) => `“${title || translate('sessionList.untitled')}”`)
  const others = rows.length - titles.length
  return [...titles, ...(others ? [translate('arrangement.many.others', { count: others })] : [])].join(', ')
}
