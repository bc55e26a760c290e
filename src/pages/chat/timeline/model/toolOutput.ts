import { boundToolResult } from '@marnu/maker-shared/toolCalls/toolResults'
import { withoutTerminalCodes } from '../../taskFocus/terminalText'

/** Claude Code's own marks around a result are meant for the agent. */
const FRAME = /^\s*<(tool_use_error|persisted-output)>\s*/

/** What a tool has put out, as its user reads it. */
export function readableOutput(result: string): string {
  const text = boundToolResult(result).trimEnd()
  const [opening = '', name] = FRAME.exec(text) ?? []
  const closing = `</${name}>`
  const framed = text.slice(opening.length, name && text.endsWith(closing) ? -closing.length : undefined)
  return withoutTerminalCodes(framed).trimEnd()
}
