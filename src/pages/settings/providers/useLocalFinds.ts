/*
 * Finds what is already usable on this computer: logins kept by command lines, and local servers
 * that answer. Both hooks ask the host from an effect and keep the answer in state, and neither
 * shows a failure to the user.
 */
import type { LocalCliRow } from '@marnu/maker-shared/channels'
import type { ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { useCallback, useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { endpointsOfPreset } from './addresses'

const log = createPageLogger('renderer/providers')

/** The logins that the agents' own command lines keep on this computer; looked up again when the user comes back. */
export function useLocalLogins() {
  const [rows, setRows] = useState<readonly LocalCliRow[]>()
  const scan = useCallback(async () => {
    try {
      setRows(await hostBridge.maker.scanLocalClis())
    } catch (failure) {
      log.warn('the scan for local logins failed', failure)
      // A failed first scan gives an empty list, so undefined means that no scan has ended yet. A
      // later failure keeps the rows already known.
      setRows((known) => known ?? [])
    }
  }, [])
  useEffect(() => {
    void scan()
    window.addEventListener('focus', scan)
    return () => window.removeEventListener('focus', scan)
  }, [scan])
  return { rows, scan }
}

/** The presets whose local server runs right now, by id. */
export function useRunningServers(presets: readonly ProviderPreset[] | undefined): ReadonlySet<string> {
  const [running, setRunning] = useState<ReadonlySet<string>>(new Set())
  useEffect(() => {
    let isGone = false
    const ask = async (preset: ProviderPreset) => {
      const endpoint = endpointsOfPreset(preset, undefined).find(({ wireProtocol }) => wireProtocol === 'openai-chat')
      const result =
        endpoint && (await hostBridge.maker.fetchProviderModels({ ...endpoint, isScan: true }).catch(() => undefined))
      // Servers answer in their own time, so each answer adds to the latest set. The set is copied
      // because React skips an update that hands back the same object.
      if (!isGone && result?.ok) setRunning((known) => new Set(known).add(preset.id))
    }
    for (const preset of presets ?? []) if (preset.auth?.method === 'none') void ask(preset)
    return () => {
      isGone = true
    }
  }, [presets])
  return running
}
