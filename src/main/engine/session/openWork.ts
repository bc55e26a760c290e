import type { AgentTaskUpdate } from '@marnu/maker-shared/agentEvents'
import { mayJoin, narrowest, type TurnRights } from '@marnu/maker-shared/authority'
import { isRunningTask } from '@marnu/maker-shared/subagents'

/** What goes on beside the turns of a session, with the rights of the turn that began it. */
export class OpenWork {
  readonly #rights = new Map<string, TurnRights>()

  note(update: AgentTaskUpdate, rights: TurnRights): void {
    const { taskId } = update
    if (!isRunningTask(update)) this.#rights.delete(taskId)
    else if (!this.#rights.has(taskId)) this.#rights.set(taskId, rights)
  }

  forget(): void {
    this.#rights.clear()
  }

  /** Whether a turn with these rights allows nothing of it more than it had. What nobody has told of may have had less. */
  isNoWiderFor(rights: TurnRights): boolean {
    const least = narrowest(rights, ...this.#rights.values())
    return this.#rights.size > 0 && mayJoin(rights, least) && least.isUnasked === rights.isUnasked
  }
}
