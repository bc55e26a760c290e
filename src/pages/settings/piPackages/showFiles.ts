/*
 * Has the host show a folder and raises one and the same notice whether the call is refused or
 * rejects.
 */
import { hostBridge } from '../../host'
import type { Translate } from '../../texts'
import { notices } from '../../ui/notices'

export async function showFiles(t: Translate, folder: string): Promise<void> {
  const { success } = await hostBridge.showItemInFolder({ filePath: folder }).catch(() => ({ success: false }))
  if (!success) notices.error(t('settings.piPackages.showFailed'))
}
