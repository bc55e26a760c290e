/*
 * Counts the sessions that want the user for the badge at the app's icon, and remembers which
 * sessions the main window marks by itself. Changes of activity or status and the opening of an
 * owner ask for a count, which runs after a short delay for all of them together. It takes the
 * sessions from the activity records and has the owner's database leave out those that aren't
 * listed, aren't active or come from the scheduler.
 */
import { type MarkedSessions, settingsChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { wantsUser } from '@marnu/maker-shared/sessionActivity'
import type { ShellBadge } from '../../shell/types'
import type { Accounts } from '../accounts'
import { requireBoolean, requireObject, requireString } from '../foundation/arguments'
import type { Clock } from '../foundation/clock'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import type { Logger } from '../foundation/types'
import { IS_LISTED, type SessionRecords } from '../sessions'
import { GATHERING_MS } from './turnNotices'

export interface AttentionOptions {
  readonly router: Pick<Router, 'serve'>
  readonly badge: ShellBadge
  readonly accounts: Pick<Accounts, 'onOwnerOpened'>
  readonly captureOwner: CaptureOwner
  readonly records: Pick<SessionRecords, 'activity' | 'onStatusChanged'>
  readonly clock: Clock
  readonly log: Logger
}

/** How many sessions want the user, at the app's icon, and which of them the main window shows by itself. */
export function createAttention(options: AttentionOptions) {
  const { router, badge, accounts, captureOwner, records, clock, log } = options
  let shown = 0
  let cancelTimer: (() => void) | undefined
  let marked = NOTHING_MARKED

  function show(count: number): void {
    // The badge is touched only when the number differs from the last one that was sent.
    if (count !== shown) void badge.set(count)
    shown = count
  }

  function countSoon(): void {
    // The first change starts the timer and later ones join it. They don't start it anew, so a
    // steady flow of changes can't put the count off for ever.
    cancelTimer ??= clock.setTimer(() => {
      // Cleared before the count begins: a change that comes during the count then starts a timer
      // of its own and isn't lost.
      cancelTimer = undefined
      count().catch((error) => log.warn('how many sessions want the user is not known', { error }))
    }, GATHERING_MS)
  }

  /** Of those that the user finds in the list. Schedules tell of their own. */
  async function count(): Promise<void> {
    // Captured before the first wait, so that the query and the check at the end concern the same
    // owner.
    const owner = captureOwner()
    const activities = await records.activity.read()
    const wanting = activities.flatMap(({ sessionId, phase }) => (wantsUser(phase) ? [sessionId] : []))
    // With no candidates the answer is known without a query.
    if (!wanting.length) return show(0)
    // All ids travel as one JSON parameter, whatever their number. Of three that want the user,
    // one of them from the scheduler, the badge shows 2.
    const found = await owner.db.queryOne<{ readonly count: number }>(
      `SELECT count(*) AS count FROM sessions WHERE id IN (SELECT value FROM json_each(?))
         AND status = 'active' AND source <> 'scheduler' AND ${IS_LISTED}`,
      [JSON.stringify(wanting)],
    )
    // Another owner may have come during the query; the number of the former one must not appear
    // then.
    if (owner.isCurrent()) show(found?.count ?? 0)
  }

  const stops = createStops()
  stops.add(
    router.serve(settingsChannels.attention, {
      setMarked(_caller, value) {
        const { isListShown, sessionIds } = requireObject(value, 'marked')
        // Replaces the former marks as a whole. Both parts are checked before the assignment, so a
        // bad value throws and leaves the old marks in place.
        marked = { isListShown: requireBoolean(isListShown, 'isListShown'), sessionIds: parseIds(sessionIds) }
      },
    }),
    records.activity.onChanged(countSoon),
    records.onStatusChanged(countSoon),
    accounts.onOwnerOpened(() => {
      // An owner may open with sessions that already want the user, and no change would tell of
      // those.
      countSoon()
      // Nobody sees whose sessions they were.
      return () => {
        show(0)
        marked = NOTHING_MARKED
      }
    }),
    () => cancelTimer?.(),
  )
  return {
    /** The main window shows by itself that this session wants the user. */
    isMarked: (sessionId: string): boolean => marked.isListShown || marked.sessionIds.includes(sessionId),
    dispose: stops.dispose,
  }
}

const NOTHING_MARKED: MarkedSessions = { isListShown: false, sessionIds: [] }

function parseIds(value: unknown): readonly string[] {
  if (!Array.isArray(value)) throwIpcError('INVALID_PARAMS', 'sessionIds must be a list')
  // One id that is no string refuses the whole list.
  return value.map((id) => requireString(id, 'sessionId'))
}
