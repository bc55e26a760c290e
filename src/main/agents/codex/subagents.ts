import type { Emit } from '../shared/emit'
import type { CodexItem, CodexTurn } from './appServer/protocol'
import { agentName } from './toolCalls'

/** What an item says of the subagents that it has begun. */
export interface SpawnRegistration {
  /** The call that began them. */
  readonly taskId: string
  readonly childThreadIds: readonly string[]
  readonly title?: string
  readonly model?: string
}

export function readCodexSubagentSpawnRegistration(item: CodexItem): SpawnRegistration | undefined {
  const { id, type, kind, model, agentThreadId, tool = '', receiverThreadIds = [], prompt } = item
  if (!id) return undefined
  const more = model ? { model } : {}
  if (type === 'subAgentActivity') {
    if (kind !== 'started' || !agentThreadId) return undefined
    return { taskId: id, childThreadIds: [agentThreadId], title: agentName(item), ...more }
  }
  const childThreadIds = receiverThreadIds.filter(Boolean)
  if (type !== 'collabAgentToolCall' || !/^spawn/i.test(tool) || !childThreadIds.length) return undefined
  return { taskId: id, childThreadIds, ...(prompt && { title: prompt }), ...more }
}

interface Subagent {
  readonly registration: SpawnRegistration
  /** The turn that it works in. */
  turnId: string | undefined
  isWorking: boolean
}

export interface SubagentsOptions {
  readonly emit: Emit
  /** Its messages belong to this conversation from now on. */
  readonly onChildThread: (threadId: string) => void
  readonly interrupt: (threadId: string, turnId: string) => Promise<unknown>
}

const ENDS = { completed: 'completed', failed: 'failed', interrupted: 'stopped', inProgress: 'running' } as const

/** The subagents of a conversation. Each has a thread of its own and may go on when the turn that began it has ended. */
export class CodexSubagents {
  readonly #options: SubagentsOptions
  readonly #agents = new Map<string, Subagent>()

  constructor(options: SubagentsOptions) {
    this.#options = options
  }

  get isWorking(): boolean {
    return [...this.#agents.values()].some(({ isWorking }) => isWorking)
  }

  /** The call that a thread works for. */
  taskOf(threadId: string): string | undefined {
    return this.#agents.get(threadId)?.registration.taskId
  }

  observe(item: CodexItem): void {
    const registration = readCodexSubagentSpawnRegistration(item)
    for (const threadId of registration?.childThreadIds ?? []) {
      if (!registration || this.#agents.has(threadId)) continue
      const agent: Subagent = { registration, turnId: undefined, isWorking: true }
      this.#agents.set(threadId, agent)
      this.#tell(agent, 'running')
      this.#options.onChildThread(threadId)
    }
  }

  noteTurn(threadId: string, { id, status }: CodexTurn): void {
    const agent = this.#agents.get(threadId)
    if (!agent) return
    const wasWorking = agent.isWorking
    agent.isWorking = status === 'inProgress'
    agent.turnId = agent.isWorking ? id : undefined
    if (agent.isWorking !== wasWorking) this.#tell(agent, ENDS[status])
  }

  async stop(taskId: string): Promise<void> {
    const threads = [...this.#agents].filter(([, agent]) => agent.registration.taskId === taskId)
    await Promise.all(threads.map(([threadId, { turnId }]) => turnId && this.#options.interrupt(threadId, turnId)))
  }

  /** Nobody hears of them any more, so they don't go on. */
  stopAll(): void {
    const { interrupt } = this.#options
    for (const [threadId, agent] of this.#agents) {
      if (!agent.isWorking) continue
      // The process may be gone already.
      if (agent.turnId) interrupt(threadId, agent.turnId).catch(() => undefined)
      this.#tell(agent, 'stopped')
    }
    this.#agents.clear()
  }

  #tell({ registration: { taskId, title, model } }: Subagent, status: string): void {
    this.#options.emit('agent_task_update', {
      provider: 'codex',
      taskId,
      parentToolUseId: taskId,
      status,
      ...(title && { title }),
      ...(model && { model }),
    })
  }
}
