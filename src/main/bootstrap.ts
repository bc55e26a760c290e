import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { brandExecutableName, CURRENT_MARNU_REGION } from '@marnu/maker-shared/brandIdentity'
import {
  databaseChannels,
  fileChannels,
  providerChannels,
  settingsChannels,
  windowChannels,
} from '@marnu/maker-shared/channels'
import { shippedCatalog } from '@marnu/model-providers/shippedCatalog'
import type { Shell } from '../shell'
import { createAccounts, LOCAL_DATA_OWNER_ID } from './accounts'
import { createAgents } from './agents'
import { createSessionHost } from './engine'
import type { LiveSession } from './engine/contracts'
import { createInputCoordinator } from './engine/input'
import { createSendTransaction, registerSendRequests } from './engine/send'
import { removeUnfinishedWrites } from './foundation/atomicFiles'
import {
  initStartupDiagnostics,
  installPowerEventDiagnostics,
  installWindowResponsivenessDiagnostics,
} from './foundation/diagnostics'
import { createHostTexts } from './foundation/hostTexts'
import { closeLogging, createLogger } from './foundation/logger'
import { createNetwork } from './foundation/network'
import { createReadySteps } from './foundation/ready/readySteps'
import { registerHostRequests } from './foundation/requests'
import { registerDebugLog } from './foundation/requests/debugLog'
import { registerInstallationFacts } from './foundation/requests/installationFacts'
import { registerPageLog } from './foundation/requests/pageLog'
import { createRouter } from './foundation/router'
import { createSmallSettings, registerAgentResourceRequests, registerAppLanguageRequests } from './foundation/settings'
import type { DesktopStartupStatus } from './foundation/startup/startupStatus'
import { registerAppShortcutRequests } from './foundation/window/appShortcutRequests'
import { registerLayoutRequests } from './foundation/window/layoutRequests'
import { createMainWindow } from './foundation/window/mainWindow'
import { createNetworkFailureTip, registerMenuRequests } from './foundation/window/menuRequests'
import { createQuit } from './foundation/window/quit'
import { registerSessionWindows } from './foundation/window/sessionWindows'
import { createFatalStartupDialog, createLocalDb, registerDatabaseSizeWarning, type StartupResult } from './localDb'
import { createModelProxy } from './modelProxy'
import { createProviders } from './providers'
import { createSessionRecords } from './sessions'
import { createWorkspaceFiles } from './workspace'

/** What windows may ask before the owner's data is open. */
const WITHOUT_DATABASE = [windowChannels, fileChannels, settingsChannels, providerChannels, databaseChannels]

