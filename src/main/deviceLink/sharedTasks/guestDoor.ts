/*
 * Turns a peer into a pair of functions bound to the one session he was invited to, or into a
 * refusal. Membership is refreshed first, and then looked up again for every request and push,
 * since the guest can be removed while he is connected. A request is decoded, checked if it sends
 * a message, dispatched under a guest caller and cut down by the guest's view before it goes back.
 * Pushes pass through the same view.
 */
import { sessionChannels } from '@marnu/maker-shared/channels'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf } from '@marnu/maker-shared/records'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import { type LetGuestIn, letNobodyIn, NO_LONGER_SHARED } from '../guests'
import { fromLine, toLine } from '../lineValues'
import { createGuestView } from './guestView'
import type { HostedTasks } from './hostedTasks'
import { isMissing } from './taskService'

export interface GuestDoorOptions {
  readonly hosted: Pick<HostedTasks, 'findGuest' | 'lookFor'>
  readonly router: Pick<Router, 'dispatch'>
  readonly owner: Pick<OwnerWork, 'db'>
}

/** Lets guests into the session to which they were invited, and into nothing else. */
export function createGuestDoor({ hosted, router, owner }: GuestDoorOptions): LetGuestIn {
  /**
   * What the owner has put away nobody else wakes, unseen by him. And a client id that he has seen doesn't make a guest's
   * words those of somebody else.
   */
  async function assertMayWrite(sessionId: string, memberId: string, input: unknown): Promise<void> {
    const session = await owner.db.queryOne<{ status: string }>('SELECT status FROM sessions WHERE id = ?', [sessionId])
    if (session?.status !== 'active') throwIpcError('PRECONDITION_FAILED', 'the session was put away')
    const { clientId } = recordOf(input)
    const row = await owner.db.queryOne<{ author: string | null }>(
      `SELECT json_extract(agent_meta, '$.sharedTaskAuthor.memberId') AS author
       FROM messages WHERE session_id = ? AND client_id = ?`,
      [sessionId, typeof clientId === 'string' ? clientId : ''],
    )
    // No row means a new client id. A row of the owner's has a null author, which differs from the
    // member id and is refused, while the guest's own message sent twice passes.
    if (row && row.author !== memberId) throwIpcError('PERMISSION_DENIED', 'somebody else has written this')
  }

  return async (peer) => {
    try {
      // Has to come before findGuest, which reads only what is known here: somebody who has just
      // joined would be turned away.
      await hosted.lookFor(peer)
    } catch (error) {
      return isMissing(error) ? NO_LONGER_SHARED : letNobodyIn(peer)
    }
    const found = hosted.findGuest(peer)
    if (!found) return NO_LONGER_SHARED
    const { sessionId, ownerName } = found.task
    const { memberId, name } = found.guest
    const row = await owner.db.queryOne<{ folder: string | null }>(
      'SELECT working_dir AS folder FROM sessions WHERE id = ?',
      [sessionId],
    )
    const view = createGuestView({ sessionId, memberId, ownerName, folder: row?.folder ?? '' })
    return {
      async ask(channel, args, request) {
        // Stands outside the try, so that the guest reads this message and not the general one
        // below.
        if (!hosted.findGuest(peer)) throwIpcError('DEVICE_LINK_ACCESS_REVOKED', NO_LONGER_SHARED.error.message)
        try {
          const given = args.map(fromLine)
          if (channel === sessionChannels.maker.send.name) await assertMayWrite(sessionId, memberId, given[1])
          const caller = { ...request, kind: 'guest', sessionId, memberId, name } as const
          // The view picks from what toLine has made, not from the router's own value.
          return view.answer(channel, toLine(await router.dispatch(caller, channel, given)))
        } catch (error) {
          // What went wrong can say more of this computer than he may know.
          throwIpcError(isIpcError(error) ? error.code : 'INTERNAL', 'the shared session has refused this')
        }
      },
      hear: (channel, payload) => (hosted.findGuest(peer) ? view.push(channel, payload) : undefined),
    }
  }
}
