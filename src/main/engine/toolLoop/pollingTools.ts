/*
 * Decides whether a call merely looks at something that may change, so that its repetition is no
 * sign of a loop. Tool names settle it first, then the action of a `subagent` call, and for shells
 * the command itself, which may do nothing but read log files.
 */
import { displayCommandFromPosixShellWrapper } from '@marnu/maker-shared/toolCalls/shellWords'

/** Tools that wait for something: calling them again and again is their use. */
const LOOP_GUARD_EXEMPT_TOOL_NAMES = new Set([
  'BashOutput',
  'TaskOutput',
  'TaskGet',
  'TaskList',
  'wait',
  'wait_agent',
  'write_stdin',
])
const SHELL_TOOLS = new Set(['exec', 'Bash', 'bash', 'powershell', 'command_execution'])

const LOG_PATH = String.raw`(?:[\w./:@%+=,-]+\.log|'[\w ./:@%+=,-]+\.log'|"[\w ./:@%+=,-]+\.log")`
/**
 * Only a line count may stand before the paths: `tail -n 50 app.log` fits, `tail -f app.log`
 * doesn't.
 */
const TAIL = new RegExp(String.raw`^(?:/usr/bin/|/bin/)?tail(?:\s+-\d+|\s+-n\s+\d+)?(?:\s+${LOG_PATH})+$`)
const WINDOWS_PATH = String.raw`(?:[\w./\\:@%+=-]+\.log|'[\w ./\\:@%+=-]+\.log'|"[\w ./\\:@%+=-]+\.log")`
const NAMED_PATH = String.raw`(?:-(?:Literal)?Path\s+)?${WINDOWS_PATH}`
const GET_CONTENT = new RegExp(
  String.raw`^Get-Content\s+(?:-Tail\s+\d+\s+${NAMED_PATH}|${NAMED_PATH}\s+-Tail\s+\d+)$`,
  'i',
)

/** A call that looks whether something has changed meanwhile. */
export function isPollingTool(toolName: string, input: Readonly<Record<string, unknown>>): boolean {
  if (LOOP_GUARD_EXEMPT_TOOL_NAMES.has(toolName)) return true
  if (toolName === 'subagent') return input.action === 'status' || input.action === 'list'
  const command = input.command ?? input.cmd
  if (!SHELL_TOOLS.has(toolName) || typeof command !== 'string') return false
  const pieces = (displayCommandFromPosixShellWrapper(command) ?? command).split(/;|&&/)
  // One piece that doesn't fit spoils the whole: `tail -5 a.log && rm a.log` fails at `rm a.log`.
  // The empty piece after a closing `;` fails, too.
  return pieces.every((piece) => TAIL.test(piece.trim()) || GET_CONTENT.test(piece.trim()))
}