/** The one list that builds the app and connects its subsystems. */
export async function bootstrapHost(shell: Shell, status: DesktopStartupStatus): Promise<void> {
  const { paths, facts, lifecycle } = shell
  const userDataDir = paths.userData
  const log = createLogger('bootstrap')

  // Foundation
  removeUnfinishedWrites(userDataDir).catch((error) => log.warn('unfinished files stay', { error }))
  const accounts = createAccounts({ userDataDir, encryption: shell.encryption })
  const activeOwner = () => accounts.getActiveAppSession().dataOwnerId
  const settings = createSmallSettings({
    userDataDir,
    ownerDir: () => {
      const owner = activeOwner()
      return owner === null ? null : accounts.ownerDir(owner)
    },
    ownerScopeKey: () => (activeOwner() === null ? '' : accounts.activeOwnerScopeKey()),
  })
  const language = settings.appLanguage.read().language
  const texts = createHostTexts({ locale: language ?? facts.locale })
  shell.dialogs.setLocale(texts.getResolvedMainLocale())
  texts.onLocaleChange(shell.dialogs.setLocale)
  const quit = createQuit({ shell, t: texts.t })
  await nextTurn()
  const diagnostics = initStartupDiagnostics({
    userDataDir,
    appVersion: facts.version,
    crashDumpsDir: () => paths.crashDumps,
  })
  quit.watchShutdown({ began: diagnostics.noteShutdownBegin, completed: diagnostics.noteQuitDisposersCompleted })
  installPowerEventDiagnostics(shell.power)
  shell.windows.on('opened', (window) => installWindowResponsivenessDiagnostics(window))
  const router = createRouter(shell)
  const readySteps = createReadySteps()
  const network = createNetwork({ userDataDir })
  quit.onQuit('network', () => network.dispose(), { last: true })

  // What windows ask of the host
  await nextTurn()
  registerPageLog(router)
  registerDebugLog(router)
  registerAppLanguageRequests(router, settings.appLanguage, (chosen) => texts.setLocale(chosen ?? facts.locale))
  registerAgentResourceRequests(router, settings.agentResources)
  registerInstallationFacts({ shell, router })
  registerMenuRequests({ router, texts, systemLocale: facts.locale, quit: () => void quit.quitFromTray() })
  registerLayoutRequests({ router, userDataDir })
  registerAppShortcutRequests({ router, userDataDir, platform: facts.platform })
  const hostRequests = registerHostRequests({
    shell,
    router,
    secretFolders: [
      path.join(userDataDir, 'safe-storage'),
      path.join(userDataDir, 'browser'),
      path.join(paths.config, `${brandExecutableName(CURRENT_MARNU_REGION)}.key`),
    ],
  })

  const { isPathAllowed } = hostRequests
  const workspaceFiles = createWorkspaceFiles({ shell, router, accounts, userDataDir, isPathAllowed })

  // The owner's database
  const dialogueRoot = path.join(userDataDir, 'dialogues')
  const localDb = createLocalDb({
    userDataDir,
    migrationsDir: path.join(paths.app, 'dist/migrations'),
    workersDir: path.join(paths.app, 'dist/workers'),
    text: texts.t,
    dialogueWorkspaceRoots: [dialogueRoot],
    onReopened: (result) => void acceptDatabase(result),
  })
  registerDatabaseSizeWarning(router, localDb.sizeWarning)
  quit.onQuit('database', () => localDb.dispose(), { last: true })

  // Models and their providers
  await nextTurn()
  const shipped = shippedCatalog()
  await nextTurn()
  const providers = createProviders({ userDataDir, accounts, localDb, network, router, shipped })
  quit.onQuit('providers', () => providers.dispose())
  const modelProxy = createModelProxy({
    network,
    accounts,
    catalog: providers.catalog,
    providers,
    onUnreachable: createNetworkFailureTip(router),
  })

  // Agents and their sessions
  await nextTurn()
  const agents = createAgents({
    userDataDir,
    appDir: paths.app,
    network,
    router,
    settings,
    modelProxy,
    catalog: providers.catalog,
    providers,
  })
  const showNotice = (message: string) =>
    shell.dialogs.showMessageBox({ type: 'warning', message, buttons: [texts.t('databaseStartup.ok')] })
  const records = createSessionRecords({
    localDb,
    accounts,
    router,
    dialogueRoot: () => dialogueRoot,
    storePicture: workspaceFiles.storePicture,
    removeAttachments: workspaceFiles.removeAttachments,
    onStorageBlocked: () => void showNotice(texts.t('databaseWrite.blocked')),
  })
  hostRequests.writableDirectoryPicked.set(records.notePickedWritableDirectory)
  const sessionHost = createSessionHost({ adapters: agents.adapters, storage: records.metaStore })
  const coordinator = createInputCoordinator({ host: sessionHost, records: records.inputRecords })
  coordinator.hooks.beforeDispatchUserTurn.set(async (sessionId) => {
    // The proxy refuses its callers by itself; an agent with a login of its own doesn't pass there.
    const providerId = (await records.inputRecords.readCreateOptions(sessionId))?.providerId
    const outage = providerId && providers.findOutage(providerId)
    if (outage) throw new Error(outage)
  })
  records.attach(sessionHost, coordinator)
  records.registerRequests()
  registerSendRequests({
    router,
    coordinator,
    transaction: createSendTransaction({ coordinator, records: records.inputRecords }),
    host: sessionHost,
    ownerStamp: accounts.getSafeDataOwnerPushStamp,
  })
  const anySession = (test: (session: LiveSession) => boolean) => () => sessionHost.listActiveSessions().some(test)
  quit.activity.anySessionInTurn.set(anySession((session) => session.isTurnRunning()))
  quit.activity.anyBackgroundBashRunning.set(anySession((session) => session.hasBackgroundTask()))
  quit.onQuit('sessions', async () => {
    records.freezeTurnMarkers()
    // First, so that the end of a turn starts no other one.
    await coordinator.dispose()
    await sessionHost.shutdown({ reason: 'app-quit' })
    await records.dispose()
    await modelProxy.dispose()
    agents.dispose()
  })

  readySteps.add('left-over agents', agents.reapOrphans)

  const mainWindow = createMainWindow({ shell, router, texts, settings: settings.windowBehavior, quit })
  mainWindow.onReady((window) => {
    status.markDesktopDevWindowReady(window.pageProcessId)
    void readySteps.run()
  })
  registerSessionWindows({ shell, router, backgroundColor: mainWindow.backgroundColor })
  lifecycle.onWillQuit(closeLogging)

  const showFatalDialog = createFatalStartupDialog({ dialogs: shell.dialogs, text: texts.t, logger: log })
  /** Tells the user what has become of the database. Without one the app can keep nothing and ends: the answer false. */
  async function acceptDatabase(result: StartupResult): Promise<boolean> {
    if (!result.ready) {
      await showFatalDialog(result.error)
      lifecycle.quit()
    } else if (result.notice) void showNotice(result.notice.message)
    return result.ready
  }
  async function openOwnerData(): Promise<void> {
    await accounts.startLocalOwner()
    await nextTurn()
    const result = await localDb.ensureReady(activeOwner() ?? LOCAL_DATA_OWNER_ID)
    status.recordDesktopDevLocalDbStartupResult(result)
    if (!(await acceptDatabase(result))) return
    // One that fails, on a full disk say, takes neither the others nor the app with it.
    const afterOpening: readonly [what: string, step: () => unknown][] = [
      ['providers', () => providers.startForOwner(accounts.activeOwnerScopeKey())],
      ['interrupted turns', records.reportInterrupted],
      ['queues', coordinator.restoreQueues],
    ]
    for (const [what, step] of afterOpening) {
      try {
        await step()
      } catch (error) {
        log.error(`start-up without its ${what}`, error)
      }
    }
    accounts.requestStableOwnerPostCommit('auth-initialize')
  }
  await nextTurn()
  if (lifecycle.isQuitting()) return
  const ownerData = openOwnerData()
  router.holdBackAllBut(WITHOUT_DATABASE, ownerData)
  await nextTurn()
  await Promise.all([mainWindow.open(), ownerData])
}
