/*
 * Creates the log folder if it is missing and asks the desktop to open it; a refusal or an
 * exception there is logged and becomes an unsuccessful result.
 */
import fs from 'node:fs/promises'
import type { Shell } from '../../shell/types'
import { errorText } from '../foundation/errorCode'
import { createLogger, getLogDir } from '../foundation/logger'

/** Opens the folder with the logs in the file manager of the desktop. */
export async function openLogsDirectory({
  opener,
  paths,
}: Pick<Shell, 'opener' | 'paths'>): Promise<{ readonly success: boolean }> {
  const directory = getLogDir() ?? paths.logs
  try {
    await fs.mkdir(directory, { recursive: true })
    // A refusal comes back as a value, not as an exception, so both ways need handling.
    const refusal = await opener.openPath(directory)
    if (!refusal) return { success: true }
    createLogger('logs').warn('could not open logs directory', { error: refusal })
  } catch (error) {
    createLogger('logs').warn('could not open logs directory', { error: errorText(error) })
  }
  return { success: false }
}
