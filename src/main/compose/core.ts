/*
 * Builds the base the other connect functions take as their first argument, in an order that
 * matters. Accounts come first because the settings lie in the folder of the active owner, then
 * settings because they hold the language, then texts because quitting and the menus need them.
 * Diagnostics and the router follow, and after them the network and the requests that pages can
 * make early on. The work is cut by two pauses, and the finished parts are returned together in
 * one object.
 */
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { removeUnfinishedWrites } from '@marnu/host-files/atomicFiles'
import { brandExecutableName, CURRENT_MARNU_REGION } from '@marnu/maker-shared/brandIdentity'
import { voiceKeysOf } from '@marnu/maker-shared/voice/shortcut'
import type { Shell } from '../../shell'
import { createAccounts } from '../accounts'
import { readCloudAddresses } from '../cloud/addresses'
import {
  initStartupDiagnostics,
  installPowerEventDiagnostics,
  installWindowResponsivenessDiagnostics,
} from '../foundation/diagnostics'
import { createHostTexts } from '../foundation/hostTexts'
import { createLogger } from '../foundation/logger'
import { createNetwork } from '../foundation/network'
import { createReadySteps } from '../foundation/ready/readySteps'
import { registerHostRequests } from '../foundation/requests'
import { registerDebugLog } from '../foundation/requests/debugLog'
import { registerInstallationFacts } from '../foundation/requests/installationFacts'
import { registerPageLog } from '../foundation/requests/pageLog'
import { createRouter } from '../foundation/router'
import { createSmallSettings, registerAppLanguageRequests, serveSettings } from '../foundation/settings'
import { askProgram, askProgramsInThreads } from '../foundation/shortPrograms'
import { registerAppShortcutRequests } from '../foundation/window/appShortcutRequests'
import { registerLayoutRequests } from '../foundation/window/layoutRequests'
import { registerMenuRequests } from '../foundation/window/menuRequests'
import { createQuit } from '../foundation/window/quit'
import { createWindowTheme } from '../foundation/window/windowTheme'

/**
 * Derived from what createCore returns, so a member added there needs no second declaration.
 * Awaited takes off the promise, as the function is async.
 */
export type Core = Awaited<ReturnType<typeof createCore>>

/** What every subsystem stands on: accounts, settings, texts, the router, the network, an orderly end. */
export async function createCore(shell: Shell) {
  const { paths, facts } = shell
  const userDataDir = paths.userData
  const log = createLogger('bootstrap')
  // Not awaited: the start goes on while leftovers are removed, and a failure ends as a warning in
  // the log.
  removeUnfinishedWrites(userDataDir).catch((error) => log.warn('unfinished files stay', { error }))
  const accounts = createAccounts({ userDataDir, encryption: shell.encryption })
  // Both this and ownerDir read the session at each call. Holding their result would keep pointing
  // at the former owner after a change of account.
  const activeOwner = () => accounts.getActiveAppSession().dataOwnerId
  const ownerDir = () => {
    const owner = activeOwner()
    return owner === null ? null : accounts.ownerDir(owner)
  }
  const settings = createSmallSettings({
    userDataDir,
    ownerDir,
    ownerScopeKey: () => (activeOwner() === null ? '' : accounts.activeOwnerScopeKey()),
  })
  const texts = createHostTexts()
  // The chosen language wins over that of the system. It is awaited so that the dialogs on the
  // next line get the locale that was really resolved.
  await texts.setLocale(settings.appLanguage.read().language ?? facts.locale)
  // Set once by hand, because the locale above was chosen before the subscription on the next line
  // existed.
  shell.dialogs.setLocale(texts.getResolvedMainLocale())
  texts.onLocaleChange(shell.dialogs.setLocale)
  const quit = createQuit({ shell, t: texts.t })
  // Gives the event loop a turn, so that waiting events are handled between two stretches of
  // start-up work.
  await nextTurn()

  const diagnostics = initStartupDiagnostics({
    userDataDir,
    appVersion: facts.version,
    crashDumpsDir: () => paths.crashDumps,
  })
  // Ties the diagnostics to both ends of quitting: a run that noted the beginning but not the
  // completion stopped somewhere in between.
  quit.watchShutdown({ began: diagnostics.noteShutdownBegin, completed: diagnostics.noteQuitDisposersCompleted })
  installPowerEventDiagnostics(shell.power)
  // Reaches windows opened from here on, so it has to be subscribed before the first one opens.
  shell.windows.on('opened', (window) => installWindowResponsivenessDiagnostics(window))
  const router = createRouter(shell)
  const readySteps = createReadySteps()
  askProgram.set(askProgramsInThreads(paths.workers))
  const network = createNetwork({ userDataDir, ...readCloudAddresses(process.env, CURRENT_MARNU_REGION) })
  // Ends among the last, like the database and the drafts, since what is disposed earlier may
  // still need the network.
  quit.onQuit('network', () => network.dispose(), { last: true })
  await nextTurn()

  const theme = createWindowTheme({ shell, router, log })
  registerPageLog(router)
  registerDebugLog(router)
  // A choice of null means the language of the system, the same fallback as at the start.
  registerAppLanguageRequests(router, settings.appLanguage, texts, (chosen) => texts.setLocale(chosen ?? facts.locale))
  serveSettings(router, settings)
  registerInstallationFacts({ shell, router })
  registerMenuRequests({ router, texts, systemLocale: facts.locale, quit: () => void quit.quitFromTray() })
  registerLayoutRequests({ router, userDataDir })
  registerAppShortcutRequests({
    ...{ router, userDataDir, platform: facts.platform },
    // Read at each question, so a changed voice shortcut is reserved at once; null stands for no
    // such keys.
    reserved: () => voiceKeysOf(settings.voiceInput.read()) ?? null,
  })
  // The paths listed here are held by the object whose isPathAllowed is handed on below, so other
  // subsystems judge paths by this one registration.
  const hostRequests = registerHostRequests({
    shell,
    router,
    secretFolders: [
      path.join(userDataDir, 'safe-storage'),
      path.join(userDataDir, 'browser'),
      path.join(paths.config, `${brandExecutableName(CURRENT_MARNU_REGION)}.key`),
    ],
  })
  // Does not wait for the user: the caller goes on while the box is open. The button text is
  // looked up at each call and so follows the current language.
  const showNotice = (message: string) =>
    void shell.dialogs.showMessageBox({ type: 'warning', message, buttons: [texts.t('databaseStartup.ok')] })

  return {
    shell,
    userDataDir,
    log,
    accounts,
    activeOwner,
    ownerDir,
    settings,
    texts,
    theme,
    diagnostics,
    quit,
    router,
    readySteps,
    network,
    hostRequests,
    isPathAllowed: hostRequests.isPathAllowed,
    showNotice,
  }
}
