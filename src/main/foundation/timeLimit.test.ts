import { once } from 'node:events'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { timeLimit } from './timeLimit'

test('a time limit ends what waits for it or for somebody else, however often memory is cleared meanwhile', async () => {
  setFlagsFromString('--expose-gc')
  const clearMemory: () => void = runInNewContext('gc')
  const combine = (limitMs: number) => AbortSignal.any([new AbortController().signal, timeLimit(limitMs)])
  const limited = combine(300)
  const clearing = setInterval(clearMemory, 20)
  try {
    await once(limited, 'abort', { signal: AbortSignal.timeout(5_000) })
    expect(limited.reason.name).toBe('TimeoutError')
  } finally {
    clearInterval(clearing)
  }
})
