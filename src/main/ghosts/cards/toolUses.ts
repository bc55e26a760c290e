import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { PendingGhostCall } from '../types'

/** Open calls of one session. Older ones have lost their end. */
const MAX_OPEN = 100

interface ToolUse {
  readonly toolUseId: string
  readonly toolName: string
  readonly input: unknown
}

/**
 * Finds the call under which the conversation shows a call of a plug-in. Not every agent names it to the tool, but each
 * tells the session what it calls.
 */
export function createToolUses() {
  const open = new Map<string, readonly ToolUse[]>()
  const keep = (sessionId: string, uses: readonly ToolUse[]) =>
    void (uses.length ? open.set(sessionId, uses.slice(-MAX_OPEN)) : open.delete(sessionId))

  return {
    note(sessionId: string, event: SessionEvent): void {
      const known = open.get(sessionId) ?? []
      if (event.type === 'tool_use') {
        const { toolUseId, toolName, input, runtimeActivity } = event.data
        if (toolUseId && !runtimeActivity) {
          keep(sessionId, [...known.filter((use) => use.toolUseId !== toolUseId), { toolUseId, toolName, input }])
        }
      } else if (event.type === 'tool_result_full') {
        const { toolUseId } = event.data
        if (known.length)
          keep(
            sessionId,
            known.filter((use) => use.toolUseId !== toolUseId),
          )
      } else if (event.type === 'done') open.delete(sessionId)
    },
    /** The oldest one that fits and that no other call has taken. */
    take({ sessionId = '', tool }: Pick<PendingGhostCall, 'sessionId' | 'tool'>): string | undefined {
      const known = open.get(sessionId) ?? []
      const found = known.find(({ toolName, input }) => {
        const text = `${toolName} ${JSON.stringify(input)}`
        return text.includes('ghost_call') && text.includes(JSON.stringify(tool))
      })
      if (found)
        keep(
          sessionId,
          known.filter((use) => use !== found),
        )
      return found?.toolUseId
    },
  }
}
