import type { TokenSpeedMeter } from '../shared/tokenSpeed'
import type { ClaudeStreamEvent } from './protocol'

/** The input of other tools is short and comes in bursts. */
const WRITING_TOOLS = new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit'])

/** Measures the stream of Claude's answers. */
export class ClaudeSpeedReader {
  #isWritingFile = false

  /** True when there is something new to show. */
  observe(meter: TokenSpeedMeter, { type, content_block: block, delta, usage }: ClaudeStreamEvent): boolean {
    if (type === 'message_start') meter.begin()
    if (type === 'content_block_start') this.#isWritingFile = WRITING_TOOLS.has(block?.name ?? '')
    if (type === 'content_block_delta') {
      const text = delta?.text ?? delta?.thinking ?? (this.#isWritingFile ? delta?.partial_json : undefined)
      return text ? meter.add(text) : false
    }
    if (type !== 'message_delta') return false
    meter.finish(usage?.output_tokens)
    return true
  }
}
