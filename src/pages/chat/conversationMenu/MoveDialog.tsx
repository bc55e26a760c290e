/*
 * Shows the folders of a linked computer and moves the session into the one that is chosen.
 * Browsing goes through the bridge of the device, the move through the bridge of the session, and
 * the outcome is told in a notice.
 */
import { baseName } from '@marnu/maker-shared/paths'
import { FolderDialog } from '../../common/folderPicker/FolderDialog'
import { showFailure } from '../../common/tellFailure'
import { bridgeOf, bridgeOfDevice } from '../../host'
import { extractIpcError } from '../../ipcError'
import type { LinkedComputer } from '../../stores/devices/LinkedDevices'
import { sessionStore } from '../../stores/sessions'
import { useText } from '../../texts'
import { notices } from '../../ui/notices'

interface MoveDialogProps {
  readonly sessionId: string
  readonly computer: LinkedComputer
  readonly onClosed: () => void
}

/** Lets a session of another computer go on in another folder there. */
export function MoveDialog({ sessionId, computer, onClosed }: MoveDialogProps) {
  const t = useText()
  const move = async (folder: string) => {
    try {
      // The notice names the directory that the host answers with, not the one that was chosen.
      const { workingDir } = await bridgeOf(sessionId).worktrees.moveSession(sessionId, folder)
      notices.success(t('devices.otherFolder.done', { name: baseName(workingDir) }))
    } catch (failure) {
      // A running session cannot be moved, which is an expected case and gets a warning; other
      // errors are shown as failures. As all are caught here, the caller need not wait for the
      // promise.
      if (extractIpcError(failure)?.code === 'SESSION_RUNNING') notices.warning(t('devices.otherFolder.busy'))
      else showFailure(failure)
    }
  }
  return (
    <FolderDialog
      name={computer.name}
      files={bridgeOfDevice(computer.deviceId).fsBrowse}
      start={sessionStore.getSnapshot(sessionId).row?.workingDir}
      onChoose={(folder) => void move(folder)}
      onClosed={onClosed}
    />
  )
}
