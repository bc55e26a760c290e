/*
 * Serves the history channels: previewing, rewinding, deleting and forking. Rewinding and deleting
 * go through changeAtRest, which closes the agent's session and waits until its words are stored
 * before the rows are touched. A preview reads at once, and a fork waits only for storing, since
 * it leaves the source's messages where they are.
 */
import { historyChannels, type MessageAddress, type RefusedHistoryChange } from '@marnu/maker-shared/channels'
import { requireBoolean, requireObject, requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { OwnerWork } from '../../foundation/ownerWork'
import { requestedId } from '../../foundation/requestedIds'
import { deleteMessage } from './deleteMessage'
import { forkAtMessage } from './forkAtMessage'
import { previewRewind, rewind } from './rewind'
import type { HistoryChange, HistoryOptions } from './types'

export { leaveAdoptedConversation } from './adoptedConversation'
export type { HistoryOptions } from './types'

/** Lets the user go back in a conversation, or on from an earlier place in another session. */
export function createHistory(options: HistoryOptions): { dispose(): void } {
  const { captureOwner, router, host, whileResting, whenStored, turnChanges } = options
  const deps = { host, turnChanges, logger: options.logger ?? createLogger('history') }

  /** The agent's process has ended, and all that it said is stored: the rows and its record stand still. */
  async function changeAtRest<T>(
    sessionId: string,
    change: (owner: OwnerWork) => Promise<HistoryChange<T>>,
  ): Promise<T | RefusedHistoryChange> {
    const owner = captureOwner()
    // This answer stands unless the change runs, since whileResting may return without having
    // called back.
    let result: T | RefusedHistoryChange = { kind: 'refused', reason: 'busy', files: [] }
    if (host.getSession(sessionId)?.hasBackgroundTask()) return result
    await whileResting(sessionId, async () => {
      // Closing comes before the wait; an agent still running could add words after whenStored has
      // returned, and the change would miss them.
      await host.closeSession(sessionId)
      await whenStored()
      const changed = await change(owner)
      result = changed.result
      // The ids of the gone messages are for whileResting, while the caller's answer leaves
      // through result.
      return changed.gone
    })
    return result
  }

  const stopServing = router.serve(historyChannels.history, {
    previewRewind: (_, message) => previewRewind(deps, captureOwner(), parseAddress(message)),
    rewind(_, value) {
      const message = parseAddress(value)
      const takesFilesBack = requireBoolean(requireObject(value, 'message').takesFilesBack, 'takesFilesBack')
      return changeAtRest(message.sessionId, (owner) => rewind(deps, owner, message, takesFilesBack))
    },
    deleteMessage(_, value) {
      const message = parseAddress(value)
      return changeAtRest(message.sessionId, (owner) => deleteMessage(owner, message))
    },
    async fork(caller, message) {
      const owner = captureOwner()
      await whenStored()
      return forkAtMessage(deps, owner, parseAddress(message), requestedId(caller))
    },
  })
  return { dispose: stopServing }
}

function parseAddress(value: unknown): MessageAddress {
  const { sessionId, clientId } = requireObject(value, 'message')
  return { sessionId: requireString(sessionId, 'sessionId'), clientId: requireString(clientId, 'clientId') }
}
