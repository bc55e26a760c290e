/*
 * Starts the notifications once the app is ready, or earlier if a window sends one of their
 * requests first. They get the session records, the news of schedules and the ways to reach chats
 * and phones, and a click on one is passed on to the main window.
 */
import { settingsChannels } from '@marnu/maker-shared/channels'
import type { createMainWindow } from '../foundation/window/mainWindow'
import { showsSession } from '../foundation/window/sessionWindows'
import type { Core } from './core'
import type { Data } from './data'
import type { serveOnDemand } from './late'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** The desktop tells of sessions while the user is elsewhere. Nothing of it is needed before the first window. */
export function connectNotifications(
  core: Core,
  { captureOwner }: Data,
  { records }: Sessions,
  mainWindow: Pick<ReturnType<typeof createMainWindow>, 'tell'>,
  { onScheduleNews, tellChats, tellPhones }: ReturnType<typeof serveOnDemand>,
): void {
  const { shell, router, accounts, userDataDir, texts, readySteps } = core
  const { turnNotifications, attention } = settingsChannels
  const start = createOnDemand(core)('notifications', { turnNotifications, attention }, async () => {
    const { createTurnNotifications } = await import('../notifications')
    return createTurnNotifications({
      userDataDir,
      shell,
      router,
      accounts,
      captureOwner,
      records,
      onScheduleNews,
      tellChats: tellChats.ofSessions,
      tellPhones,
      text: texts.t,
      showsSession,
      openInMainWindow: (sessionId) => void mainWindow.tell(turnNotifications.onClicked, { sessionId }),
    })
  })
  // Without this step they would load only when a window asks for something, and sessions would go
  // untold until then. A load that fails here is tried again by the next request.
  readySteps.add('notifications', async () => void (await start()))
}
