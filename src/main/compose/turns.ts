import type { Models } from './models'
import type { Sessions } from './sessions'

/** Who acts around the dispatch of a message, in this order. */
export function connectTurns({ providers }: Models, { coordinator, records }: Sessions): void {
  coordinator.hooks.beforeDispatchUserTurn.set(async (sessionId) => {
    // The proxy refuses its callers by itself; an agent with a login of its own doesn't pass there.
    const providerId = (await records.inputRecords.readCreateOptions(sessionId))?.providerId
    const outage = providerId && providers.findOutage(providerId)
    if (outage) throw new Error(outage)
  })
}
