import type { TextKey } from '@marnu/maker-shared/texts'
import { hostBridge } from '../host'
import { translate } from '../texts'
import { notices } from '../ui/notices'

/** Shows a file, or a folder, in the file manager of the desktop. */
export async function showInFolder(filePath: string, failed: TextKey = 'chat.media.openFolderFailed'): Promise<void> {
  const { success } = await hostBridge.showItemInFolder({ filePath }).catch(() => ({ success: false }))
  if (!success) notices.error(translate(failed))
}
