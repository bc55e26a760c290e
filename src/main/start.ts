import fs from 'node:fs'
import path from 'node:path'
import { createShell } from '../shell'
import { closeLogging, configureLogging, createLogger, logSettings } from './foundation/logger'
import { desktopDevInstanceOptions } from './foundation/startup/devInstance'
import { dispatch } from './foundation/startup/dispatch'
import { ensureMacPackageManagerPath, ensureSystemBinPathForMachineId } from './foundation/startup/environment'

// The entry of the host process, built to dist/main/start.js.
const appRoot = path.resolve(import.meta.dirname, '../..')
const { version } = JSON.parse(fs.readFileSync(path.join(appRoot, 'package.json'), 'utf8')) as { version: string }

ensureMacPackageManagerPath(process.env, process.platform)
ensureSystemBinPathForMachineId(process.env, process.platform)

const shellLog = createLogger('shell')
const shell = await createShell({ version, appRoot, log: (level, text) => shellLog[level](text) })
if (!shell) process.exit(0)
// For errors in all that loads from here on; any earlier it would hold the browser up.
process.setSourceMapsEnabled(true)

configureLogging({ logsDir: shell.paths.logs, ...logSettings(process.env.TOVRA_LOG_LEVEL) })
process.on('unhandledRejection', (error) => createLogger('host').error('unhandled rejection', error))
process.on('uncaughtException', (error) => {
  createLogger('host').fatal('uncaught exception', error)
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
      // Loaded only now, while the browser starts: before that it would hold the browser up.
      const { bootstrapHost } = await import('./bootstrap')
      return { bootstrapHost: (status) => bootstrapHost(shell, status) }
    },
    onWillQuit: shell.lifecycle.onWillQuit,
  })
} catch (error) {
  createLogger('host').fatal('the start failed', error)
  const detail = error instanceof Error ? error.message : String(error)
  process.stderr.write(`Marnu could not start: ${detail}\n`)
  // Whoever started the app from the desktop sees no terminal.
  const { createHostTexts } = await import('./foundation/hostTexts')
  const { t } = createHostTexts({ locale: shell.facts.locale })
  const message = t('databaseStartup.appNotStarted', { detail })
  await shell.dialogs.showMessageBox({ type: 'error', message, buttons: [t('databaseStartup.ok')] }).catch(() => {})
  await closeLogging()
  shell.lifecycle.exit(1)
}
