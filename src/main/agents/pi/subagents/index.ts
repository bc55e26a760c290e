import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { PI_SUBAGENT_LAUNCHED } from '@marnu/maker-shared/subagents'
import type { SubagentDefinition } from './definitions'
import { type ResultsOptions, SubagentResults } from './results'
import type { SubagentRecord, SubagentRecords } from './subagentRecords'
import { type SubagentEnd, SubagentRun, type SubagentRunOptions } from './subagentRun'

/** Each is a process of its own. */
const MAX_WORKING = 8
const MAX_PROMPT = 32_000
const LAST_WORDS_MS = 1000
/** One that is just starting takes its time. The host's end ends it in any case. */
const CLOSE_LIMIT_MS = 5000

export interface PiSubagentsOptions extends ResultsOptions {
  readonly sessionId: string
  readonly records: SubagentRecords
  /** What the session's pi was told that it can have. */
  readonly definitions: () => readonly SubagentDefinition[]
  /** The model that the session has now, or another one of its provider; nothing when that has none of this name. */
  readonly chooseModel: (name?: string) => Pick<SubagentRecord, 'model' | 'providerId'> | undefined
  /** `isAwaited`: the turn waits for what it does. */
  readonly run: (record: SubagentRecord, isAwaited: boolean) => Omit<SubagentRunOptions, 'record' | 'prompt' | 'log'>
}

interface Working {
  readonly record: SubagentRecord
  readonly run: SubagentRun
  /** The call that waits for its end. */
  readonly waitingCall?: string
}

/** The subagents of a session. They have their own processes, and go on when that of the session is replaced. */
export class PiSubagents {
  readonly #options: PiSubagentsOptions
  readonly #working = new Map<string, Working>()
  readonly #results: SubagentResults
  /** The agent's tool waits for these. */
  readonly #calls = new Set<string>()
  #isClosed = false

  constructor(options: PiSubagentsOptions) {
    this.#options = options
    this.#results = new SubagentResults(options)
  }

  get isWorking(): boolean {
    return [...this.#working.values()].some(({ run }) => !run.hasEnded)
  }

  /** What the agent's tool answers. */
  async call(request: JsonRecord): Promise<{ readonly text: string } | { readonly error: string }> {
    const prompt = textOf(request.prompt)?.trim()
    const toolUseId = textOf(request.toolCallId)
    if (!prompt || prompt.length > MAX_PROMPT || !toolUseId) return { error: 'The task is missing, or too long.' }
    const resumed = textOf(request.resume)
    const record = resumed ? await this.#findEnded(resumed) : this.#describe(request)
    if (typeof record === 'string') return { error: record }
    if (!record) return { error: 'No subagent with this id has ended. Begin a new one.' }
    const isWaiting = request.background !== true
    if (isWaiting) this.#calls.add(toolUseId)
    const run = await this.#start({ ...record, toolUseId }, prompt, isWaiting ? toolUseId : undefined)
    if (typeof run === 'string') return { error: run }
    if (!isWaiting) return { text: PI_SUBAGENT_LAUNCHED }
    const { status, text } = await run.ended
    const more = `\n\nIts id, should it go on: ${record.id}`
    if (status === 'completed') return { text: (text || 'It has ended without a word.') + more }
    return { error: (status === 'stopped' ? `The user has stopped it. ${text}` : `It has failed: ${text}`) + more }
  }

  /** Or a complaint, when it asks for something that isn't there. */
  #describe(request: JsonRecord): SubagentRecord | string {
    const { definitions, chooseModel, sessionId } = this.#options
    const name = textOf(request.agent)
    const definition = name ? definitions().find((one) => one.name === name) : undefined
    if (name && !definition) return `There is no agent "${name}".`
    const model = textOf(request.model)
    const route = chooseModel(model)
    if (!route) return `There is no model "${model}".`
    return {
      id: randomUUID(),
      sessionId,
      title: textOf(request.description) ?? name ?? '',
      toolUseId: '',
      // Other agents have names for models that may mean nothing here.
      ...((!model && definition?.model && chooseModel(definition.model)) || route),
      ...(definition && { definition }),
    }
  }

