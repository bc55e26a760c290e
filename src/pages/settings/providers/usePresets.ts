/*
 * Loads the presets once when the component mounts. A failure gives an empty list and a notice, so
 * that callers who wait for undefined to pass aren't left waiting.
 */
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'
import { notices } from '../../ui/notices'
import type { Preset } from './choices'

/** The services that the app knows; undefined until they have arrived. */
export function usePresets(): readonly Preset[] | undefined {
  const [presets, setPresets] = useState<readonly Preset[]>()
  useEffect(() => {
    hostBridge.maker.listProviderPresets().then(setPresets, (failure: unknown) => {
      setPresets([])
      notices.error(describeFailure(failure))
    })
  }, [])
  return presets
}
