import path from 'node:path'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { AgentLog, agentSource, isAgentScope, sessionIdOfScope } from './agentLog'
import { BoundedLogWriter, cleanupOldSessions, DailyLogFile } from './logFiles'
import { cutMessage, formatMessage, formatValue, isAtLeast, LOG_LEVELS, type LogLevel, mainLogLine } from './logFormat'
import { createSourcePlaces } from './sourcePlaces'
import { TerminalMirror } from './terminalMirror'
import type { Logger } from './types'

const toSourcePlaces = createSourcePlaces(import.meta.dirname)

export type { LogLevel } from './logFormat'

// The one logger of the process. Nothing is opened before `configureLogging` names the directory; what is logged until
// then is kept and written afterwards.

const MAX_EARLY_RECORDS = 2000
const MAX_CLOSE_MS = 2000

export interface LogLine {
  readonly level: LogLevel
  readonly scope: string
  readonly message: string
}

interface LogRecord extends LogLine {
  readonly time: Date
}

interface Destination {
  readonly logsDir: string
  readonly main: DailyLogFile
  readonly agents: AgentLog
  readonly terminal: TerminalMirror | undefined
}

let destination: Destination | undefined
let passOn: ((line: LogLine) => void) | undefined
let minimumLevel: LogLevel = 'info'
let early: LogRecord[] = []
let earlyDropped = 0
let ccDebugTailing = false

export function createLogger(scope: string): Logger {
  const at = (level: LogLevel) => (message: string, fields?: unknown) => emit(level, scope, message, fields)
  return { debug: at('debug'), info: at('info'), warn: at('warn'), error: at('error'), fatal: at('fatal') }
}

export interface LoggingOptions {
  readonly logsDir: string
  readonly level?: LogLevel
  /** Shows every line in the terminal as well, for runs of the developers. */
  readonly mirrorToTerminal?: boolean
}

/** What a developer asks for in the environment: every line of this level and above, in the terminal as well. */
export function logSettings(wanted: string | undefined): Pick<LoggingOptions, 'level' | 'mirrorToTerminal'> {
  const level = LOG_LEVELS.find((name) => name === wanted)
  return level ? { level, mirrorToTerminal: true } : {}
}

/** Opens the logs and writes what was logged before. */
export function configureLogging(options: LoggingOptions): void {
  void closeLogging()
  const { logsDir } = options
  if (options.level) minimumLevel = options.level
  destination = {
    logsDir,
    main: new DailyLogFile(
      {
        directory: logsDir,
        prefix: 'main-',
        extension: '.log',
        sentinel: '[log format 1: continuation lines begin with a tab]',
      },
      new BoundedLogWriter(),
    ),
    agents: new AgentLog(logsDir),
    terminal: options.mirrorToTerminal ? new TerminalMirror(process.stdout, process.stderr) : undefined,
  }
  void cleanupOldSessions(path.join(logsDir, 'sessions'))
  const kept = early
  const dropped = earlyDropped
  early = []
  earlyDropped = 0
  for (const record of kept) write(destination, record)
  if (dropped) createLogger('logger').warn(`${dropped} early log lines were dropped`)
}

/** For a thread: the host has the files, and writes what is logged here. */
export function passLogsOn(take: (line: LogLine) => void): void {
  passOn = take
}

/** Writes what is still on its way, for a short time at most. Later lines are kept until logging is configured again. */
export async function closeLogging(): Promise<void> {
  const closing = destination
  destination = undefined
  if (!closing) return
  let timer: NodeJS.Timeout | undefined
  const tooLong = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, MAX_CLOSE_MS)
  })
  await Promise.race([Promise.all([closing.main.close(), closing.agents.close()]), tooLong])
  clearTimeout(timer)
}

export function getLogDir(): string | undefined {
  return destination?.logsDir
}

export function getLogLevel(): LogLevel {
  return minimumLevel
}

export function setLogLevel(level: LogLevel): void {
  minimumLevel = level
}

export function setCcDebugTailingEnabled(on: boolean): void {
  ccDebugTailing = on
}

export function isCcDebugTailingEnabled(): boolean {
  return ccDebugTailing
}

/** One line of Claude Code's debug output. */
export function writeCcDebugLine(line: string, sessionId?: string): void {
  destination?.agents.writeCcDebugLine(line, sessionId)
}

export interface MakerLogger {
  debug(message: string, context?: unknown): void
  info(message: string, context?: unknown): void
  warn(message: string, context?: unknown): void
  error(message: string, context?: unknown): void
  fatal(message: string, context?: unknown): void
  child(name: string): MakerLogger
  isDebugEnabled(): boolean
}

/** The session host's logger. A session's id as a part of the scope sends its records to that session's own file. */
export function createMakerLogger(scope = 'maker'): MakerLogger {
  const at = (level: LogLevel, prefix: string) => (message: string, context?: unknown) => {
    if (!isAtLeast(level, minimumLevel)) return
    emit(level, scope, `${prefix}${message}${context === undefined ? '' : ` ${formatValue(context)}`}`)
  }
  return {
    debug: at('debug', ''),
    info: at('info', ''),
    warn: at('warn', ''),
    error: at('error', ''),
    fatal: at('error', '[FATAL] '),
    child: (name) => createMakerLogger(`${scope}/${name}`),
    isDebugEnabled: () => isAtLeast('debug', minimumLevel),
  }
}

function emit(level: LogLevel, scope: string, message: string, fields?: unknown): void {
  if (!isAtLeast(level, minimumLevel)) return
  const text = cutMessage(redactSensitiveText(toSourcePlaces(formatMessage(String(message), fields))))
  const record: LogRecord = { time: new Date(), level, scope, message: text }
  if (passOn) passOn({ level, scope, message: text })
  else if (destination) write(destination, record)
  else if (early.length < MAX_EARLY_RECORDS) early.push(record)
  else earlyDropped++
}

function write({ main, agents, terminal }: Destination, { time, level, scope, message }: LogRecord): void {
  if (isAgentScope(scope)) {
    agents.write({ time, level, source: agentSource(scope), scope, sessionId: sessionIdOfScope(scope), message })
    if (!terminal) return
  }
  const line = mainLogLine(time, level, scope, message)
  if (!isAgentScope(scope)) main.write(time, line)
  terminal?.write(level, line)
}
