/*
 * Runs one task in a separate pi process and turns what that process reports into events and task
 * updates for the parent session. Constructing a run already starts it: the first update goes out,
 * then `#work` starts pi, sends the prompt and waits for `ended`. Events flow through `#receive`
 * into the decoder and the usage counters. Success, stop, refusal, process exit and a failed start
 * all go through `#end`, and `#hasEnded` lets only the first of them count. `ended` therefore
 * resolves before the connection is closed, and `closed` after it.
 */
import { randomUUID } from 'node:crypto'
import { type ModelUse, mergeRequests, requestUse, type UsageByModel } from '@marnu/maker-shared/modelUse'
import type { AgentTaskEnd, ObservedTask, TaskUsage } from '@marnu/maker-shared/subagents'
import { steadyNow } from '../../../foundation/clock'
import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import type { Emit } from '../../shared/emit'
import type { OpenPi } from '../connection'
import { PiDecoder } from '../decoder'
import { piAssistantErrorOf } from '../errors'
import { answerOf, DIALOGS, type PiDialogAnswer, type PiEvent, type PiMessage, type PiUiRequest } from '../protocol'
import type { PiProcessEvents } from '../startProcess'
import { contextTokensOf, toTurnUsage } from '../usage'
import type { SubagentRecord } from './subagentRecords'

export interface SubagentRunOptions {
  readonly record: SubagentRecord
  readonly prompt: string
  readonly log: Pick<Logger, 'warn'>
  readonly emit: Emit
  /** Counts what it has used as a part of the running turn. False: there is none. */
  readonly addToTurn: (usage: UsageByModel) => boolean
  readonly start: (events: PiProcessEvents) => Promise<OpenPi>
  readonly answerDialog: (request: PiUiRequest) => Promise<PiDialogAnswer>
  /** Nobody waits for the answer any more. */
  readonly dismissDialog: (requestId: string) => void
}

export interface SubagentEnd {
  readonly status: AgentTaskEnd
  /** What it has said last, or what went wrong. */
  readonly text: string
}

/** One stretch of work of a subagent, in a pi of its own. It ends once, however that comes. */
export class SubagentRun {
  /**
   * New for each run, while the id in the record stays the same when a subagent goes on. Updates
   * carry both, so two runs of one task can be told apart.
   */
  readonly runId = randomUUID()
  /**
   * Does not reject: a failure arrives as an end with the status 'failed'.
   */
  readonly ended: Promise<SubagentEnd>
  /** Resolves when nothing of it runs any more. */
  readonly closed: Promise<void>
  readonly #options: SubagentRunOptions
  readonly #decoder: PiDecoder
  /**
   * Dialogs still waiting for an answer. `#end` dismisses what is left here.
   */
  readonly #asked = new Set<string>()
  readonly #startedAt = steadyNow()
  #noteEnded: (end: SubagentEnd) => void = () => undefined
  #hasEnded = false
  #lastText = ''
  /**
   * Belongs to the latest answer only. A broken answer followed by a good one clears it, so the
   * run still counts as completed once pi settles.
   */
  #error: string | undefined
  #usage: TaskUsage = {}
  /**
   * Usage that no running turn has taken. It waits here for the next update.
   */
  readonly #usedBeside: ModelUse[] = []
  #usedInAll: readonly ModelUse[] = []

  constructor(options: SubagentRunOptions) {
    this.#options = options
    const { toolUseId: parentToolUseId } = options.record
    // The parent id comes last in the spread, so it wins over one in `meta` and ties each event to
    // the call that the subagent works for.
    this.#decoder = new PiDecoder((type, data, meta) => options.emit(type, data, { ...meta, parentToolUseId }))
    this.ended = new Promise((resolve) => {
      this.#noteEnded = resolve
    })
    // Must come before `#work`, which may receive events as soon as pi starts. `#work` also needs
    // the decoder and `ended` to be set.
    this.#tell('running')
    this.closed = this.#work()
  }

  get hasEnded(): boolean {
    return this.#hasEnded
  }

  /**
   * Returns at once. Wait for `closed` to know that the process is gone.
   */
  stop(): void {
    this.#end({ status: 'stopped', text: this.#lastText })
  }

