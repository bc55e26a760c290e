/*
 * Asks the endpoint of each preset that needs no login for its models, and gathers the ids of
 * those whose answer is ok.
 */
import type { ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { endpointsOfPreset } from './providerAddresses'

/** The presets whose local server runs right now, by id. */
export function useRunningServers(presets: readonly ProviderPreset[] | undefined): ReadonlySet<string> {
  const [running, setRunning] = useState<ReadonlySet<string>>(new Set())
  useEffect(() => {
    // Set by the cleanup, so answers that come after unmounting or for earlier presets are
    // dropped.
    let isGone = false
    const ask = async (preset: ProviderPreset) => {
      const endpoint = endpointsOfPreset(preset, undefined).find(({ wireProtocol }) => wireProtocol === 'openai-chat')
      const result =
        endpoint && (await hostBridge.maker.fetchProviderModels({ ...endpoint, isScan: true }).catch(() => undefined))
      // Answers come in any order, so each adds to the set known by then. React needs a new Set to
      // see a change.
      if (!isGone && result?.ok) setRunning((known) => new Set(known).add(preset.id))
    }
    for (const preset of presets ?? []) if (preset.auth?.method === 'none') void ask(preset)
    return () => {
      isGone = true
    }
  }, [presets])
  return running
}
