import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { textOf } from '@marnu/maker-shared/records'

/** An agent may tell the app of its call only after it has made it. */
const PATIENCE_MS = 1000
const MAX_OPEN = 100

interface OpenUse {
  readonly sessionId: string
  readonly toolUseId: string
  readonly input: string
}

/**
 * Under which id the conversation shows a call. Claude Code and Codex say it with the call. For pi it follows from what
 * the session tells of the call.
 */
export function createToolUses(toolName: string) {
  const open: OpenUse[] = []
  const waiting = new Set<() => void>()

  function take(sessionId: string, input: string): string | undefined {
    const place = open.findIndex((use) => use.sessionId === sessionId && use.input === input)
    return place < 0 ? undefined : open.splice(place, 1)[0]?.toolUseId
  }

  return {
    noteEvent(sessionId: string, { type, data }: SessionEvent): void {
      if (type !== 'tool_use' || !data.toolUseId || !data.toolName.endsWith(`__${toolName}`)) return
      if (open.length === MAX_OPEN) open.shift()
      open.push({ sessionId, toolUseId: data.toolUseId, input: textOfCall(data.input) })
      for (const look of [...waiting]) look()
    },
    async idOf(
      sessionId: string | undefined,
      call: Readonly<Record<string, unknown>>,
      meta: Readonly<Record<string, unknown>> = {},
    ): Promise<string | undefined> {
      const told = textOf(meta['claudecode/toolUseId']) ?? textOf(meta.callId)
      if (told || !sessionId) return told
      const input = textOfCall(call)
      return new Promise((resolve) => {
        const end = (toolUseId?: string) => {
          waiting.delete(look)
          clearTimeout(timer)
          resolve(toolUseId)
        }
        const look = () => {
          const toolUseId = take(sessionId, input)
          if (toolUseId) end(toolUseId)
        }
        const timer = setTimeout(end, PATIENCE_MS)
        waiting.add(look)
        look()
      })
    },
  }
}

/** What is the same wherever the call is told. */
const textOfCall = ({ ghost_id, tool, args = {} }: Readonly<Record<string, unknown>>): string =>
  JSON.stringify([ghost_id, tool, args])
