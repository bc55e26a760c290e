/*
 * Registers the history channels with a loader that imports the history module when it runs and
 * builds the service from the present owner, the session host, the stored records, the turn
 * changes and coordinator.changeHistory, which it gets as whileResting.
 */
import { historyChannels } from '@marnu/maker-shared/channels'
import type { TurnChanges } from '../sessions/turnChanges'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Going back in a conversation. Who never does needs nothing of it. */
export function serveHistory(
  core: Core,
  { captureOwner }: Data,
  { coordinator, records, sessionHost }: Sessions,
  turnChanges: TurnChanges,
): void {
  createOnDemand(core)('history', historyChannels, async () => {
    const { createHistory } = await import('../sessions/history')
    return createHistory({
      captureOwner,
      router: core.router,
      host: sessionHost,
      whileResting: coordinator.changeHistory,
      whenStored: records.whenStored,
      turnChanges,
    })
  })
}
