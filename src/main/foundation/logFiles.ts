import fs from 'node:fs'
import path from 'node:path'
import { errorText } from './errorCode'
import { dateKey } from './logFormat'

/** How long daily files and the logs of sessions are kept. */
const RETENTION_DAYS = 14
/** After a file could not be opened or written, nothing is tried for this long. */
const RETRY_AFTER_MS = 10_000
const MAX_BYTES_IN_FLIGHT = 4 * 1024 * 1024
const MAX_RECORDS_IN_FLIGHT = 4096

type LogStream = Pick<fs.WriteStream, 'destroyed' | 'writableEnded' | 'writableNeedDrain' | 'write'>

/** A budget for what was handed to the streams and is not on disk yet. Logging never waits: what exceeds it is refused. */
export class BoundedLogWriter {
  private bytes = 0
  private records = 0

  constructor(
    private readonly maxBytes = MAX_BYTES_IN_FLIGHT,
    private readonly maxRecords = MAX_RECORDS_IN_FLIGHT,
  ) {}

  canAccept(text: string): boolean {
    return this.bytes + Buffer.byteLength(text) <= this.maxBytes && this.records < this.maxRecords
  }

  write(stream: LogStream, text: string): boolean {
    if (stream.destroyed || stream.writableEnded || stream.writableNeedDrain || !this.canAccept(text)) return false
    const size = Buffer.byteLength(text)
    this.bytes += size
    this.records++
    let returned = false
    const giveBack = () => {
      if (returned) return
      returned = true
      this.bytes -= size
      this.records--
    }
    try {
      stream.write(text, giveBack)
      return true
    } catch {
      giveBack()
      return false
    }
  }
}

export interface DailyFileOptions {
  readonly directory: string
  readonly prefix: string
  readonly extension: string
  /** Stands at the head of what is written after each opening. */
  readonly sentinel?: string
}

/** One log file a day, opened with the first record of the day. */
export class DailyLogFile {
  private stream: fs.WriteStream | undefined
  private key = ''
  private retryAt = 0

  constructor(
    private readonly options: DailyFileOptions,
    private readonly writer: BoundedLogWriter,
  ) {}

  write(time: Date, text: string): boolean {
    const stream = this.ensureDailySlot(time)
    return !!stream && this.writer.write(stream, text)
  }

  async close(): Promise<void> {
    const { stream } = this
    this.stream = undefined
    if (!stream || stream.destroyed) return
    await new Promise<void>((resolve) => {
      stream.once('close', () => resolve())
      stream.end()
    })
  }

  private ensureDailySlot(time: Date): fs.WriteStream | undefined {
    const key = dateKey(time)
    if (this.stream && this.key === key) return this.stream
    if (Date.now() < this.retryAt) return undefined
    this.stream?.end()
    this.key = key
    const { directory, prefix, extension, sentinel } = this.options
    const name = `${prefix}${key}${extension}`
    try {
      fs.mkdirSync(directory, { recursive: true })
    } catch {
      // Opening the file reports the fault.
    }
    // The budget alone decides when the stream is full; the default of 16 KiB would drop any burst of lines.
    const stream = fs.createWriteStream(path.join(directory, name), {
      flags: 'a',
      mode: 0o600,
      highWaterMark: MAX_BYTES_IN_FLIGHT,
    })
    this.stream = stream
    stream.on('error', (error) => {
      if (stream.pending) process.stderr.write(`[logger] failed to open ${name}: ${errorText(error)}\n`)
      if (this.stream !== stream) return
      this.stream = undefined
      this.retryAt = Date.now() + RETRY_AFTER_MS
    })
    if (sentinel) this.writer.write(stream, `${sentinel}\n`)
    void cleanupOldDailyLogs(directory, prefix, extension)
    return stream
  }
}

/** Deletes the daily files that are past their time. Names whose middle part is no date are kept. */
export async function cleanupOldDailyLogs(
  directory: string,
  prefix: string,
  extension: string,
  now = Date.now(),
): Promise<void> {
  const cutOff = now - RETENTION_DAYS * 86_400_000
  for (const name of await fs.promises.readdir(directory).catch(() => [])) {
    if (!name.startsWith(prefix) || !name.endsWith(extension)) continue
    const day = name.slice(prefix.length, name.length - extension.length)
    if (!/^\d{4}-\d{2}-\d{2}$/.test(day)) continue
    const midnight = new Date(`${day}T00:00:00`).getTime()
    // Another process may have deleted it already.
    if (midnight < cutOff) await fs.promises.rm(path.join(directory, name), { force: true }).catch(() => undefined)
  }
}

/** Deletes the log directories of sessions that wrote nothing for a long time. */
export async function cleanupOldSessions(sessionsDir: string, now = Date.now()): Promise<void> {
  const cutOff = now - RETENTION_DAYS * 86_400_000
  const entries = await fs.promises.readdir(sessionsDir, { withFileTypes: true }).catch(() => [])
  for (const entry of entries.filter((one) => one.isDirectory())) {
    const directory = path.join(sessionsDir, entry.name)
    try {
      const names = await fs.promises.readdir(directory)
      const times = await Promise.all(
        names.map(async (name) => (await fs.promises.stat(path.join(directory, name))).mtimeMs),
      )
      const newest = Math.max(0, ...times)
      if (newest > 0 && newest < cutOff) await fs.promises.rm(directory, { recursive: true, force: true })
    } catch {
      // It vanished or cannot be read; the next start looks again.
    }
  }
}
