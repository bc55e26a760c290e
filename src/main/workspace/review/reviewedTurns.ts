import { setImmediate as nextTurn } from 'node:timers/promises'

// The host answers everybody on one thread, so nobody may hold it for long.

const SLICE_MS = 4

/** For long loops: await it in each round. It lets others go first whenever a slice of time is over. */
export function createPauses(): () => Promise<void> | undefined {
  let end = performance.now() + SLICE_MS
  return () => {
    if (performance.now() < end) return undefined
    return nextTurn().then(() => {
      end = performance.now() + SLICE_MS
    })
  }
}

let lastStart: Promise<void> = Promise.resolve()

/** To start a program takes some milliseconds, so each start gets a turn of its own. */
export function ownTurn(): Promise<void> {
  lastStart = lastStart.then(() => nextTurn())
  return lastStart
}

/** The results in the order of the items, at most `limit` at work at once. */
export async function mapLimited<T, R>(
  items: readonly T[],
  limit: number,
  work: (item: T) => Promise<R>,
): Promise<readonly R[]> {
  const results = new Array<R>(items.length)
  const queue = items.entries()
  const pause = createPauses()
  const worker = async () => {
    for (const [at, item] of queue) {
      results[at] = await work(item)
      await pause()
    }
  }
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, worker))
  return results
}
