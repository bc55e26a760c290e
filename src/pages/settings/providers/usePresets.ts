import type { ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'
import { notices } from '../../ui/notices'

/** The services that the app knows; undefined until they have arrived. */
export function usePresets(): readonly ProviderPreset[] | undefined {
  const [presets, setPresets] = useState<readonly ProviderPreset[]>()
  useEffect(() => {
    hostBridge.maker.listProviderPresets().then(setPresets, (failure: unknown) => {
      setPresets([])
      notices.error(describeFailure(failure))
    })
  }, [])
  return presets
}
