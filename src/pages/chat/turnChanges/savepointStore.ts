/*
 * Creates the one store that the cards share and ties it to the host; a failed reading is only
 * logged.
 */
import { bridgeOf, listenToSessions } from '../../host'
import { createPageLogger } from '../../log'
import { TurnChangeStore } from './TurnChangeStore'

const log = createPageLogger('turn-changes')

export const turnChangeStore = new TurnChangeStore({
  bridgeOf,
  listenToSessions,
  onFailure: (failure) => log.warn('the changes of the turns could not be read', failure),
})
