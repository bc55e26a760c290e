import path from 'node:path'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { BoundedLogWriter, DailyLogFile } from './logFiles'
import { cutMessage, type LogLevel, offsetMinutes } from './logFormat'

/** At most so many session logs are open at once. */
const MAX_OPEN_SESSIONS = 16
const EXTENSION = '.jsonl'
const AGENT_ROOTS = new Set(['maker', 'cc', 'claude-code', 'codex', 'pi', 'proxy'])
const SESSION_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

/** Scopes are names joined by "/"; the first one tells whether the records belong to the agents. */
export function isAgentScope(scope: string): boolean {
  return AGENT_ROOTS.has(rootOf(scope))
}

export function agentSource(scope: string): string {
  return rootOf(scope)
}

/** The part of a scope that is a session's id, or an empty text. */
export function sessionIdOfScope(scope: string): string {
  return scope.split('/').find((part) => SESSION_ID.test(part)) ?? ''
}

function rootOf(scope: string): string {
  return scope.split('/', 1)[0] ?? scope
}

export interface AgentLogRecord {
  readonly time: Date
  readonly level: LogLevel
  readonly source: string
  readonly scope: string
  readonly sessionId: string
  /** Without secrets and not too long. */
  readonly message: string
}

/** The agents' records as JSON lines: a file per session and day, and a shared one for records without a session. */
export class AgentLog {
  private readonly writer: BoundedLogWriter
  private readonly shared: DailyLogFile
  /** The least recently used session comes first. */
  private readonly sessions = new Map<string, DailyLogFile>()
  private sequence = 0
  private dropped = 0

  constructor(
    private readonly logsDir: string,
    writer = new BoundedLogWriter(),
  ) {
    this.writer = writer
    this.shared = new DailyLogFile({ directory: logsDir, prefix: 'agent-', extension: EXTENSION }, writer)
  }

  /** A record that cannot be written is dropped, and the next one says how many were. */
  write(record: AgentLogRecord, countDrop = true): void {
    const line = `${JSON.stringify({
      ts: record.time.getTime(),
      tz: offsetMinutes(record.time),
      level: record.level,
      source: record.source,
      scope: record.scope,
      sessionId: record.sessionId,
      msg: record.message,
      seq: this.sequence,
      ...(this.dropped ? { droppedRecords: this.dropped } : {}),
    })}\n`
    if (this.writer.canAccept(line) && this.fileOf(record.sessionId).write(record.time, line)) {
      this.sequence++
      this.dropped = 0
    } else if (countDrop) {
      this.dropped = Math.min(this.dropped + 1, Number.MAX_SAFE_INTEGER)
    }
  }

  writeCcDebugLine(line: string, sessionId = ''): void {
    const parsed = parseCcDebugLine(redactSensitiveText(line))
    this.write({ ...parsed, message: cutMessage(parsed.message), source: 'cc-debug', sessionId }, false)
  }

  async close(): Promise<void> {
    await Promise.all([this.shared, ...this.sessions.values()].map((file) => file.close()))
    this.sessions.clear()
  }

  private fileOf(sessionId: string): DailyLogFile {
    // The id names a directory.
    if (!/^[\w-]{1,128}$/.test(sessionId)) return this.shared
    const present = this.sessions.get(sessionId)
    this.sessions.delete(sessionId)
    if (!present && this.sessions.size >= MAX_OPEN_SESSIONS) this.closeLeastRecentlyUsed()
    const directory = path.join(this.logsDir, 'sessions', sessionId)
    const file = present ?? new DailyLogFile({ directory, prefix: '', extension: EXTENSION }, this.writer)
    this.sessions.set(sessionId, file)
    return file
  }

  private closeLeastRecentlyUsed(): void {
    const [oldest] = this.sessions
    if (!oldest) return
    this.sessions.delete(oldest[0])
    void oldest[1].close()
  }
}

const CC_DEBUG_LINE = /^(\d{4}-\d\d-\d\dT[\d:.]+Z?) \[(\w+)\] (?:\[([^\]]+)\] )?([\s\S]*)$/
const CC_LEVELS: Readonly<Record<string, LogLevel>> = {
  debug: 'debug',
  info: 'info',
  warn: 'warn',
  warning: 'warn',
  error: 'error',
  fatal: 'fatal',
}

function parseCcDebugLine(line: string): Pick<AgentLogRecord, 'time' | 'level' | 'scope' | 'message'> {
  const match = CC_DEBUG_LINE.exec(line)
  if (!match) return { time: new Date(), level: 'debug', scope: 'cc', message: line }
  const [, timestamp = '', level = '', subScope, message = ''] = match
  const time = new Date(timestamp)
  return {
    time: Number.isNaN(time.getTime()) ? new Date() : time,
    level: CC_LEVELS[level.toLowerCase()] ?? 'debug',
    scope: subScope ? `cc/${subScope}` : 'cc',
    message,
  }
}
