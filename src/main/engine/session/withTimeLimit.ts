import type { Clock } from '../../foundation/clock'

/** The promise's outcome, or a failure once the time is up. */
export async function withTimeLimit<T>(clock: Clock, limitMs: number, what: string, work: Promise<T>): Promise<T> {
  let cancel = () => {}
  const tooLong = new Promise<never>((_, reject) => {
    cancel = clock.setTimer(() => reject(new Error(`${what} took longer than ${limitMs / 1000} s`)), limitMs)
  })
  try {
    return await Promise.race([work, tooLong])
  } finally {
    cancel()
  }
}
