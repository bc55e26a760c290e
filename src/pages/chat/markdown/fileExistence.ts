import { hostBridge } from '../../host'

const MAX_KNOWN = 2000
const MAX_AT_ONCE = 4
const known = new Map<string, Promise<boolean>>()
const waiting: (() => void)[] = []
let running = 0

/** Whether a file that an agent named is there. Each file is looked up once for the life of the page. */
export function fileExists(filePath: string): Promise<boolean> {
  const asked = known.get(filePath)
  if (asked) return asked
  const answer = inTurn(async () => {
    const header = await hostBridge.peekFileHeader({ filePath, bytes: 1 }).catch(() => null)
    // It may be written later: only a file that is there stays known.
    if (!header?.success) setTimeout(() => known.delete(filePath), 10_000)
    return header?.success ?? false
  })
  known.set(filePath, answer)
  const [oldest] = known.keys()
  if (known.size > MAX_KNOWN && oldest !== undefined) known.delete(oldest)
  return answer
}

async function inTurn<T>(run: () => Promise<T>): Promise<T> {
  if (running >= MAX_AT_ONCE) await new Promise<void>((resolve) => waiting.push(resolve))
  running++
  try {
    return await run()
  } finally {
    running--
    waiting.shift()?.()
  }
}
