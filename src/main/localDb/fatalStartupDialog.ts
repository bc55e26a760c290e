import type { ShellDialogs } from '../../shell/types'
import { errorText } from '../foundation/errorCode'
import type { HostText, Logger } from '../foundation/types'
import type { StartupError, StartupErrorCode } from './types'

export interface FatalStartupDialogOptions {
  readonly dialogs: Pick<ShellDialogs, 'showMessageBox'>
  readonly text: HostText
  readonly logger: Logger
  /** Tells the development harness how the start ended. */
  readonly recordStartupResult?: (result: { ready: false; error: StartupError }) => void
}

/** Nothing to tell: the owner changed, and the next one has a start-up of its own. */
const SILENT_CODES: ReadonlySet<StartupErrorCode> = new Set(['STALE_OWNER'])

function shouldShowNativeFatalDialog(code: StartupErrorCode): boolean {
  return !SILENT_CODES.has(code)
}

/** Tells the user that the local database can't be used. Never fails. */
export function createFatalStartupDialog({ dialogs, text, logger, recordStartupResult }: FatalStartupDialogOptions) {
  return async function showFatalDialog({ code, message }: StartupError): Promise<void> {
    const title = text('databaseStartup.title')
    recordStartupResult?.({ ready: false, error: { code, message } })
    if (!shouldShowNativeFatalDialog(code)) {
      logger.error(JSON.stringify({ event: 'localDb.fatal.rendererOwned', code, title, detail: message }))
      return
    }
    try {
      await dialogs.showMessageBox({
        type: 'error',
        title,
        message: title,
        detail: `${message}\n\n${text('databaseStartup.hint')}`,
        buttons: [text('databaseStartup.ok')],
        defaultId: 0,
      })
    } catch (error) {
      logger.error('showFatalDialog failed', { error: errorText(error) })
    }
  }
}
