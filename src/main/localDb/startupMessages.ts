import path from 'node:path'
import type { HostText } from '../foundation/types'
import type { StartupOutcome } from './startup'
import type { StartupError, StartupErrorCode, StartupNotice } from './types'

type Failure = Extract<StartupOutcome, { ready: false }>

/** What happened and what the user can do about it. */
export function describeStartupFailure(failure: Failure, dbPath: string, text: HostText): StartupError {
  const { code, detail, shortage } = failure
  const directory = path.dirname(dbPath)
  if (shortage) {
    const free = inGigabytes(shortage.freeBytes)
    const needed = inGigabytes(shortage.neededBytes)
    return { code, message: text('databaseStartup.diskShortage', { free, needed, directory }) }
  }
  return { code, message: text(`databaseStartup.${messageKey(code)}`, { directory, detail, file: dbPath }) }
}

/** What the user should know although the database works. */
export function describeNotice(
  { recovery, isFromNewerApp }: Extract<StartupOutcome, { ready: true }>,
  text: HostText,
): StartupNotice | undefined {
  if (recovery) {
    const key = recovery.damagedTables.length ? 'databaseStartup.restoredPartly' : 'databaseStartup.restored'
    return { code: 'RESTORED_FROM_BACKUP', message: text(key, { file: recovery.damagedPath }) }
  }
  return isFromNewerApp ? { code: 'FROM_NEWER_APP', message: text('databaseStartup.fromNewerApp') } : undefined
}

/** The codes of a dropped start-up never come from the database itself. */
function messageKey(code: StartupErrorCode) {
  return code === 'STALE_OWNER' || code === 'READY_HOOK_FAILED' ? 'STARTUP_FAILED' : code
}

const inGigabytes = (bytes: number) => `${(bytes / 1024 ** 3).toFixed(2)} GB`
