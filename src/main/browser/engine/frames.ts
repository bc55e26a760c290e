import { setTimeout as wait } from 'node:timers/promises'
import type { Frame, Page } from 'playwright-core'

const AGAIN_MS = 50
/** A frame that waits for its first page mostly never answers, and has nothing to hide. */
const EMPTY_MS = 300

export interface FrameAnswers<T> {
  readonly said: readonly T[]
  /** False where a frame has kept silent: nobody knows what stands in it. */
  readonly isWhole: boolean
}

/** Asks each frame of a page. Those that are gone, or have not shown anything yet, have nothing to say. */
export async function askFrames<T>(
  page: Page,
  limitMs: number,
  ask: (frame: Frame) => Promise<T>,
): Promise<FrameAnswers<T>> {
  let isOver = false
  const isGone = (frame: Frame) => frame.isDetached() || page.isClosed()
  async function untilSaid(frame: Frame): Promise<readonly T[] | undefined> {
    while (!isOver) {
      try {
        return [await ask(frame)]
      } catch {
        // It is just going elsewhere, and speaks again from there.
        if (isGone(frame)) return []
        await wait(AGAIN_MS, undefined, { ref: false })
      }
    }
    return undefined
  }
  const answers = await Promise.all(
    page.frames().map(async (frame) => {
      const late = (ms: number) => wait(ms, undefined, { ref: false })
      const saying = untilSaid(frame)
      const first = await Promise.race([saying, late(Math.min(EMPTY_MS, limitMs))])
      if (first || !frame.url()) return first ?? []
      return (await Promise.race([saying, late(limitMs)])) ?? (isGone(frame) ? [] : undefined)
    }),
  )
  isOver = true
  return { said: answers.flatMap((answer) => answer ?? []), isWhole: !answers.includes(undefined) }
}
