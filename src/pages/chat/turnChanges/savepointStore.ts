import { bridgeOf, listenToSessions } from '../../host'
import { createPageLogger } from '../../log'
import { isCurrentOwner } from '../../stores/sessions/isCurrentOwner'
import { TurnChangeStore } from './TurnChangeStore'

const log = createPageLogger('turn-changes')

export const turnChangeStore = new TurnChangeStore({
  bridgeOf,
  listenToSessions,
  isCurrentOwner,
  onFailure: (failure) => log.warn('the changes of the turns could not be read', failure),
})
