import { failWhenBlocked } from '../shared/blockedAnswers'
import { blockData, parseEvent } from '../sse/blocks'
import { formatEvent } from '../sse/writer'
import type { SseBlockRewrite } from '../types'

const REASON = '"content_filter"'

/** Lets Codex end its turn where an answer that goes on as it came was blocked. */
export const failBlockedAnswers: SseBlockRewrite = Object.assign(
  (block: string) => {
    const event = block.includes(REASON) ? parseEvent(blockData(block) ?? '') : undefined
    const told = event && failWhenBlocked(event)
    return [told && told !== event ? formatEvent(told) : block]
  },
  { concerns: (blocks: Buffer) => blocks.includes(REASON) },
)
