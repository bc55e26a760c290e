import { setImmediate as nextTurn } from 'node:timers/promises'
import {
  databaseChannels,
  draftChannels,
  fileChannels,
  settingsChannels,
  windowChannels,
} from '@marnu/maker-shared/channels'
import type { Shell } from '../shell'
import { createCore } from './compose/core'
import { createData } from './compose/data'
import { serveOnDemand } from './compose/late'
import { createModels } from './compose/models'
import { connectNotifications } from './compose/notifications'
import { connectPermissionReview } from './compose/permissionReview'
import { createSessions } from './compose/sessions'
import { serveSidebar } from './compose/sidebar'
import { connectSpending } from './compose/spending'
import { connectTurns } from './compose/turns'
import { connectUtilityModel } from './compose/utilityModel'
import { closeLogging } from './foundation/logger'
import type { DesktopStartupStatus } from './foundation/startup/startupStatus'
import { createMainWindow } from './foundation/window/mainWindow'
import { registerSessionWindows } from './foundation/window/sessionWindows'

/** What windows may ask before the owner's data is open. */
const WITHOUT_DATABASE = [windowChannels, fileChannels, settingsChannels, databaseChannels, draftChannels]

/**
 * Builds the app and connects its subsystems; `compose/` holds the areas, one screen each. Between them others get their
 * turn: the browser waits for answers meanwhile.
 */
export async function bootstrapHost(shell: Shell, status: DesktopStartupStatus): Promise<void> {
  const core = await createCore(shell)
  const { accounts, router, settings, texts, quit, readySteps, log } = core
  const data = createData(core)
  await nextTurn()
  const models = await createModels(core, data)
  await nextTurn()
  const sessions = createSessions(core, data, models)
  const { requestText, noteUse } = connectUtilityModel(core, data, models, sessions)
  connectSpending(core, data, models, sessions, noteUse)
  connectPermissionReview(core, data, sessions, requestText)
  connectTurns(core, data, models, sessions, requestText)
  const { onScheduleNews } = serveOnDemand(core, data, sessions, models, requestText)

  const mainWindow = createMainWindow({ shell, router, texts, settings: settings.windowBehavior, quit })
  mainWindow.onReady((window) => {
    status.markDesktopDevWindowReady(window.pageProcessId)
    void readySteps.run()
  })
  registerSessionWindows({ shell, router, backgroundColor: mainWindow.backgroundColor })
  serveSidebar(core, data, mainWindow)
  connectNotifications(core, data, sessions, mainWindow, onScheduleNews)
  shell.lifecycle.onWillQuit(closeLogging)

  /** The user decides whether the turns go on that the end of the app cut off. */
  async function offerContinuations(): Promise<void> {
    for (const { sessionId } of await sessions.records.reportInterrupted()) {
      await sessions.coordinator.offerContinuation(sessionId)
    }
  }

  async function openOwnerData(): Promise<void> {
    await accounts.startLocalOwner()
    await nextTurn()
    if (!(await data.open(status.recordDesktopDevLocalDbStartupResult))) return
    // One that fails, on a full disk say, takes neither the others nor the app with it.
    const afterOpening: readonly [what: string, step: () => unknown][] = [
      ['providers', () => models.providers.startForOwner(accounts.activeOwnerScopeKey())],
      ['interrupted turns', offerContinuations],
      ['queues', sessions.coordinator.restoreQueues],
    ]
    for (const [what, step] of afterOpening) {
      try {
        await step()
      } catch (error) {
        log.error(`start-up without its ${what}`, error)
      }
    }
    accounts.ownerOpened()
  }
  await nextTurn()
  if (shell.lifecycle.isQuitting()) return
  const ownerData = openOwnerData()
  router.holdBackAllBut(WITHOUT_DATABASE, ownerData)
  await nextTurn()
  await Promise.all([mainWindow.open(), ownerData])
}
