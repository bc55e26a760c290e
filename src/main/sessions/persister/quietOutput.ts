import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { parentToolUseIdOf } from '@marnu/maker-shared/subagents'

const HIDDEN: ReadonlySet<SessionEvent['type']> = new Set([
  'text',
  'thinking',
  'tool_use',
  'tool_result',
  'tool_result_full',
  'image',
])

/**
 * A schedule that looks after something in the user's own conversation, every few minutes say, would fill it. What its agent
 * does there is left out until it has something for the user.
 */
export class QuietOutput {
  #isOn = false
  readonly #hiddenCalls = new Set<string>()

  begin(): void {
    this.#isOn = true
    this.#hiddenCalls.clear()
  }

  end(): void {
    this.#isOn = false
  }

  /** The event as the conversation may have it; nothing when it is left out. */
  project(event: SessionEvent): SessionEvent | undefined {
    // Subagents of earlier turns, and what works beside this one, have nothing to do with it.
    if (event.turnScope === 'background' || parentToolUseIdOf(event.agentMeta ?? {})) return event
    const { type, data } = event
    const calls = type === 'tool_result' ? data.toolUseIds : type === 'tool_result_full' ? [data.toolUseId] : []
    // A result without its call would stand there alone.
    if (calls.some((id) => this.#hiddenCalls.has(id))) return undefined
    if (!this.#isOn) return event
    if (type === 'tool_use' && data.toolUseId) this.#hiddenCalls.add(data.toolUseId)
    if (HIDDEN.has(type)) return undefined
    return type === 'done' ? { ...event, data: { ...data, result: '', isQuiet: true } } : event
  }
}
