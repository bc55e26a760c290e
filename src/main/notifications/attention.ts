import { type MarkedSessions, settingsChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { AppWindow, ShellBadge } from '../../shell/types'
import { requireBoolean, requireObject, requireString } from '../foundation/arguments'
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
  let marked = NOTHING_MARKED
  const stop = router.serve(settingsChannels.attention, {
    set: (_caller, sessionIds) => change(new Set(parseIds(sessionIds))),
    setMarked(_caller, value) {
      const { isListShown, sessionIds } = requireObject(value, 'marked')
      marked = { isListShown: requireBoolean(isListShown, 'isListShown'), sessionIds: parseIds(sessionIds) }
    },
  })
  return {
    /** The main window shows by itself that this session wants the user. */
    isMarked: (sessionId: string): boolean => marked.isListShown || marked.sessionIds.includes(sessionId),
    markSessionNeedsAttention(sessionId: string): void {
      if (!windows().some(({ label }) => label === 'main')) change(new Set([...waiting, sessionId]))
    },
    forgetAll() {
      change(new Set())
      marked = NOTHING_MARKED
    },
    dispose: stop,
  }
}

const NOTHING_MARKED: MarkedSessions = { isListShown: false, sessionIds: [] }

function parseIds(value: unknown): readonly string[] {
  if (!Array.isArray(value)) throwIpcError('INVALID_PARAMS', 'sessionIds must be a list')
  return value.map((id) => requireString(id, 'sessionId'))
}