  async #findEnded(id: string): Promise<SubagentRecord | undefined> {
    const { run } = this.#working.get(id) ?? {}
    if (run?.hasEnded) await run.closed
    return this.#working.has(id) ? undefined : this.#options.records.read(id, this.#options.sessionId)
  }

  /** Or a complaint. */
  async #start(record: SubagentRecord, prompt: string, waitingCall?: string): Promise<SubagentRun | string> {
    const { records, run: optionsFor, log } = this.#options
    await records.write(record)
    const isLate = waitingCall !== undefined && !this.#calls.has(waitingCall)
    if (this.#isClosed || isLate) return 'Nobody waits for it any more.'
    if (this.#working.has(record.id)) return 'It works already.'
    if (this.#working.size >= MAX_WORKING) return `${MAX_WORKING} subagents work already. Wait for one of them.`
    const run = new SubagentRun({ ...optionsFor(record, waitingCall !== undefined), record, prompt, log })
    this.#working.set(record.id, { record, run, ...(waitingCall && { waitingCall }) })
    void run.ended.then((end) => {
      if (!waitingCall && !this.#isClosed) void this.#tellEnd(run, record, end)
    })
    void run.closed.then(() => this.#working.delete(record.id))
    return run
  }

  /** Lets one that has ended go on; null when there is none. */
  async resume(id: string, prompt: string): Promise<{ readonly taskId: string } | null> {
    const task = prompt.trim()
    if (!id.trim() || !task || task.length > MAX_PROMPT) throw new Error('invalid PI Subagent resume request')
    const record = await this.#findEnded(id)
    const run = record && (await this.#start(record, task))
    if (typeof run === 'string') throw new Error(run)
    return run ? { taskId: id } : null
  }

  stop(id: string): void {
    this.#working.get(id)?.run.stop()
  }

  /** Nobody waits any more for the subagent that this call has begun. */
  noteCallEnded(toolCallId: string): void {
    if (!this.#calls.delete(toolCallId)) return
    for (const { run, waitingCall } of this.#working.values()) if (waitingCall === toolCallId) run.stop()
  }

  /** The session's process has ended, and with it every call. */
  noteProcessEnded(): void {
    for (const call of [...this.#calls]) this.noteCallEnded(call)
  }

  noteTurnEnded(): void {
    if (!this.#isClosed) this.#results.noteTurnEnded()
  }

  /** The agent has got this result. */
  noteTold(runId: unknown): void {
    this.#results.noteTold(runId)
  }

  #tellEnd({ runId }: SubagentRun, { id, title }: SubagentRecord, { status, text }: SubagentEnd): Promise<void> {
    const ends = { completed: 'has ended', failed: 'has failed', stopped: 'was stopped before its end' }
    const about = `The subagent "${title}" (id ${id}) ${ends[status]}.`
    return this.#results.add(runId, `${about}\n\n${text}`, status !== 'stopped')
  }

  /** The agent would wait for those in the background for ever: a promise when it still hears of their end. */
  stopAll(): Promise<unknown> | undefined {
    this.#isClosed = true
    const working = [...this.#working.values()].filter(({ run }) => !run.hasEnded)
    for (const { run } of working) run.stop()
    const told = working
      .filter(({ waitingCall }) => !waitingCall)
      .map(({ run, record }) => this.#tellEnd(run, record, { status: 'stopped', text: '' }))
    return told.length ? Promise.race([Promise.all(told), wait(LAST_WORDS_MS, undefined, { ref: false })]) : undefined
  }

  /** Resolves when no process of theirs is left. */
  async whenGone(): Promise<void> {
    const all = [...this.#working.values()].map(({ run }) => run.closed)
    await Promise.race([Promise.all(all), wait(CLOSE_LIMIT_MS, undefined, { ref: false })])
  }
}
