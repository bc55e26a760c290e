import type { HookControlSnapshot, HookModel } from '@marnu/maker-shared/hookControl'
import { useEffect, useState } from 'react'
import { showFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'

/** The relay as the host knows it, also while accounts are being connected. */
export function useRelay() {
  const [first, setFirst] = useState<HookControlSnapshot>()
  const [told, accept] = useState<HookControlSnapshot>()
  const [offered, setOffered] = useState<readonly HookModel[]>([])
  // The first answer can come after news.
  const relay = told ?? first
  const isThere = Boolean(relay?.providers.length)
  useEffect(() => {
    const stop = hostBridge.hookControl.onChanged(accept)
    const look = async () => {
      if (await hostBridge.hookControl.isOffered()) setFirst(await hostBridge.hookControl.getSnapshot())
    }
    look().catch(showFailure)
    return stop
  }, [])
  useEffect(() => {
    if (isThere) hostBridge.hookControl.listModels().then(setOffered, showFailure)
  }, [isThere])
  return { relay, offered, accept }
}
