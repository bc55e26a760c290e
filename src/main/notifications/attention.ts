import { settingsChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { AppWindow, ShellBadge } from '../../shell/types'
import { requireString } from '../foundation/arguments'
import type { Router } from '../foundation/router'

export interface AttentionOptions {
  readonly router: Pick<Router, 'serve'>
  readonly badge: ShellBadge
  readonly windows: () => readonly AppWindow[]
}

/** How many sessions want the user, at the app's icon. The main window knows it; while there is none, news add to it. */
export function createAttention({ router, badge, windows }: AttentionOptions) {
  let waiting: ReadonlySet<string> = new Set()
  function change(next: ReadonlySet<string>): void {
    const hasChanged = next.size !== waiting.size
    waiting = next
    if (hasChanged) void badge.set(next.size)
  }
  const stop = router.serve(settingsChannels.attention, {
    set(_caller, sessionIds) {
      if (!Array.isArray(sessionIds)) throwIpcError('INVALID_PARAMS', 'sessionIds must be a list')
      change(new Set(sessionIds.map((id) => requireString(id, 'sessionId'))))
    },
  })
  return {
    markSessionNeedsAttention(sessionId: string): void {
      if (!windows().some(({ label }) => label === 'main')) change(new Set([...waiting, sessionId]))
    },
    forgetAll: () => change(new Set()),
    dispose: stop,
  }
}
