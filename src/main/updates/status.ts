import { type UpdateStatus, updateChannels } from '@marnu/maker-shared/channels'
import type { Router } from '../foundation/router'

export type StatusKeeper = ReturnType<typeof createStatusKeeper>

/** How far the update is, as the windows hear it. */
export function createStatusKeeper(router: Pick<Router, 'push'>, onChanged: () => void) {
  let current: UpdateStatus = { status: 'idle' }
  const replace = (next: UpdateStatus) => {
    current = next
    router.push(updateChannels.onUpdateStatus, next)
  }
  return {
    get: () => current,
    set(next: UpdateStatus): void {
      replace(next)
      onChanged()
    },
    /** In whole percents: a download tells more often than anybody could read. */
    progress(percent: number): void {
      if (percent !== current.progress) replace({ ...current, progress: percent })
    },
  }
}
