import { bridgeOf, listenToSessions } from '../../host'
import { createPageLogger } from '../../log'
import { SessionActivityStore } from './SessionActivityStore'

export { type SessionPhase, wantsUser } from '@marnu/maker-shared/sessionActivity'
export type { SessionPhases } from './SessionActivityStore'

/** Which sessions are at work, and which came to an end that nobody has seen. */
export const sessionActivity = new SessionActivityStore({
  bridgeOf,
  listenToSessions,
  hasFocus: () => document.hasFocus(),
  onFocus(look) {
    window.addEventListener('focus', look)
    return () => window.removeEventListener('focus', look)
  },
  warn: createPageLogger('renderer/sessions').warn,
})
