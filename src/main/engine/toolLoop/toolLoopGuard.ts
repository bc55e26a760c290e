import type { ToolLoopDetection } from '../session/turnControl'
import { isPollingTool } from './pollingTools'
import { stableHash } from './stableHash'

export interface FinishedCall {
  readonly toolName: string
  readonly input: Readonly<Record<string, unknown>>
  readonly output: string
  readonly durationMs: number
}

/** Calls in a row that differ in nothing, not even in what came of them. */
const CONSECUTIVE_LIMIT = 25
/** Calls in a row that go round in the same small circle. */
const ROTATION_LIMIT = 40
const LONGEST_CIRCLE = 4
/** Who waits in between is no loop: what he looks at may change. */
const WAITING_CALL_MS = 5000
/** When something ran and how long it took is no news: "3 failed in 0.41s". A long number is tried once, not from each digit. */
const TIMES = /(?<!\d)\d+(?:(?::\d\d)+(?:[.,]\d+)?|(?:[.,]\d+)?\s{0,3}(?:[mµn]?s|sec(?:ond)?s?|min(?:ute)?s?)\b)/g

/** Watches the calls of one agent for those that lead nowhere. */
export class ToolLoopGuard {
  #recent: string[] = []

  observe({ toolName, input, output, durationMs }: FinishedCall): ToolLoopDetection | undefined {
    if (isPollingTool(toolName, input)) return undefined
    if (durationMs >= WAITING_CALL_MS) {
      this.#recent = []
      return undefined
    }
    this.#recent = [...this.#recent.slice(1 - ROTATION_LIMIT), stableHash([toolName, input, output.replace(TIMES, '')])]
    if (this.#runOf(1) >= CONSECUTIVE_LIMIT) return { reason: 'consecutive', count: this.#runOf(1) }
    for (let circle = 2; circle <= LONGEST_CIRCLE; circle++) {
      const count = this.#runOf(circle)
      if (count >= ROTATION_LIMIT) return { reason: circle === 2 ? 'pingpong' : 'rotation', count }
    }
    return undefined
  }

  /** How many of the latest calls repeat what came so many calls before, those at the begin included. */
  #runOf(circle: number): number {
    const calls = this.#recent
    let start = calls.length - 1
    while (start - circle >= 0 && calls[start - circle] === calls[start]) start -= 1
    return Math.min(calls.length, calls.length - 1 - start + circle)
  }
}
