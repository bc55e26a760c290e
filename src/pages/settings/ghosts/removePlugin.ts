/*
 * Asks for confirmation, uninstalls the plug-in and reports the outcome as a notice.
 */
import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { describePluginFailure } from '../../common/plugins/describePluginFailure'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { translate } from '../../texts'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'

/** Says what goes and what stays before anything is deleted. True when it is gone. */
export async function removePlugin({ key, manifest, isBuiltin }: InstalledGhostView): Promise<boolean> {
  const name = visibleText(manifest.name)
  // Conditions that don't hold leave false or undefined here, which the filter below drops before
  // joining. A built-in plug-in without a library gets the first and the last sentence.
  const parts = [
    translate('settings.ghosts.removal.goes'),
    manifest.library === true && translate('settings.ghosts.removal.libraryStays'),
    isBuiltin && translate('settings.ghosts.removal.comesBack'),
  ]
  const isConfirmed = await confirm({
    title: translate('settings.ghosts.removal.title', { name }),
    description: parts.filter(Boolean).join(' '),
    confirmText: translate('settings.ghosts.remove'),
    destructive: true,
  })
  // A refusal and a failed uninstall both answer false, but only the failure shows a notice.
  if (!isConfirmed) return false
  try {
    await hostBridge.ghosts.uninstall(key)
    notices.success(translate('settings.ghosts.toast.removed', { name }))
    return true
  } catch (failure) {
    notices.error(describePluginFailure(failure))
    return false
  }
}
