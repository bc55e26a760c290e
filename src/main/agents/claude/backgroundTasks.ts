import type { Emit } from '../shared/emit'
import type { ClaudeMessage } from './protocol'
import { toTaskUpdate } from './records'

/** What works beside the turns: subagents, and commands in the background. */
export class BackgroundTasks {
  readonly #emit: Emit
  readonly #running = new Set<string>()
  /** The tool call that began a task. */
  readonly #parents = new Map<string, string>()

  constructor(emit: Emit) {
    this.#emit = emit
  }

  get isWorking(): boolean {
    return this.#running.size > 0
  }

  observe(message: ClaudeMessage): void {
    if (message.subtype === 'background_tasks_changed') {
      this.#running.clear()
      for (const { task_id: taskId } of message.tasks ?? []) this.#running.add(taskId)
      return
    }
    const update = toTaskUpdate(message, this.#parents)
    if (update) this.#emit('agent_task_update', update)
  }

  /** They end with their process. */
  stopAll(): void {
    for (const taskId of new Set([...this.#parents.keys(), ...this.#running])) {
      const parentToolUseId = this.#parents.get(taskId)
      const call = parentToolUseId && { parentToolUseId }
      this.#emit('agent_task_update', { provider: 'claude-code', taskId, status: 'stopped', ...call })
    }
    this.#running.clear()
    this.#parents.clear()
  }
}