  async #work(): Promise<void> {
    const { start, log, prompt, record } = this.#options
    try {
      const { connection } = await start({
        onEvent: (event) => this.#receive(event),
        // Either answer means that no work will follow, so waiting for 'agent_settled' would leave
        // the run open.
        onPromptAnswer: (_, answer) => {
          if (answer.disposition === 'refused') this.#fail(answer.error)
          else if (answer.disposition === 'handled') this.#fail('An extension has taken the task away.')
        },
        onUiRequest: (request, rpc) => {
          if (!DIALOGS.includes(request.method)) return
          void this.#answer(request).then((answer) => rpc.answerDialog(request.id, answer))
        },
        // An exit after the end, such as one caused by the close below, changes nothing.
        onExit: ({ code, signal, explanation }) =>
          this.#fail(
            `pi process exited unexpectedly (code=${code}, signal=${signal})${explanation && `: ${explanation}`}`,
          ),
      })
      // No command of an extension may stand at its beginning: those need no permission.
      const text = `Your task: ${prompt}`
      // A stop may have come while pi was still starting. The prompt is then left out, `ended` has
      // already resolved, and the new process is closed straight away.
      if (!this.#hasEnded) connection.send({ inputId: this.runId, text, images: [] })
      const { status } = await this.ended
      await connection.close(status === 'stopped')
    } catch (error) {
      // When starting or sending fails, this is what resolves `ended`. When only closing fails,
      // the run keeps the end it already has, and just the warning is added.
      this.#fail(errorText(error))
      log.warn('a subagent of pi has failed', { subagentId: record.id, error: errorText(error) })
    }
  }

  async #answer(request: PiUiRequest): Promise<PiDialogAnswer> {
    if (this.#hasEnded) return { cancelled: true }
    this.#asked.add(request.id)
    const answer = await this.#options.answerDialog(request)
    this.#asked.delete(request.id)
    return answer
  }

  /**
   * Events after the end are dropped, so the decoder gets nothing more once it has finished.
   * Messages of other roles than the assistant's are passed over.
   */
  #receive(event: PiEvent): void {
    if (this.#hasEnded) return
    const { type, message = {}, assistantMessageEvent: piece, toolName } = event
    if (type === 'message_start' && message.role === 'assistant') this.#decoder.messageStart()
    else if (type === 'message_update' && piece) this.#decoder.streamEvent(piece)
    else if (type === 'message_end' && message.role === 'assistant') this.#onAnswer(message)
    else if (type === 'tool_execution_start') {
      this.#decoder.toolStart(event)
      this.#usage = { ...this.#usage, toolUses: (this.#usage.toolUses ?? 0) + 1 }
      // Between the first and the final update, news goes out only when a tool starts. Tokens
      // counted since then show up with the next tool or at the end.
      this.#tell('running', toolName ? { lastToolName: toolName } : {})
    } else if (type === 'tool_execution_end') this.#decoder.toolEnd(event)
    else if (type === 'agent_settled') {
      if (this.#error === undefined) this.#end({ status: 'completed', text: this.#lastText })
      else this.#fail(this.#error)
    }
  }

  #onAnswer(message: PiMessage): void {
    const { stopReason, errorMessage, usage = {}, model } = message
    this.#decoder.messageEnd(message, model ? { model } : {})
    const isBroken = stopReason === 'error' || stopReason === 'aborted'
    this.#error = isBroken ? piAssistantErrorOf(errorMessage || 'The model failed.').message : undefined
    // An answer without text, such as one that only calls tools, keeps the earlier text as the
    // result.
    this.#lastText = answerOf(message.content) || this.#lastText
    const used = toTurnUsage(usage)
    const use = requestUse(used, model)
    this.#usedInAll = mergeRequests([...this.#usedInAll, use])
    // Each use goes either to the running turn or to `#usedBeside`, never to both. `#usedInAll`
    // holds it in either case, so it must not be added to the other two.
    if (!this.#options.addToTurn({ ...used, byModel: [use] })) this.#usedBeside.push(use)
    const { totalTokens = 0 } = this.#usage
    // Sums over requests, so context that is sent again counts again: 1000 context tokens with 50
    // of output, then 1100 with 30, make 1050 and then 2180.
    this.#usage = { ...this.#usage, totalTokens: totalTokens + contextTokensOf(usage) + (usage.output ?? 0) }
  }

  #fail(text: string): void {
    this.#end({ status: 'failed', text })
  }

  /**
   * The flag is set first, so a call that comes back here from the emitter or a dismissed dialog
   * does nothing. `ended` resolves last: whoever waits for it finds the final update already
   * emitted.
   */
  #end(end: SubagentEnd): void {
    if (this.#hasEnded) return
    this.#hasEnded = true
    this.#decoder.finish()
    for (const id of this.#asked) this.#options.dismissDialog(id)
    this.#tell(end.status, { usedInAll: { byModel: this.#usedInAll }, ...(end.text && { summary: end.text }) })
    this.#noteEnded(end)
  }

  #tell(status: ObservedTask['status'], news: Partial<ObservedTask> = {}): void {
    const { record, prompt, emit } = this.#options
    const { id, title, toolUseId, model } = record
    // Taken out and emptied in one step, so that no use is reported in two updates.
    const usedBeside = this.#usedBeside.splice(0)
    const update: ObservedTask = {
      agentKind: 'pi',
      taskId: id,
      parentToolUseId: toolUseId,
      status,
      title,
      model,
      usage: { ...this.#usage, durationMs: Math.round(steadyNow() - this.#startedAt) },
      ...(usedBeside.length && { usedBeside }),
      ...news,
      subagentObservation: {
        phase: status === 'running' ? 'progress' : 'terminal',
        logicalAgentId: id,
        providerRunId: this.runId,
        prompt,
        subagentParentContext: 'none',
      },
    }
    emit('agent_task_update', update)
  }
}
