import { windowChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../logger'
import type { Router } from '../router'

const LEVELS = ['debug', 'info', 'warn', 'error', 'fatal'] as const
const MAX_SCOPE_LENGTH = 80

/** Pages write their own lines into the host's log. A malformed line is dropped. */
export function registerPageLog(router: Pick<Router, 'handle'>): () => void {
  return router.handle(windowChannels.logToMain, (_caller, line) => {
    const { level, scope, message } = (line ?? {}) as Record<string, unknown>
    const known = LEVELS.find((name) => name === level)
    if (!known || typeof scope !== 'string' || typeof message !== 'string') return
    createLogger(scope.slice(0, MAX_SCOPE_LENGTH))[known](message)
  })
}
