/*
 * Starts the host process and reports it when that fails. The environment is put in order first,
 * then the shell is created, and dispatch gets a function that loads the pieces and the bootstrap
 * when it is called. Logging is set up in between, because the folder for the logs is known only
 * from the shell. An error on the way ends in endWith, unless the app is already quitting.
 */
import fs from 'node:fs'
import path from 'node:path'
import { createShell, type Shell } from '../shell'
import { closeLogging, configureLogging, createLogger, logSettings } from './foundation/logger'
import { desktopDevInstanceOptions } from './foundation/startup/devInstance'
import { dispatch } from './foundation/startup/startDispatch'
import {
  ensureMacPackageManagerPath,
  ensureSystemBinPathForMachineId,
  removeNpmEnvironment,
} from './foundation/startup/startEnvironment'

/** What the host is made of. Loaded one after the other, it never keeps the browser waiting for long. */
const PIECES = [
  () => import('./foundation/hostTexts'),
  () => import('./accounts'),
  () => import('./localDb'),
  () => import('./modelProxy'),
  () => import('./providers'),
  () => import('yaml'),
  () => import('smol-toml'),
  () => import('./agents/claude'),
  () => import('./agents/codex'),
  () => import('./agents/pi'),
  () => import('./agents'),
  () => import('./engine'),
  () => import('./sessions'),
  () => import('./sessions/turnChanges/changeSetRecords'),
  () => import('./sessions/turnChanges/fileSwap'),
  () => import('./sessions/turnChanges'),
  () => import('./sessions/agentSwitch'),
  () => import('./workspace'),
  () => import('./workspace/savepoints'),
  () => import('./compose/core'),
]

/** Runs the host process. What this file imports loads before the browser starts, and holds it up. */
export async function start(): Promise<void> {
  removeNpmEnvironment(process.env, process.platform)
  ensureMacPackageManagerPath(process.env, process.platform)
  ensureSystemBinPathForMachineId(process.env, process.platform)

  const appRoot = path.resolve(import.meta.dirname, '../..')
  const { version } = JSON.parse(fs.readFileSync(path.join(appRoot, 'package.json'), 'utf8')) as { version: string }
  const shellLog = createLogger('shell')
  const shell = await createShell({ version, appRoot, log: (level, text) => shellLog[level](text) })
  // No shell is no failure: the process leaves with code 0 and shows no message.
  if (!shell) process.exit(0)

  configureLogging({ logsDir: shell.paths.logs, ...logSettings(process.env.TOVRA_LOG_LEVEL) })
  process.on('unhandledRejection', (error) => createLogger('host').error('unhandled rejection', error))
  process.on('uncaughtException', (error) => {
    createLogger('host').fatal('uncaught exception', error)
    // Sets the code and asks the shell to quit, instead of ending the process on the spot, so that
    // the work registered for quitting gets its chance.
    process.exitCode = 1
    shell.lifecycle.quit()
  })

  /** Lets the developers' tools follow a start from the sources. */
  const devInstance = () =>
    desktopDevInstanceOptions({
      packaged: false,
      userDataDir: shell.paths.userData,
      appPath: import.meta.dirname,
      profile: { kind: 'default', isolationIntent: false, passive: false },
    })
  try {
    await dispatch({
      ...(!shell.facts.packaged && { devInstance }),
      loadMain: async () => {
        // Awaited one by one on purpose; Promise.all would ask for all of them in one go. The
        // bootstrap comes last and finds these modules already loaded.
        for (const load of PIECES) await load()
        const { bootstrapHost } = await import('./bootstrap')
        return { bootstrapHost: (status) => bootstrapHost(shell, status) }
      },
      onWillQuit: shell.lifecycle.onWillQuit,
    })
  } catch (error) {
    // Whoever quits in the middle of the start takes away what it needs.
    if (!shell.lifecycle.isQuitting()) await endWith(shell, error)
  }
}

async function endWith(shell: Shell, error: unknown): Promise<void> {
  createLogger('host').fatal('the start failed', error)
  const detail = error instanceof Error ? error.message : String(error)
  // Written before the texts are loaded and the dialog opens, so the reason is told even if one of
  // those fails.
  process.stderr.write(`Marnu could not start: ${detail}\n`)
  // Whoever started the app from the desktop sees no terminal.
  const { createHostTexts } = await import('./foundation/hostTexts')
  const { t, setLocale } = createHostTexts()
  // Must be done before t is called, or the message would not be in the user's language.
  await setLocale(shell.facts.locale)
  const message = t('databaseStartup.appNotStarted', { detail })
  // A dialog that fails is ignored, since the log still has to be closed and the process ended
  // with code 1.
  await shell.dialogs.showMessageBox({ type: 'error', message, buttons: [t('databaseStartup.ok')] }).catch(() => {})
  await closeLogging()
  shell.lifecycle.exit(1)
}
