import { type ModelUse, mergeRequests, requestUse, type UsageByModel } from '@marnu/maker-shared/modelUse'
import { normalizeAgentTaskTerminalStatus, type ObservedTask } from '@marnu/maker-shared/subagents'
import type { Emit } from '../shared/emit'
import type { CodexItem, CodexTokenUsage, CodexTurn } from './appServer/protocol'
import { agentName, describeCall, runningText, SPAWN_TOOL } from './toolCalls'
import { CodexUsage } from './usage'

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

/** What one call has begun. */
interface SpawnedTask {
  readonly registration: SpawnRegistration
  /** The call of the subagent that made this call. */
  readonly scopeToolUseId: string | undefined
  readonly createdAt: string
  toolUses: number
  /** The conversation has a call below which its work stands. */
  isShown: boolean
}

const newTask = (registration: SpawnRegistration, scopeToolUseId?: string, isShown = true): SpawnedTask => ({
  registration,
  scopeToolUseId,
  createdAt: new Date().toISOString(),
  toolUses: 0,
  isShown,
})

interface Subagent {
  readonly task: SpawnedTask
  /** The turn that it works in. */
  turnId: string | undefined
  isWorking: boolean
  readonly tokens: CodexUsage
  usedBeside: readonly ModelUse[]
  usedInAll: readonly ModelUse[]
  /** What it has said last, since the user let it go on. */
  answer: string | undefined
}

export interface SubagentsOptions {
  readonly emit: Emit
  /** Who serves a model that only subagents have. */
  readonly providerOf: (model: string) => string | undefined
  /** Nobody pays for single tokens of a subscription. */
  readonly usesOwnLogin: () => boolean
  /** Its messages belong to this conversation from now on. */
  readonly onChildThread: (threadId: string) => void
  readonly interrupt: (threadId: string, turnId: string) => Promise<unknown>
  /** Stops it, and lets go of its thread until its agent needs it again. */
  readonly leave: (threadId: string, state: { readonly isWorking: boolean }) => Promise<unknown>
  /** Has a thread that rests go on with this, or its agent told to see to it. */
  readonly goOn: (threadId: string, prompt: string) => Promise<'begun' | 'passed-on' | 'lost'>
  /** Of work that the user has begun its agent hears nothing by itself. */
  readonly tellAgent: (text: string) => void
}

const RESULTS = {
  completed: 'has ended',
  failed: 'has failed',
  interrupted: 'was stopped',
  inProgress: 'works',
} as const
const ENDS = { completed: 'completed', failed: 'failed', interrupted: 'stopped', inProgress: 'running' } as const

/** The subagents of a conversation. Each has a thread of its own and may go on when the turn that began it has ended. */
export class CodexSubagents {
  readonly #options: SubagentsOptions
  readonly #agents = new Map<string, Subagent>()
  /** One that was only just being begun when all had to stop becomes known later. */
  #stopsNew = false

  constructor(options: SubagentsOptions) {
    this.#options = options
  }

