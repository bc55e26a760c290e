import type { CustomProviderSave } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { describeFailure, translate } from '../../texts'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'

/** Stores a changed provider. Where that would break off an image that is being made, the user decides. */
export async function saveProvider(save: Pick<CustomProviderSave, 'provider' | 'apiKeys'>): Promise<boolean> {
  const source = 'manual-settings'
  try {
    const saved = await hostBridge.maker.saveCustomProvider({ ...save, options: { source } })
    if (saved.ok) return true
    const confirmed = await confirm({
      title: translate('settings.providers.custom.imageGenerationReload.title'),
      description: translate('settings.providers.custom.imageGenerationReload.description'),
      confirmText: translate('settings.providers.custom.imageGenerationReload.interrupt'),
      cancelText: translate('settings.providers.custom.imageGenerationReload.cancel'),
    })
    if (!confirmed) return false
    const options = { source, codexImageGenerationRestartPolicy: 'interrupt' } as const
    return (await hostBridge.maker.saveCustomProvider({ ...save, options })).ok
  } catch (failure) {
    notices.error(`${translate('settings.providers.custom.toast.saveFailed')} ${describeFailure(failure)}`)
    return false
  }
}
