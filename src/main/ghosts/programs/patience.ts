import type { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { MAX_WORK_MS_PER_SECOND } from './limits'

export type ReadPatiently = (stream: Readable, read: (bytes: Buffer) => void | Promise<void>) => void

/**
 * Reads what a program and its children say, for only a part of each second, and no faster than it is taken. Meanwhile they
 * wait, and others have their turn.
 */
export function createPatience(): ReadPatiently {
  let second = 0
  let workedMs = 0
  return (stream, read) => {
    stream.on('data', async (bytes: Buffer) => {
      const now = performance.now()
      if (now - second >= 1000) {
        second = now
        workedMs = 0
      }
      const taken = read(bytes)
      workedMs += performance.now() - now
      const restMs = workedMs < MAX_WORK_MS_PER_SECOND ? 0 : Math.max(0, second + 1000 - now)
      if (!taken && !restMs) return
      stream.pause()
      await taken
      if (restMs) await wait(restMs, undefined, { ref: false })
      stream.resume()
    })
  }
}