  get isWorking(): boolean {
    return [...this.#agents.values()].some(({ isWorking }) => isWorking)
  }

  /** The call that a thread works for. */
  taskOf(threadId: string): string | undefined {
    return this.#agents.get(threadId)?.task.registration.taskId
  }

  get threads(): Iterable<string> {
    return this.#agents.keys()
  }

  /** `threadId`: whose item it is. */
  observe(item: CodexItem, threadId: string): void {
    const speaker = item.type === 'agentMessage' ? this.#agents.get(threadId) : undefined
    if (speaker?.answer !== undefined && item.text) speaker.answer = item.text
    const registration = readCodexSubagentSpawnRegistration(item)
    if (!registration) return void this.#adopt(item, threadId)
    const task = newTask(registration, this.taskOf(threadId))
    for (const childId of registration.childThreadIds) {
      if (this.#agents.has(childId)) continue
      this.#add(childId, task, true)
      this.#tell(childId, task, 'running')
      this.#options.onChildThread(childId)
    }
    if (this.#stopsNew) void this.#stop([...this.#agents].filter(([, agent]) => agent.task === task))
  }

  /** Whatever begins from now on may do no more than it should. */
  beginTurn(): void {
    this.#stopsNew = false
  }

  /** An agent can talk to subagents that it has begun in an earlier process. */
  #adopt(item: CodexItem, threadId: string): void {
    const { type, agentThreadId, receiverThreadIds = [] } = item
    const named =
      type === 'subAgentActivity' ? [agentThreadId] : type === 'collabAgentToolCall' ? receiverThreadIds : []
    for (const childId of named) {
      if (!childId || this.#agents.has(childId)) continue
      const title = agentName(item)
      const registration = { taskId: `agent:${childId}`, childThreadIds: [childId], ...(title && { title }) }
      this.#add(childId, newTask(registration, this.taskOf(threadId), false), false)
      this.#options.onChildThread(childId)
    }
  }

  #add(threadId: string, task: SpawnedTask, isWorking: boolean): Subagent {
    const tokens = new CodexUsage()
    const agent = { task, turnId: undefined, isWorking, tokens, usedBeside: [], usedInAll: [], answer: undefined }
    this.#agents.set(threadId, agent)
    return agent
  }

  /** Lets one that has ended go on; null when nothing is left of it. `taskId`: the call that began it. */
  async resume(threadId: string, prompt: string, taskId: string): Promise<{ readonly taskId: string } | null> {
    const known = this.#agents.get(threadId)
    if (known?.isWorking) throw new Error('It works already.')
    const agent = known ?? this.#add(threadId, newTask({ taskId, childThreadIds: [threadId] }), false)
    agent.answer = ''
    this.#stopsNew = false
    let outcome: Awaited<ReturnType<SubagentsOptions['goOn']>> | undefined
    try {
      outcome = await this.#options.goOn(threadId, prompt)
    } finally {
      if (outcome !== 'begun') agent.answer = undefined
    }
    if (outcome !== 'lost') return { taskId: agent.task.registration.taskId }
    this.#agents.delete(threadId)
    return null
  }

  noteTurn(threadId: string, { id, status }: CodexTurn): void {
    const agent = this.#agents.get(threadId)
    if (!agent) return
    const wasWorking = agent.isWorking
    agent.isWorking = status === 'inProgress'
    agent.turnId = agent.isWorking ? id : undefined
    if (agent.isWorking && !agent.task.isShown) this.#show(threadId, agent.task)
    // A call can begin several: it is done when the last of them is.
    const others = [...this.#agents.values()].filter(({ task }) => task === agent.task)
    const isOver = agent.isWorking || !others.some(({ isWorking }) => isWorking)
    if (agent.isWorking !== wasWorking && isOver) this.#tell(threadId, agent.task, ENDS[status])
    if (agent.isWorking || agent.answer === undefined) return
    const about = `The user has let your subagent ${threadId} go on, and it ${RESULTS[status]}.`
    this.#options.tellAgent([about, agent.answer].filter(Boolean).join('\n\n'))
    agent.answer = undefined
  }

  #show(threadId: string, task: SpawnedTask): void {
    const { emit } = this.#options
    const { taskId: toolUseId, title = '' } = task.registration
    const meta = task.scopeToolUseId ? { parentToolUseId: task.scopeToolUseId } : undefined
    task.isShown = true
    emit('tool_use', { toolUseId, toolName: SPAWN_TOOL, input: { description: title } }, meta)
    emit('tool_result_full', { toolUseId, fullText: runningText(threadId) }, meta)
    emit('tool_result', { summary: 'started', toolUseIds: [toolUseId] }, meta)
  }

  /** A step of a subagent has begun. */
  noteStep(threadId: string, item: CodexItem): void {
    const agent = this.#agents.get(threadId)
    const call = agent && describeCall(item)
    if (!call) return
    agent.task.toolUses++
    if (agent.isWorking) this.#tell(threadId, agent.task, 'running', { lastToolName: call.toolName })
  }

  /** What a subagent's model has used since its last report; nothing for a thread that is no subagent's. */
  readUsage(threadId: string, total: CodexTokenUsage, last: CodexTokenUsage): UsageByModel | undefined {
    const agent = this.#agents.get(threadId)
    const used = agent?.tokens.since(total, last, true)
    if (!agent || !used) return undefined
    const { model } = agent.task.registration
    const providerId = model && this.#options.providerOf(model)
    const byModel = [{ ...requestUse(used, model), ...(providerId && { providerId }) }]
    agent.usedInAll = mergeRequests([...agent.usedInAll, ...byModel])
    return { ...used, byModel }
  }

  /** No turn runs that this could be a part of. The next news of the subagent tells it. */
  noteUsedBeside(threadId: string, { byModel = [] }: UsageByModel): void {
    const agent = this.#agents.get(threadId)
    if (agent) agent.usedBeside = mergeRequests([...agent.usedBeside, ...byModel])
  }

  async stop(taskId: string): Promise<void> {
    const threads = [...this.#agents].filter(([, { task }]) => task.registration.taskId === taskId)
    await Promise.all(threads.map(([threadId, { turnId }]) => turnId && this.#options.interrupt(threadId, turnId)))
  }

  /** They go on only when their agent or the user wants that, and with what they may do then. */
  async stopAll(): Promise<void> {
    this.#stopsNew = true
    await this.#stop([...this.#agents])
  }

  async #stop(agents: readonly (readonly [string, Subagent])[]): Promise<void> {
    for (const [threadId, { isWorking, task }] of agents) if (isWorking) this.#tell(threadId, task, 'stopped')
    const left = agents.map(([threadId, { isWorking, task }]) => {
      this.#add(threadId, task, false)
      // The process may be gone already.
      return this.#options.leave(threadId, { isWorking }).catch(() => undefined)
    })
    await Promise.all(left)
  }

  #tell(
    logicalAgentId: string,
    { registration: { taskId, title, model }, scopeToolUseId, createdAt, toolUses }: SpawnedTask,
    status: string,
    more: Pick<ObservedTask, 'lastToolName'> = {},
  ): void {
    const agent = this.#agents.get(logicalAgentId)
    const { usedBeside = [] } = agent ?? {}
    if (agent) agent.usedBeside = []
    const phase = normalizeAgentTaskTerminalStatus(status) ? 'terminal' : 'progress'
    const update: ObservedTask = {
      agentKind: 'codex',
      taskId,
      parentToolUseId: taskId,
      status,
      createdAt,
      ...(title && { title }),
      ...(model && { model }),
      ...(scopeToolUseId && { scopeToolUseId }),
      ...(toolUses > 0 && { usage: { toolUses } }),
      ...(usedBeside.length && { usedBeside }),
      ...more,
      ...(phase === 'terminal' && { usedInAll: this.#usedFor(taskId) }),
      subagentObservation: { phase, logicalAgentId },
    }
    this.#options.emit('agent_task_update', update)
  }

  /** One call can have begun several. */
  #usedFor(taskId: string): ObservedTask['usedInAll'] {
    const all = [...this.#agents.values()].filter(({ task }) => task.registration.taskId === taskId)
    const byModel = mergeRequests(all.flatMap(({ usedInAll }) => usedInAll))
    return { byModel, isCostEstimate: this.#options.usesOwnLogin() }
  }
}
