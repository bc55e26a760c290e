import type { UpdateChannelSettings } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { tellFailure } from '../tellFailure'

interface ChannelState extends Partial<UpdateChannelSettings> {
  /** Until the host has answered for the first time. */
  readonly loading: boolean
}

/** All views of this page that show the setting. */
const listeners = new Set<(settings: UpdateChannelSettings) => void>()
const broadcast = (settings: UpdateChannelSettings) => {
  for (const listener of [...listeners]) listener(settings)
}

/** Which versions the app follows. */
export function useUpdateChannelSettings() {
  const [state, setState] = useState<ChannelState>({ loading: true })
  useEffect(() => {
    let isCurrent = true
    const accept = (settings: UpdateChannelSettings) => {
      isCurrent = false
      setState({ ...settings, loading: false })
    }
    listeners.add(accept)
    const stop = hostBridge.onUpdateChannelSettings(accept)
    hostBridge.getUpdateChannelSettings().then(
      // What was told meanwhile is newer.
      (settings) => isCurrent && accept(settings),
      () => isCurrent && setState({ loading: false }),
    )
    return () => {
      isCurrent = false
      listeners.delete(accept)
      stop()
    }
  }, [])
  const change = (answer: () => Promise<UpdateChannelSettings>) => tellFailure(async () => broadcast(await answer()))
  return {
    state,
    setEnableBeta: (enableBeta: boolean) => change(() => hostBridge.setUpdateChannelSettings({ enableBeta })),
    reset: () => change(hostBridge.resetUpdateChannelSettings),
  }
}
