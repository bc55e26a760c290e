/*
 * Gives views the update channel setting and ways to change it. Pushes from the host and answers
 * to changes made here reach the same listeners, so every view using the hook is brought up to
 * date by a change in one of them.
 */
import type { UpdateChannelSettings } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { tellFailure } from '../tellFailure'
import { usePushedSettings } from '../usePushedSettings'

type Listener = (settings: UpdateChannelSettings) => void

/** All views of this page that show the setting. */
const listeners = new Set<Listener>()

function follow(listener: Listener): () => void {
  listeners.add(listener)
  const stop = hostBridge.onUpdateChannelSettings(listener)
  return () => {
    listeners.delete(listener)
    stop()
  }
}

/** Which versions the app follows. */
export function useUpdateChannelSettings() {
  const { state } = usePushedSettings<Partial<UpdateChannelSettings>>({
    get: hostBridge.getUpdateChannelSettings,
    onChange: follow,
    initial: {},
  })
  const change = (answer: () => Promise<UpdateChannelSettings>) =>
    tellFailure(async () => {
      const settings = await answer()
      // Goes through a copy, so listeners that come or go meanwhile don't alter this round.
      for (const listener of [...listeners]) listener(settings)
    })
  return {
    state,
    setEnableBeta: (enableBeta: boolean) => change(() => hostBridge.setUpdateChannelSettings({ enableBeta })),
    reset: () => change(hostBridge.resetUpdateChannelSettings),
  }
}
