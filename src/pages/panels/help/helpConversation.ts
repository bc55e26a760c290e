/*
 * Gives each data owner one HelpStore, made on first request and kept in a module-level map, so
 * that later calls with the same owner get the same instance.
 */
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { appSession } from '../../stores/appSession'
import { HelpStore } from './HelpStore'

const byOwner = new Map<string, HelpStore>()

/** Each data owner has a conversation of their own. */
export function helpConversation(): HelpStore {
  const owner = appSession.getSnapshot().dataOwnerId ?? 'signed-out'
  const store =
    byOwner.get(owner) ??
    new HelpStore({
      key: `marnu.help.conversation.${owner}`,
      storage: localStorage,
      bridge: hostBridge.help,
      warn: createPageLogger('renderer/help').warn,
    })
  byOwner.set(owner, store)
  return store
}
