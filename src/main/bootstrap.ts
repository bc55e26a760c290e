import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Shell } from '../shell'
import { createCore } from './compose/core'
import { createData } from './compose/data'
import { serveOnDemand } from './compose/late'
import { createModels } from './compose/models'
import { connectNotifications } from './compose/notifications'
import { createOwnerData } from './compose/ownerData'
import { connectPermissionReview } from './compose/permissionReview'
import { createSessions } from './compose/sessions'
import { serveSidebar } from './compose/sidebar'
import { connectSpending } from './compose/spending'
import { connectTurns } from './compose/turns'
import { connectUtilityModel } from './compose/utilityModel'
import { closeLogging } from './foundation/logger'
import type { DesktopStartupStatus } from './foundation/startup/startupStatus'
import { createMainWindow } from './foundation/window/mainWindow'
import { closeSessionWindows, registerSessionWindows } from './foundation/window/sessionWindows'

/**
 * Builds the app and connects its subsystems; `compose/` holds the areas, one screen each. Between them others get their
 * turn: the browser waits for answers meanwhile.
 */
export async function bootstrapHost(shell: Shell, status: DesktopStartupStatus): Promise<void> {
  const core = await createCore(shell)
  const { router, settings, texts, quit, readySteps, theme } = core
  const data = createData(core)
  await nextTurn()
  const models = await createModels(core, data)
  await nextTurn()
  const sessions = createSessions(core, data, models)
  await nextTurn()
  const { requestText, noteUse } = connectUtilityModel(core, data, models, sessions)
  connectSpending(core, data, models, sessions, noteUse)
  connectPermissionReview(core, data, sessions, requestText)
  const choices = connectTurns(core, data, models, sessions, requestText)
  await nextTurn()
  const ownerData = createOwnerData(core, data, models, sessions, status.recordDesktopDevLocalDbStartupResult)
  const news = serveOnDemand(core, data, sessions, models, requestText, ownerData.change, choices)
  await nextTurn()

  const mainWindow = createMainWindow({ shell, router, texts, settings: settings.windowBehavior, quit, theme })
  mainWindow.onReady((window) => {
    status.markDesktopDevWindowReady(window.pageProcessId)
    void readySteps.run()
  })
  registerSessionWindows({ shell, router, backgroundColor: mainWindow.backgroundColor })
  core.accounts.appSessionCommitBoundaryHook.set(() => closeSessionWindows(shell.windows))
  serveSidebar(core, mainWindow)
  connectNotifications(core, data, sessions, mainWindow, news)
  shell.lifecycle.onWillQuit(closeLogging)

  await nextTurn()
  if (shell.lifecycle.isQuitting()) return
  const opened = ownerData.openFirst()
  await nextTurn()
  await Promise.all([ownerData.entered.then(() => mainWindow.open()), opened])
}
