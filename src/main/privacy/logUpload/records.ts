import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'
import { dateKey } from '../../foundation/logFormat'
import { AFTER_MS, MAX_RECORD_CHARS, MAX_RECORDS } from './limits'
import { withoutPrivateScope, withoutPrivateWords } from './withoutPrivateWords'

/** A line of the log as it may leave the computer. */
export interface LogRecord {
  readonly time: string
  readonly level: string
  readonly scope: string
  readonly message: string
}

interface Collection {
  /** The moments that it is about. */
  readonly anchors: readonly number[]
  readonly beforeMs: number
}

/** What the app itself has logged around these moments, the newest records. Logs of agents and sessions stay here. */
export async function collectRecords(
  logsDir: string,
  { anchors, beforeMs }: Collection,
): Promise<readonly LogRecord[]> {
  const isAsked = (time: number) => anchors.some((anchor) => time >= anchor - beforeMs && time <= anchor + AFTER_MS)
  const days = new Set(
    anchors.flatMap((anchor) => [anchor - beforeMs, anchor, anchor + AFTER_MS].map((time) => dateKey(new Date(time)))),
  )
  let found: RawRecord[] = []
  for (const day of [...days].sort()) {
    for await (const record of readLog(path.join(logsDir, `main-${day}.log`))) {
      if (record.level === 'DEBUG' || !isAsked(Date.parse(record.time))) continue
      found.push(record)
      if (found.length >= 2 * MAX_RECORDS) found = found.slice(-MAX_RECORDS)
    }
  }
  const records: LogRecord[] = []
  for (const [index, { time, level, scope, lines }] of found.slice(-MAX_RECORDS).entries()) {
    // Others get their turn in between.
    if (index % 200 === 199) await new Promise(setImmediate)
    const message = withoutPrivateWords(lines.join('\n').slice(0, MAX_RECORD_CHARS))
    records.push({ time, level, scope: withoutPrivateScope(scope), message })
  }
  return records
}

interface RawRecord extends Omit<LogRecord, 'message'> {
  readonly lines: string[]
}

const HEAD = /^\[(\d{4}-\d\d-\d\dT[\d:.]{1,20}[+-]\d\d:\d\d)\] \[([A-Z]{1,10})\] \[([^\]]{0,200})\] (.*)$/
const MAX_LINES = 40

/** Every record of a log file; a file that isn't there has none. */
async function* readLog(name: string): AsyncGenerator<RawRecord> {
  const file = await fs.open(name).catch((error) => {
    if (errorCode(error) === 'ENOENT') return undefined
    throw error
  })
  if (!file) return
  let open: RawRecord | undefined
  for await (const line of file.readLines()) {
    const [, time, level, scope = '', text = ''] = HEAD.exec(line) ?? []
    if (time && level) {
      if (open) yield open
      open = { time, level, scope, lines: [text] }
    } else if (line.startsWith('\t') && open && open.lines.length < MAX_LINES) open.lines.push(line.slice(1))
  }
  if (open) yield open
}
