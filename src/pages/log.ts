import type { LogLevel } from '@marnu/maker-shared/channels'
import { hostBridge } from './host'

/** Writes to the host's log. A page that can't reach it goes on without a line. */
function logToHost(level: LogLevel, scope: string, values: readonly unknown[]): void {
  try {
    hostBridge.logToMain({ level, scope, message: values.map(toLogText).join(' ') })
  } catch {
    // Nobody is left to tell.
  }
}

export function createPageLogger(scope: string) {
  const at =
    (level: LogLevel) =>
    (...values: readonly unknown[]) =>
      logToHost(level, scope, values)
  return { debug: at('debug'), info: at('info'), warn: at('warn'), error: at('error') }
}

/** What nobody caught belongs into the log, too. */
export function logUncaughtErrors(): void {
  const log = createPageLogger('renderer/uncaught')
  window.addEventListener('error', ({ error, message }) => {
    // The browser only tells that it goes on with the next frame.
    if (!message.startsWith('ResizeObserver loop')) log.error(error ?? message)
  })
  window.addEventListener('unhandledrejection', ({ reason }) => log.error('unhandled rejection', reason))
}

function toLogText(value: unknown): string {
  if (typeof value === 'string') return value
  if (value instanceof Error) return value.stack ?? value.message
  if (value === undefined || value === null) return String(value)
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    return String(value)
  }
}
