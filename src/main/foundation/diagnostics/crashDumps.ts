import fs from 'node:fs'
import path from 'node:path'
import type { Logger } from '../types'

export interface CrashDump {
  readonly path: string
  readonly mtimeMs: number
  readonly sizeBytes: number
}

const MAX_DEPTH = 4
const RECENT_MS = 14 * 86_400_000
const MAX_LISTED = 5
/** The pages leave the first kind, the host itself the second. */
const DUMP = /\.dmp$|^report\.\d.*\.json$/i

/** The dumps written since then, the newest first. What cannot be read is left out. */
export async function scanCrashDumps(directory: string, since: number): Promise<CrashDump[]> {
  const dumps: CrashDump[] = []
  const visit = async (folder: string, depth: number): Promise<void> => {
    const entries = await fs.promises.readdir(folder, { withFileTypes: true }).catch(() => [])
    for (const entry of entries) {
      const file = path.join(folder, entry.name)
      if (entry.isDirectory() && depth < MAX_DEPTH) await visit(file, depth + 1)
      if (!entry.isFile() || !DUMP.test(entry.name)) continue
      const status = await fs.promises.stat(file).catch(() => undefined)
      if (status && status.mtimeMs >= since) dumps.push({ path: file, mtimeMs: status.mtimeMs, sizeBytes: status.size })
    }
  }
  await visit(directory, 0)
  return dumps.sort((a, b) => b.mtimeMs - a.mtimeMs)
}

/** After an abnormal end the log says which dumps there are, or that there are none. */
export async function logCrashDumpScan(
  { abnormal, leavesDumps }: { readonly abnormal: boolean; readonly leavesDumps: boolean },
  crashDumpsDir: () => string,
  log: Logger,
  now = Date.now(),
): Promise<void> {
  if (!abnormal) return
  let directory: string
  try {
    directory = crashDumpsDir()
  } catch (error) {
    log.warn('cannot resolve crashDumps path', error)
    return
  }
  const dumps = await scanCrashDumps(directory, now - RECENT_MS)
  // Where the host leaves none, their absence says nothing.
  if (!dumps.length && !leavesDumps) return
  if (!dumps.length) {
    log.warn(
      `[exit-diagnosis] no crash dumps found under ${directory} in the last 14 days — the abnormal exit above was ` +
        'likely an external kill or a hard hang (see Windows WER AppHang) rather than a native crash',
    )
    return
  }
  const listed = dumps.slice(0, MAX_LISTED).map(describe).join('; ')
  const more = dumps.length > MAX_LISTED ? ` … +${dumps.length - MAX_LISTED} more` : ''
  log.warn(`[exit-diagnosis] ${dumps.length} crash dump(s) in the last 14 days under ${directory}: ${listed}${more}`)
}

function describe({ path: file, mtimeMs, sizeBytes }: CrashDump): string {
  return `${file} (${new Date(mtimeMs).toISOString()}, ${Math.round(sizeBytes / 1024)}KB)`
}
