import { isCcDebugTailingEnabled, writeCcDebugLine } from '../../foundation/logger'

/** Makes Claude Code print what it does, when the user wants detailed logs. */
export const debugArgs = (): Record<string, null> => (isCcDebugTailingEnabled() ? { 'debug-to-stderr': null } : {})

const DEBUG_LINE = /^\d{4}-\d\d-\d\dT[\d:.]+Z \[\w+\] /

/** Sends the debug lines of a process's error output to the log of its session, and the rest on. */
export function createDebugOutputFilter(sessionId: string, onText: (text: string) => void): (text: string) => void {
  let unfinished = ''
  return (text) => {
    const lines = (unfinished + text).split(/(?<=\n)/)
    // Only the beginning of a debug line has to wait for its end: an error is often the last word.
    unfinished = DEBUG_LINE.test(lines.at(-1) ?? '') && !lines.at(-1)?.endsWith('\n') ? (lines.pop() ?? '') : ''
    for (const line of lines) {
      if (DEBUG_LINE.test(line)) writeCcDebugLine(line.trimEnd(), sessionId)
      else onText(line)
    }
  }
}
