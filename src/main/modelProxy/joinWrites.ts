import type { ServerResponse } from 'node:http'

const MAX_JOINED_LENGTH = 64 * 1024

/**
 * What a translator writes in one go, an event at a time, leaves in one piece: each write of its own costs more than the
 * translation of the event.
 */
export function joinWrites(res: ServerResponse): void {
  const write = res.write.bind(res) as (chunk: string | Uint8Array) => boolean
  const end = res.end.bind(res) as ServerResponse['end']
  let parts: (string | Uint8Array)[] = []
  let length = 0

  const flush = () => {
    if (!parts.length || res.destroyed) return
    const joined = parts.every((part) => typeof part === 'string')
      ? Buffer.from(parts.join(''))
      : Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part) : part)))
    parts = []
    length = 0
    write(joined)
  }
  res.write = (chunk: string | Uint8Array, ...rest: unknown[]) => {
    if (!parts.length) setImmediate(flush)
    parts.push(chunk)
    length += chunk.length
    if (length >= MAX_JOINED_LENGTH) flush()
    const done = rest.find((argument) => typeof argument === 'function')
    if (done) process.nextTick(done as () => void)
    return !res.writableNeedDrain
  }
  res.end = ((...last: Parameters<ServerResponse['end']>) => {
    flush()
    return end(...last)
  }) as ServerResponse['end']
}
