import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { describePluginFailure } from '../../common/plugins/describePluginFailure'
import { hostBridge } from '../../host'
import { notices } from '../../ui/notices'

/** For all projects. What has changed since it was shown is not switched on. */
export async function switchPlugin({ key, revision }: InstalledGhostView, isOn: boolean): Promise<void> {
  try {
    await hostBridge.ghosts.setEnabled(key, isOn, revision)
  } catch (failure) {
    notices.error(describePluginFailure(failure))
  }
}
