import type { TaskOutput } from '@marnu/maker-shared/subagents'
import { displayCommand } from '@marnu/maker-shared/toolCalls/shellWords'
import type { Emit } from '../shared/emit'
import type { CodexItem } from './appServer/protocol'

const ENDS: Readonly<Record<string, string>> = { completed: 'completed', failed: 'failed', declined: 'stopped' }

/** As much of a command's output is at hand while it runs. */
const MAX_TAIL = 8192

/** Commands that run on when the turn that began them is over. */
export class BackgroundCommands {
  readonly #emit: Emit
  /** Ends the command of this item. */
  readonly #end: (itemId: string) => Promise<unknown>
  readonly #running = new Map<string, string>()
  /** The user has ended these, and Codex has yet to say so. */
  readonly #stopped = new Set<string>()
  /** Of every command that runs: nobody knows yet which of them outlives its turn. */
  readonly #outputs = new Map<string, TaskOutput>()

  constructor(emit: Emit, end: (itemId: string) => Promise<unknown>) {
    this.#emit = emit
    this.#end = end
  }

  get isWorking(): boolean {
    return this.#running.size > 0
  }

  add(item: CodexItem): void {
    const { command = '' } = item
    this.#running.set(item.id, displayCommand(command))
    this.#tell(item.id, 'running')
  }

  noteOutput(itemId: string, piece: string): void {
    const { output = '', totalBytes = 0 } = this.#outputs.get(itemId) ?? {}
    const whole = output + piece
    this.#outputs.set(itemId, {
      output: whole.slice(-MAX_TAIL),
      totalBytes: totalBytes + Buffer.byteLength(piece),
      truncated: whole.length > MAX_TAIL || (this.#outputs.get(itemId)?.truncated ?? false),
    })
  }

  /** Nothing for a command that doesn't run. */
  readOutput(taskId: string): TaskOutput | null {
    if (!this.#running.has(taskId)) return null
    return this.#outputs.get(taskId) ?? { output: '', totalBytes: 0, truncated: false }
  }

  /** The code alone doesn't tell: a command that could not begin has the same, and one that ends just then has its own. */
  wasStopped({ id, exitCode }: CodexItem): boolean {
    return exitCode !== 0 && this.#stopped.has(id)
  }

  noteEnd(item: CodexItem): void {
    const { id, status = '' } = item
    if (this.#running.has(id)) this.#tell(id, this.wasStopped(item) ? 'stopped' : (ENDS[status] ?? 'completed'))
    this.#running.delete(id)
    this.#stopped.delete(id)
    this.#outputs.delete(id)
  }

  async stop(taskId: string): Promise<void> {
    if (!this.#running.has(taskId)) return
    this.#stopped.add(taskId)
    await this.#end(taskId)
  }

  /** They end with their process. */
  stopAll(): void {
    for (const taskId of this.#running.keys()) this.#tell(taskId, 'stopped')
    this.#running.clear()
    this.#stopped.clear()
    this.#outputs.clear()
  }

  #tell(taskId: string, status: string): void {
    const title = this.#running.get(taskId)
    this.#emit('agent_task_update', {
      agentKind: 'codex',
      taskId,
      parentToolUseId: taskId,
      status,
      ...(title && { title }),
    })
  }
}
