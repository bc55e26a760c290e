import { displayCommandFromPosixShellWrapper } from '@marnu/maker-shared/toolCalls/shellWords'
import type { Emit } from '../shared/emit'
import type { CodexItem } from './appServer/protocol'

const ENDS: Readonly<Record<string, string>> = { completed: 'completed', failed: 'failed', declined: 'stopped' }

/** Commands that run on when the turn that began them is over. */
export class BackgroundCommands {
  readonly #emit: Emit
  /** Ends the command of this item. */
  readonly #end: (itemId: string) => Promise<unknown>
  readonly #running = new Map<string, string>()

  constructor(emit: Emit, end: (itemId: string) => Promise<unknown>) {
    this.#emit = emit
    this.#end = end
  }

  get isWorking(): boolean {
    return this.#running.size > 0
  }

  add(item: CodexItem): void {
    const { command = '' } = item
    this.#running.set(item.id, displayCommandFromPosixShellWrapper(command) ?? command)
    this.#tell(item.id, 'running')
  }

  noteEnd({ id, status = '' }: CodexItem): void {
    if (this.#running.has(id)) this.#tell(id, ENDS[status] ?? 'completed')
    this.#running.delete(id)
  }

  async stop(taskId: string): Promise<void> {
    if (this.#running.has(taskId)) await this.#end(taskId)
  }

  /** They end with their process. */
  stopAll(): void {
    for (const taskId of this.#running.keys()) this.#tell(taskId, 'stopped')
    this.#running.clear()
  }

  #tell(taskId: string, status: string): void {
    const title = this.#running.get(taskId)
    this.#emit('agent_task_update', {
      provider: 'codex',
      taskId,
      parentToolUseId: taskId,
      status,
      ...(title && { title }),
    })
  }
}
