import fs from 'node:fs'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

/** By which the next start hears how it went, from an updater that has ended by then. */
export const REPORT_FILE = 'updater.log'

/** For what went wrong when the app was no longer there to be told. */
export const notInstalled = (reason: string): string => `not installed: ${reason.replaceAll('\n', ' ')}`

/** Why the last restart has brought no new version, once; null when nothing went wrong. */
export function takeInstallFault(file: string, log: Pick<Logger, 'info' | 'warn'>): string | null {
  try {
    if (!fs.existsSync(file)) return null
    const report = fs.readFileSync(file, 'utf8')
    fs.rmSync(file)
    log.info('the updater has left a report', { report })
    return / not installed: (.*)$/m.exec(report)?.[1] ?? null
  } catch (error) {
    log.warn('the report of the updater can not be read', { error: errorText(error) })
    return null
  }
}
