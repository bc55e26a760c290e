/*
 * Sends one request to an address, notes its steps with their times, and leaves them as JSON in a
 * fresh folder under the log directory. The folder is made before the request and its device and
 * inode numbers are kept, so that it can be recognised before the write. A failed fetch is itself
 * recorded and still gives a file, whereas a failed preparation or write gives null.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode, errorText } from '../foundation/errorCode'
import { timeLimit } from '../foundation/timeLimit'
import type { Logger } from '../foundation/types'

const ENDPOINT_NETLOG_PREFIX = 'endpoint-netlog'
const ENDPOINT_NETLOG_FILE_NAME = 'netlog.json'
const DIAGNOSIS_ATTEMPT_TIMEOUT_MS = 5000
/** They say how a request was answered, and nothing of whoever asked. */
const TOLD_HEADERS = ['content-type', 'content-length', 'date', 'location', 'server', 'via']

interface CaptureSlot {
  readonly file: string
  readonly dirDev: number
  readonly dirIno: number
}

/** A new folder for one capture, in place of those of before. Null where others could put something into it. */
export async function prepareEndpointNetLogFile(logDir: string, log: Logger): Promise<CaptureSlot | null> {
  try {
    const { mode, uid } = await fs.stat(logDir)
    // Elsewhere than on Windows, the directory must belong to this process's user and be writable
    // by nobody else: 0o755 & 0o022 is 0 and passes, 0o775 leaves 0o020 and doesn't.
    const isPrivate = process.platform === 'win32' || (uid === process.getuid?.() && (mode & 0o022) === 0)
    if (!isPrivate) {
      log.debug(`netlog capture skipped: log directory is not private (${logDir})`)
      return null
    }
    const old = (await fs.readdir(logDir)).filter((name) => name.startsWith(ENDPOINT_NETLOG_PREFIX))
    // An old capture that can't be removed doesn't stop the new one, whose folder gets a random
    // ending of its own.
    await Promise.allSettled(old.map((name) => fs.rm(path.join(logDir, name), { recursive: true, force: true })))
    const folder = await fs.mkdtemp(path.join(logDir, `${ENDPOINT_NETLOG_PREFIX}-`))
    const { dev: dirDev, ino: dirIno } = await fs.stat(folder)
    return { file: path.join(folder, ENDPOINT_NETLOG_FILE_NAME), dirDev, dirIno }
  } catch {
    return null // The log directory stands for it then.
  }
}

/** Asks once more and writes down what happens on the way; the answer is the file. */
export async function captureEndpointNetLog(
  address: string,
  { logDir, fetch, log }: { readonly logDir: string; readonly fetch: typeof globalThis.fetch; readonly log: Logger },
): Promise<string | null> {
  const slot = await prepareEndpointNetLogFile(logDir, log)
  if (!slot) return null
  try {
    const events = await recordFetch(address, fetch)
    // `lstat` doesn't follow links, so a link put in the folder's place shows its own inode and
    // fails the comparison.
    const { dev, ino } = await fs.lstat(path.dirname(slot.file))
    if (dev !== slot.dirDev || ino !== slot.dirIno) {
      log.warn('netlog capture discarded: capture directory changed during handoff')
      return null
    }
    // "wx" fails if the file is already there, which ends in null rather than in overwriting it.
    await fs.writeFile(slot.file, JSON.stringify({ address, events }, null, 2), { flag: 'wx', mode: 0o600 })
    return slot.file
  } catch (error) {
    log.debug(`netlog capture failed: ${errorText(error)}`)
    return null
  }
}

async function recordFetch(address: string, fetch: typeof globalThis.fetch): Promise<readonly object[]> {
  const started = performance.now()
  const events: object[] = []
  const note = (event: string, facts: object = {}) =>
    void events.push({ afterMs: Math.round(performance.now() - started), event, ...facts })
  note('request', { at: new Date().toISOString() })
  try {
    // A redirect is noted as an answer and not followed. The time limit holds for reading the body
    // too.
    const response = await fetch(address, { signal: timeLimit(DIAGNOSIS_ATTEMPT_TIMEOUT_MS), redirect: 'manual' })
    const headers = Object.fromEntries(TOLD_HEADERS.flatMap((name) => [[name, response.headers.get(name)]]))
    note('response', { status: response.status, headers })
    note('end', { bytes: (await response.arrayBuffer()).byteLength })
  } catch (error) {
    // `fetch` often wraps the real reason, such as ENOTFOUND, in a general error, so each error
    // down the chain of causes gets its own event.
    for (let cause: unknown = error; cause instanceof Error; cause = cause.cause) {
      note('error', { name: cause.name, code: errorCode(cause), message: cause.message })
    }
  }
  return events
}
