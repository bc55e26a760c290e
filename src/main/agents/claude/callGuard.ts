import type { HookCallback } from '@anthropic-ai/claude-agent-sdk'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { isRecord } from '@marnu/maker-shared/records'
import { type CallToReview, mustAskUser, type ReviewedQuestions } from '../shared/reviewedQuestions'

const MAX_CALLS = 200

/** Sees each call before Claude Code decides whether it asks for a permission. */
export class CallGuard {
  readonly #questions: Pick<ReviewedQuestions, 'mode' | 'trust' | 'review'>
  readonly #session: () => Omit<CallToReview, 'cwd'>
  /** Its shell stays in the folder to which an earlier command went. */
  readonly #folders = new BoundedMap<string, string>(MAX_CALLS)

  constructor(
    questions: Pick<ReviewedQuestions, 'mode' | 'trust' | 'review'>,
    session: () => Omit<CallToReview, 'cwd'>,
  ) {
    this.#questions = questions
    this.#session = session
  }

  readonly describeCall = (toolUseId: string): CallToReview => ({
    ...this.#session(),
    cwd: this.#folders.get(toolUseId) ?? null,
  })

  /** Where only the user decides, Claude Code asks also for what its own rules would let pass. */
  readonly hook: HookCallback = async (call, _toolUseId, { signal }) => {
    if (call.hook_event_name !== 'PreToolUse') return {}
    const { tool_use_id: toolUseId, tool_name: toolName, tool_input: input, cwd } = call
    this.#folders.set(toolUseId, cwd)
    const request = { kind: 'permission', requestId: toolUseId, toolName, input: isRecord(input) ? input : {} } as const
    if (!(await mustAskUser(this.#questions, request, { ...this.describeCall(toolUseId), signal }))) return {}
    return { hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'ask' } }
  }
}
