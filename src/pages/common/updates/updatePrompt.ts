/*
 * Holds the page's one update prompt and tells views whether to show it. While an update is ready,
 * an effect follows busy work, and each change of status, version or prompt state ends that run
 * and starts another.
 */
import type { UpdatePhase } from '@marnu/maker-shared/channels'
import { useEffect } from 'react'
import { hostBridge } from '../../host'
import { useStore } from '../../ui/useStore'
import { followBusyWork, offersUpdate, UpdatePromptStore } from './UpdatePromptStore'

export const updatePrompt = new UpdatePromptStore()

const isBusy = () => hostBridge.isRelaunchBlocked({ silent: true })

export function useUpdatePromptVisible(status: UpdatePhase, version: string | undefined): boolean {
  const { dismissed, reason, pinnedByUser } = useStore(updatePrompt)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the fields of the store are asked for anew where they count.
  useEffect(() => {
    // The returned function is the effect's cleanup, which stops the timer of the run before.
    if (offersUpdate(status)) return followBusyWork(updatePrompt, status, version, isBusy)
  }, [status, version, dismissed, reason, pinnedByUser])
  return offersUpdate(status) && !dismissed && !updatePrompt.isDecidedFor(version)
}
