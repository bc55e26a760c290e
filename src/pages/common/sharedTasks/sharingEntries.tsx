/*
 * Builds the sharing entry of a session's menu. A guest gets an entry for leaving, which asks for
 * confirmation; anybody else gets one that opens the sharing dialog, provided that canShare allows
 * it. Otherwise there is no entry.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { LogOut, Users } from 'lucide-react'
import { hostBridge, isGuestIn, isOffered, linkedDevices, sessionPlaces } from '../../host'
import { account } from '../../stores/account'
import { translate } from '../../texts'
import { confirm } from '../../ui/confirm'
import type { MenuEntry } from '../../ui/Menu'
import { tellFailure } from '../tellFailure'
import { sharing } from './sharing'

type Session = Pick<SessionRow, 'id' | 'title'>

/** By which a menu of a session lets others in, or lets the user leave one of theirs. */
export function sharingEntries(session: Session): readonly MenuEntry[] {
  // Comes before canShare, so a guest can leave even when inviting isn't possible.
  if (isGuestIn(session.id)) {
    const label = translate('devices.share.leave')
    return [{ label, icon: <LogOut size={14} />, onSelect: () => void tellFailure(() => leave(session)) }]
  }
  if (!canShare(session.id)) return []
  return [{ label: translate('devices.share.menu'), icon: <Users size={14} />, onSelect: () => sharing.open(session) }]
}

/** Whoever works without an account has nobody to let in. */
function canShare(sessionId: string): boolean {
  // Undefined for a session that isn't placed on another device; only a known device has to be
  // online.
  const home = sessionPlaces.deviceOf(sessionId)
  if (!account.getSnapshot().state?.user || (home && !linkedDevices.isOnline(home))) return false
  return isOffered(sessionId, ({ sharedTasks }) => sharedTasks.invite)
}

async function leave({ id, title }: Session): Promise<void> {
  const { joined } = hostBridge.sharedTasks
  // Leaving needs the id of the shared task, which is found by the device that the session is on.
  const task = (await joined.list()).find(({ deviceId }) => deviceId === sessionPlaces.deviceOf(id))
  const question = {
    title: translate('devices.share.leaveTitle', { title: title || translate('sessionList.untitled') }),
    description: translate('devices.share.leaveText'),
    confirmText: translate('devices.share.leaveConfirm'),
  }
  // Without a matching task nothing is asked and nothing happens.
  if (task && (await confirm(question))) await joined.leave(task.sharedTaskId)
}
