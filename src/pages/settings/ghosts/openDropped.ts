import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { installFromPackage } from '../../common/plugins/installPlugin'
import { hostBridge } from '../../host'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'

/** One at a time: each has its own question. */
export async function openDropped(files: readonly File[]): Promise<InstalledGhostView | undefined> {
  const file = files.find(({ name }) => /\.marnu$/i.test(name))
  const filePath = file && (await hostBridge.getFilePath(file).catch(() => undefined))
  if (filePath) return installFromPackage(filePath)
  notices.warning(translate('settings.ghosts.errors.noPackage'))
  return undefined
}
