import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import type { Emit } from '../shared/emit'
import type { CodexThread } from './appServer/protocol'
import { readTail } from './recovery'
import type { CallToJudge } from './sandbox/callGuard'
import type { CodexThread as OpenThread } from './thread'
import { COMMAND_TOOL, describeResult } from './toolCalls'

const MAX_TAIL_BYTES = 1024 * 1024
const OUTPUT_MARK = '\nOutput:\n'
const HOOK_NOTE = /^Command blocked by PreToolUse hook: /
const PATCH = '*** Begin Patch'
const UNKNOWN = 'Codex has not said what became of this command.'

/** Of some commands that its sandbox stops at once, and of those that the user refuses, Codex says nothing but to the model. */
export class UnreportedCalls {
  readonly #emit: Emit
  readonly #connection: () => OpenThread | undefined
  readonly #expected = new Map<string, CallToJudge>()
  readonly #ofScripts = new Set<string>()

  constructor(emit: Emit, connection: () => OpenThread | undefined) {
    this.#emit = emit
    this.#connection = connection
  }

  expect(call: CallToJudge): void {
    if (call.threadId !== this.#connection()?.id) return
    // The calls of a script may still be made when the model goes on.
    if (call.callId.startsWith('exec-')) this.#ofScripts.add(call.callId)
    // A patch is reported under another id.
    else if (!call.text.includes(PATCH)) this.#expected.set(call.callId, call)
  }

  /** A script has begun something that nobody has heard of yet. */
  get hasScriptCalls(): boolean {
    return this.#ofScripts.size > 0
  }

  beginTurn(): void {
    this.#ofScripts.clear()
  }

  noteReported(itemId: string): void {
    this.#expected.delete(itemId)
    this.#ofScripts.delete(itemId)
  }

  /** The model goes on: whatever it has called has ended, or was reported. */
  tell(): void {
    const calls = [...this.#expected.values()]
    this.#expected.clear()
    for (const { callId, text } of calls) {
      this.#emit('tool_use', { toolUseId: callId, toolName: COMMAND_TOOL, input: { command: text } })
      void this.#readOutput(callId).then((output) => {
        const item = { type: 'commandExecution', id: callId, status: 'failed', aggregatedOutput: output }
        const { fullText = '', summary = '' } = describeResult(item) ?? {}
        this.#emit('tool_result_full', { toolUseId: callId, fullText, isError: true })
        this.#emit('tool_result', { summary, toolUseIds: [callId] })
      })
    }
  }

  /** Its record has what the model was told. */
  async #readOutput(callId: string): Promise<string> {
    const connection = this.#connection()
    try {
      const params = { threadId: connection?.id, includeTurns: false }
      const { thread } = (await connection?.host.request<{ thread: CodexThread }>('thread/read', params)) ?? {}
      const lines = thread?.path ? (await readTail(thread.path, MAX_TAIL_BYTES)).split('\n') : []
      const line = lines.findLast((one) => one.includes(callId) && one.includes('_output"'))
      const { payload } = parseJsonRecord(line ?? '') ?? {}
      const output = isRecord(payload) ? textOf(payload.output) : undefined
      // What Codex notes for the model comes before what the command wrote.
      const [notes = '', ...written] = output?.split(OUTPUT_MARK) ?? []
      return (written.length ? written.join(OUTPUT_MARK) : notes.replace(HOOK_NOTE, '')) || UNKNOWN
    } catch {
      return UNKNOWN
    }
  }
}
