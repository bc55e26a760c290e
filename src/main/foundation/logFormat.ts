import { inspect } from 'node:util'

/** In rising order. */
export const LOG_LEVELS = ['debug', 'info', 'warn', 'error', 'fatal'] as const

export type LogLevel = (typeof LOG_LEVELS)[number]

const LEVEL_TAG: Readonly<Record<LogLevel, string>> = {
  debug: 'DEBUG',
  info: 'INFO',
  warn: 'WARN',
  error: 'ERROR',
  fatal: 'FATAL',
}

export function isAtLeast(level: LogLevel, minimum: LogLevel): boolean {
  return LOG_LEVELS.indexOf(level) >= LOG_LEVELS.indexOf(minimum)
}

const MAX_MESSAGE_LENGTH = 131_072

export function cutMessage(message: string): string {
  if (message.length <= MAX_MESSAGE_LENGTH) return message
  return `${message.slice(0, MAX_MESSAGE_LENGTH)} [log record truncated]`
}

/** The message with its fields behind it, objects on one line where they allow it. */
export function formatMessage(message: string, fields: unknown): string {
  if (fields === undefined) return message
  if (typeof fields === 'string') return `${message} ${fields}`
  try {
    return `${message} ${inspect(fields, { depth: 6, breakLength: Number.POSITIVE_INFINITY })}`
  } catch {
    return `${message} ${plainText(fields)}` // A getter or proxy of the value threw.
  }
}

/** A context value of the session host's logger. */
export function formatValue(value: unknown): string {
  if (typeof value === 'string') return value
  if (value instanceof Error) return value.stack ?? value.message
  if (typeof value !== 'object' || value === null) return String(value)
  try {
    return JSON.stringify(value, null, 2).replaceAll('\n', '\n    ')
  } catch {
    return plainText(value)
  }
}

function plainText(value: unknown): string {
  try {
    return String(value)
  } catch {
    return '[unprintable value]'
  }
}

/** Only a line that begins a record begins with a bracket. */
function escapeMainLogContinuationLines(message: string): string {
  return message.replace(/\r\n|\r|\n/g, '\n\t')
}

export function mainLogLine(time: Date, level: LogLevel, scope: string, message: string): string {
  return `[${localTimestamp(time)}] [${LEVEL_TAG[level]}] [${scope}] ${escapeMainLogContinuationLines(message)}\n`
}

/** The local date, such as "2026-03-09". */
export function dateKey(time: Date): string {
  return `${digits(time.getFullYear(), 4)}-${digits(time.getMonth() + 1)}-${digits(time.getDate())}`
}

/** Minutes east of UTC. */
export function offsetMinutes(time: Date): number {
  return 0 - time.getTimezoneOffset()
}

function localTimestamp(time: Date): string {
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds()].map((part) => digits(part)).join(':')
  const offset = offsetMinutes(time)
  const hours = digits(Math.floor(Math.abs(offset) / 60))
  const zone = `${offset < 0 ? '-' : '+'}${hours}:${digits(Math.abs(offset) % 60)}`
  return `${dateKey(time)}T${clock}.${digits(time.getMilliseconds(), 3)}${zone}`
}

function digits(value: number, length = 2): string {
  return String(value).padStart(length, '0')
}
