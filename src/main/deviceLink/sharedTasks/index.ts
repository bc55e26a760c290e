/*
 * Joins the two halves of session sharing, the sessions hosted here and those of others, and puts
 * both behind one set of router channels. A request has its ids or link checked first and then
 * goes to the half it concerns, while status changes of sessions come in beside it and can end a
 * share. Both halves work with the same task service, clock and log. When guests have to go, the
 * hosting half calls back into shutOut, which deals with their access and their running work
 * together.
 */
import { rm } from 'node:fs/promises'
import { isReachable } from '@marnu/host-files/isReachable'
import { sharedTaskChannels } from '@marnu/maker-shared/channels'
import { invitationLink, MAX_INVITATION_CHARS } from '@marnu/maker-shared/deviceLink/sharedTasks'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { requireString } from '../../foundation/arguments'
import { type Clock, systemClock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import { createStops } from '../../foundation/stops'
import type { AskDirectory } from '../controller/directory'
import type { GuestPeer } from '../guests'
import { createGuestDoor } from './guestDoor'
import { createHostedTasks } from './hostedTasks'
import { createJoinedTasks, type JoinedTasksOptions } from './joinedTasks'
import { createTaskService } from './taskService'

export interface SharedTasksOptions extends Pick<JoinedTasksOptions, 'file' | 'server' | 'self' | 'line'> {
  readonly router: Pick<Router, 'serve' | 'dispatch'>
  readonly owner: OwnerWork
  readonly askService: AskDirectory
  readonly shutOutGuests: (isMeant: (guest: GuestPeer) => boolean) => Promise<void>
  /** Without a guest it ends the work of all. */
  readonly endGuestWork: (sessionId: string, memberId?: string) => Promise<void>
  readonly onStatusChanged: (listener: (session: SessionRow) => void) => () => void
  /** Whether the session goes on on another computer. */
  readonly isElsewhere: (sessionId: string) => boolean
  /** Stands there once the owner has signed out. */
  readonly signedOutFile: string
  /** The user has shared a session, or joined one. */
  readonly onSharingChanged: () => void
  readonly clock?: Clock
}

/** Sessions that the user shares with people who have accounts of their own, and those of others that he is in. */
export async function createSharedTasks(options: SharedTasksOptions) {
  const { router, owner, askService, shutOutGuests, endGuestWork, clock = systemClock } = options
  const log = createLogger('shared-tasks')
  const service = createTaskService(askService)
  const { signedOutFile } = options
  // The sign-out mark is looked at here and removed only after the hosted tasks were created. If
  // creating them throws, the mark stays, and the next start finds it again.
  const hosted = await createHostedTasks({
    ...{ owner, service, clock, log, isAllOver: await isReachable(signedOutFile) },
    // Without a memberId this means the guests of the whole shared task. With one, only that
    // member's connections match, and guests of other shared tasks are left alone in both cases.
    async shutOut({ sharedTaskId, sessionId }, memberId) {
      const isMeant = (guest: GuestPeer) =>
        guest.scope === 'sharedTask' &&
        guest.scopeId === sharedTaskId &&
        (memberId === undefined || guest.memberId === memberId)
      // Both are started and waited for even if one fails. A failure is only logged, so it doesn't
      // reject for the caller.
      const ends = await Promise.allSettled([shutOutGuests(isMeant), endGuestWork(sessionId, memberId)])
      // They can't do anything more all the same.
      for (const end of ends) {
        if (end.status === 'rejected') log.warn('what a guest has begun may go on', { error: errorText(end.reason) })
      }
    },
  })
  await rm(signedOutFile, { force: true })
  // The clock stands after the spread, so that the default also wins over a clock that was left
  // out of the options.
  const joined = createJoinedTasks({ ...options, service, clock, log })
  const requireId = (value: unknown, name = 'sessionId') => requireString(value, name, { maxLength: 200 })

  async function titleOf(sessionId: string): Promise<string> {
    const row = await owner.db.queryOne<{ title: string | null }>(
      "SELECT title FROM sessions WHERE id = ? AND status <> 'deleted'",
      [sessionId],
    )
    // A session with a null title can be shared and gets an empty one. A deleted or unknown id
    // throws here, before hosted.invite is called.
    return row ? (row.title ?? '') : throwIpcError('NOT_FOUND', 'there is no such session')
  }

  const stops = createStops(log)
  stops.add(
    hosted.dispose,
    joined.dispose,
    options.onStatusChanged(({ id, status }) => {
      // Archiving alone doesn't end a share: with status 'archived' and isElsewhere false, the
      // guests keep the session.
      const isGone = status === 'deleted' || (status === 'archived' && options.isElsewhere(id))
      if (isGone) hosted.end(id).catch((error) => log.warn('a session that has gone is still shared', error))
    }),
    router.serve(sharedTaskChannels, {
      sharedTasks: {
        read: (_, id) => hosted.read(requireId(id)),
        async invite(_, id) {
          const sessionId = requireId(id)
          const invitation = await hosted.invite(sessionId, await titleOf(sessionId))
          options.onSharingChanged()
          return invitationLink({ invitation, server: options.server() })
        },
        removeGuest: (_, id, memberId) => hosted.removeGuest(requireId(id), requireId(memberId, 'memberId')),
        end: (_, id) => hosted.end(requireId(id)),
        joined: {
          list: joined.list,
          async join(_, link) {
            const session = await joined.join(requireString(link, 'link', { maxLength: MAX_INVITATION_CHARS }))
            options.onSharingChanged()
            return session
          },
          // Here the id is that of the shared task, not of the session as in the calls above.
          leave: (_, id) => joined.leave(requireId(id, 'sharedTaskId')),
        },
      },
    }),
  )
  return {
    letGuestIn: createGuestDoor({ hosted, router, owner }),
    closeAll: hosted.closeAll,
    dispose: stops.dispose,
  }
}
