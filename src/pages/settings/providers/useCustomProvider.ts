import type { CustomProviderConfig, ProviderView } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'
import { notices } from '../../ui/notices'

/** The stored configuration of a provider that the user added; undefined for others and until it has arrived. */
export function useCustomProvider(provider: ProviderView): CustomProviderConfig | undefined {
  const [config, setConfig] = useState<CustomProviderConfig>()
  // A changed provider comes as a new record.
  useEffect(() => {
    if (provider.source !== 'user') return
    let isGone = false
    hostBridge.maker.getCustomProvider(provider.id).then(
      (stored) => !isGone && setConfig(stored ?? undefined),
      (failure: unknown) => !isGone && notices.error(describeFailure(failure)),
    )
    return () => {
      isGone = true
    }
  }, [provider])
  return config
}
