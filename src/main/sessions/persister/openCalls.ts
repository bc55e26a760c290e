import type { AgentMeta, AgentTaskUpdate } from '@marnu/maker-shared/agentEvents'
import { parentToolUseIdOf } from '@marnu/maker-shared/subagents'

/**
 * What became of a call that has no result: "not-run" when it still waited for the user's permission, "cut-off" when it
 * had begun.
 */
export type CallOutcome = 'not-run' | 'cut-off'

/** The tool calls of a conversation that have no result yet. */
export class OpenCalls {
  /** The parent: the call of the subagent that made it. */
  readonly #calls = new Map<string, { readonly parent: string | undefined; awaitsPermission: boolean }>()
  readonly #patch: (toolUseId: string, patch: AgentMeta) => void

  constructor(patch: (toolUseId: string, patch: AgentMeta) => void) {
    this.#patch = patch
  }

  /** What the call's row has to say about it. */
  begin(toolUseId: string, meta: AgentMeta): AgentMeta {
    const known = this.#calls.get(toolUseId)
    const { awaitsPermission = false } = known ?? {}
    this.#calls.set(toolUseId, { parent: parentToolUseIdOf(meta) ?? known?.parent, awaitsPermission })
    return awaitsPermission ? { ...meta, awaitsPermission } : meta
  }

  end(toolUseId: string): void {
    this.#calls.delete(toolUseId)
  }

  /** The mark lies on the disk while the user thinks: nobody else could tell after a crash that the call never ran. */
  noteAsked(toolUseId: string): void {
    this.#calls.set(toolUseId, { parent: this.#calls.get(toolUseId)?.parent, awaitsPermission: true })
    this.#patch(toolUseId, { awaitsPermission: true })
  }

  noteAnswered(toolUseId: string, isAllowed: boolean): void {
    const call = this.#calls.get(toolUseId)
    if (call && isAllowed) call.awaitsPermission = false
    this.#patch(toolUseId, { awaitsPermission: null })
  }

  /** Nobody works on these calls any more, but for those of tasks that go on in the background. */
  settle(runningTasks: Iterable<AgentTaskUpdate>): void {
    const alive = new Set([...runningTasks].flatMap(({ toolUseId, parentToolUseId }) => [toolUseId, parentToolUseId]))
    for (const [toolUseId, { parent, awaitsPermission }] of this.#calls) {
      if (alive.has(toolUseId) || (parent !== undefined && alive.has(parent))) continue
      this.#calls.delete(toolUseId)
      const callOutcome: CallOutcome = awaitsPermission ? 'not-run' : 'cut-off'
      this.#patch(toolUseId, { callOutcome })
    }
  }
}
