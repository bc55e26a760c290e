/*
 * Creates the page's one draft store and connects it to the host, the current owner and the
 * computers where sessions live. Changes are saved through a short timer, and also when the page
 * is hidden or left. The two functions at the end let the store look up which messages a session's
 * computer has, and remove a session there.
 */
import { bridgeOf, hostBridge, linkedDevices, sessionPlaces } from '../host'
import { createPageLogger } from '../log'
import { translate } from '../texts'
import { notices } from '../ui/notices'
import { appSession } from './appSession'
import { ComposerDraftStore } from './ComposerDraftStore'
import { HostDraftStorage } from './HostDraftStorage'

export { type DraftSend, NEW_SESSION_DRAFT } from './ComposerDraftStore'
export {
  type BrowserComment,
  type ComposerAttachment,
  type ComposerDocument,
  type ComposerDraft,
  isEmptyDraft,
  joinDrafts,
  type SpokenWords,
} from './composerDraft'

const log = createPageLogger('renderer/composer-drafts')
/** A draft goes to the host so soon after the first letter that it doesn't know yet. */
const SAVE_MS = 250
let timer: ReturnType<typeof setTimeout> | undefined

const storage = new HostDraftStorage(hostBridge.composerDrafts, hostBridge.windowId, localStorage, () =>
  notices.info(translate('composer.draftTooLong')),
)

export const composerDrafts = new ComposerDraftStore({
  storage,
  owner: () => appSession.getSnapshot().dataOwnerId ?? 'signed-out',
  listMessages,
  removeSession,
  windowId: hostBridge.windowId,
  wait: (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
  schedule: (work) => {
    // A running timer is kept, not restarted, so steady typing can't put off the save: changes at
    // 0, 100 and 200 ms are all saved at 250.
    if (timer) return
    timer = setTimeout(() => {
      timer = undefined
      work()
    }, SAVE_MS)
  },
})
// The store lives as long as the page, and so do its listeners.
window.addEventListener('pagehide', composerDrafts.save)
// Fires on hiding and on showing alike, and doesn't wait for the timer.
document.addEventListener('visibilitychange', composerDrafts.save)
storage.onSavedElsewhere(composerDrafts.readAgain)
composerDrafts.removeOldest()

async function listMessages(sessionId: string, clientId: string): Promise<readonly string[]> {
  const deviceId = sessionPlaces.deviceOf(sessionId)
  // Only that computer knows whether it has the message.
  if (deviceId && !linkedDevices.isOnline(deviceId)) await linkedDevices.untilBack(deviceId)
  // The queue is read before the stored messages: one that moves from the first to the second in
  // between still turns up, where the other order could miss it.
  const { activeClientId, pendingQueue } = await bridgeOf(sessionId).maker.input.getProjection(sessionId)
  const { messages } = await bridgeOf(sessionId).localDb.messages.list(sessionId, { limit: 100, cutsResults: true })
  // The list above ends at 100 messages, so the one in question is also asked for by its id.
  const own = await bridgeOf(sessionId).localDb.messages.getMany(sessionId, [clientId])
  const ids = [...pendingQueue, ...messages, ...own].map((message) => message.clientId)
  return activeClientId ? [activeClientId, ...ids] : ids
}

function removeSession(sessionId: string): void {
  bridgeOf(sessionId)
    .localDb.sessions.setStatus(sessionId, 'deleted')
    .catch((failure: unknown) => log.info('there was no session to remove', failure))
}
