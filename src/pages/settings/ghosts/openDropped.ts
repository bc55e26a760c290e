import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { installFromPackage } from '../../common/plugins/installPlugin'
import { hostBridge } from '../../host'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'

/** One after the other: each has its own question. Answers the installed one, where it was the only one. */
export async function openDropped(files: readonly File[]): Promise<InstalledGhostView | undefined> {
  const packages = files.filter(({ name }) => /\.marnu$/i.test(name))
  const paths = await Promise.all(packages.map((file) => hostBridge.getFilePath(file).catch(() => undefined)))
  const found = paths.filter((path) => path !== undefined)
  if (!found.length) notices.warning(translate('settings.ghosts.errors.noPackage'))
  let installed: InstalledGhostView | undefined
  for (const filePath of found) installed = await installFromPackage(filePath)
  return found.length === 1 ? installed : undefined
}
