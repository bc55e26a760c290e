import { createHook, type Hook } from '@marnu/maker-shared/hook'
import { systemClock } from '../foundation/clock'
import { Maker } from './maker/maker'
import type { SessionHostDeps } from './maker/types'
import { createToolLoopMonitors, type ReviewToolLoop } from './toolLoop'

export type * from './contracts'
export { sendableQueue } from './input/inputJson'
export type { Maker } from './maker/maker'
export type { SessionHostDeps, SessionMetaStore, StartElsewhere } from './maker/types'
export { speakerOf } from './send/speakers'
export { isAnswer, isTurnProgress } from './session/turnStream'
export { turnOutcomeOf } from './turnOutcome'

/** The session host: one live session per id, whatever agent runs it. */
export function createSessionHost(deps: SessionHostDeps): Maker & { readonly reviewToolLoop: Hook<ReviewToolLoop> } {
  const reviewToolLoop = createHook<ReviewToolLoop>(async () => 'stop')
  const createToolLoopMonitor = createToolLoopMonitors(deps.clock ?? systemClock, reviewToolLoop.call)
  return Object.assign(new Maker({ createToolLoopMonitor, ...deps }), { reviewToolLoop })
}
