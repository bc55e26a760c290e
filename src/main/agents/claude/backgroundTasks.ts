import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { mergeRequests, type UsageByModel } from '@marnu/maker-shared/modelUse'
import { isRunningTask, type ObservedTask, type TaskOutput } from '@marnu/maker-shared/subagents'
import type { Emit } from '../shared/emit'
import type { ClaudeMessage, ClaudeTaskOutput } from './protocol'
import { type KnownTask, toTaskUpdate } from './taskUpdates'

/** One that was begun before so many others may go on without its earlier requests. */
const MAX_COUNTED_SUBAGENTS = 100

type WorkflowProgress = Pick<ObservedTask, 'workflowProgress'>

/** What works beside the turns: subagents, workflows, and commands in the background. */
export class BackgroundTasks {
  readonly #emit: Emit
  /** Nothing while no process runs. */
  readonly #askForOutput: (taskId: string) => Promise<ClaudeTaskOutput | undefined>
  readonly #running = new Set<string>()
  readonly #known = new Map<string, KnownTask & WorkflowProgress>()
  /** The call that began a subagent. One that goes on is reported with another call, its words with the first. */
  readonly #firstCalls = new Map<string, string>()
  /** What the requests of each subagent have used, by the call that began it. */
  readonly #requests = new BoundedMap<string, Map<string, UsageByModel>>(MAX_COUNTED_SUBAGENTS)

  constructor(emit: Emit, askForOutput: (taskId: string) => Promise<ClaudeTaskOutput | undefined>) {
    this.#emit = emit
    this.#askForOutput = askForOutput
  }

  get isWorking(): boolean {
    return this.#running.size > 0
  }

  observe(message: ClaudeMessage): void {
    const { subtype, task_id: taskId, tasks = [] } = message
    if (subtype === 'background_tasks_changed') {
      this.#running.clear()
      for (const { task_id, ambient } of tasks) if (!ambient) this.#running.add(task_id)
      return
    }
    // Housekeeping has no call; a skill that runs in a subagent has one.
    if (!taskId || (message.ambient && !message.tool_use_id)) return
    const known = this.#knownTask(taskId, message)
    const update = toTaskUpdate(message, known)
    if (!update) return
    const { workflowProgress = this.#known.get(taskId)?.workflowProgress } = update
    this.#known.set(taskId, { ...known, ...(workflowProgress && { workflowProgress }) })
    const usedInAll = !isRunningTask(update) && this.#usedFor(known.parentToolUseId)
    this.#emit('agent_task_update', usedInAll ? { ...update, usedInAll } : update)
    if (subtype !== 'task_notification') return
    this.#known.delete(taskId)
    if (known.taskType === 'local_bash') void this.#keepOutput(taskId, known)
    else if (workflowProgress) this.#keepResult(known, update.summary ?? '', { workflowProgress })
  }

  /** The latest word on a request of the subagent that this call has begun. */
  noteRequest(toolUseId: string, requestId: string, used: UsageByModel): void {
    const requests = this.#requests.get(toolUseId) ?? new Map<string, UsageByModel>()
    this.#requests.set(toolUseId, requests.set(requestId, used))
  }

  #usedFor(toolUseId = ''): ObservedTask['usedInAll'] {
    const requests = [...(this.#requests.get(toolUseId)?.values() ?? [])]
    if (!requests.length) return undefined
    const byModel = mergeRequests(requests.flatMap((used) => used.byModel ?? []))
    return { byModel, isCostEstimate: requests.some(({ isCostEstimate }) => isCostEstimate) }
  }

  #knownTask(taskId: string, message: ClaudeMessage): KnownTask {
    const { tool_use_id: parentToolUseId, task_type: taskType, parent_task_id: outerTask } = message
    const before = this.#known.get(taskId)
    if (taskType === 'local_agent' && parentToolUseId && !this.#firstCalls.has(taskId)) {
      this.#firstCalls.set(taskId, parentToolUseId)
    }
    return {
      parentToolUseId: this.#firstCalls.get(taskId) ?? parentToolUseId ?? before?.parentToolUseId,
      taskType: taskType ?? before?.taskType,
      scopeToolUseId: before?.scopeToolUseId ?? this.#known.get(outerTask ?? '')?.parentToolUseId,
    }
  }

  /** Nothing when Claude Code doesn't know the command any more. */
  async readOutput(taskId: string): Promise<TaskOutput | null> {
    const answer = await this.#askForOutput(taskId)
    return answer ? { output: answer.output, totalBytes: answer.total_bytes, truncated: answer.truncated } : null
  }

  async #keepOutput(taskId: string, task: KnownTask): Promise<void> {
    // Without it the conversation keeps what it has.
    const tail = await this.readOutput(taskId).catch(() => null)
    if (tail?.output) this.#keepResult(task, tail.truncated ? `…\n${tail.output}` : tail.output)
  }

  /** The result that the agent got only says that the work has begun. */
  #keepResult({ parentToolUseId: toolUseId, scopeToolUseId }: KnownTask, fullText: string, more?: AgentMeta): void {
    if (!toolUseId) return
    const meta = { ...more, ...(scopeToolUseId && { parentToolUseId: scopeToolUseId }) }
    this.#emit('tool_result_full', { toolUseId, fullText, isError: false }, meta)
  }

  /** They end with their process. */
  stopAll(): void {
    for (const taskId of new Set([...this.#known.keys(), ...this.#running])) {
      const { parentToolUseId, taskType } = this.#known.get(taskId) ?? {}
      const update: ObservedTask = {
        agentKind: 'claude-code',
        taskId,
        status: 'stopped',
        ...(parentToolUseId && { parentToolUseId }),
        ...(taskType === 'local_agent' && { subagentObservation: { phase: 'terminal', logicalAgentId: taskId } }),
      }
      this.#emit('agent_task_update', update)
    }
    this.#running.clear()
    this.#known.clear()
  }
}
