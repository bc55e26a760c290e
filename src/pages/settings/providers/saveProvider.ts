import type { CustomProviderSave } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { describeFailure, translate } from '../../texts'
import { notices } from '../../ui/notices'

/** Stores a changed provider. False: it could not be stored, and the user knows. */
export async function saveProvider(save: CustomProviderSave): Promise<boolean> {
  try {
    await hostBridge.maker.saveCustomProvider(save)
    return true
  } catch (failure) {
    notices.error(`${translate('settings.providers.custom.toast.saveFailed')} ${describeFailure(failure)}`)
    return false
  }
}
