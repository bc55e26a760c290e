/** Larger records are not read: a whole long conversation stays far below. */
const MAX_LINE_BYTES = 64 * 1024 * 1024
const LINE_FEED = 0x0a

export interface LineListeners {
  readonly onLine: (line: string) => void
  /** A line is too long to be kept. Said once for each, as soon as that is known. */
  readonly onOversized: () => void
}

/**
 * Cuts a stream into lines, at line feeds only: the other line ends that Node knows may stand inside of a record. A
 * last line without its end is dropped, for it is incomplete.
 */
export function createLineReader({ onLine, onOversized }: LineListeners, maxBytes = MAX_LINE_BYTES) {
  let parts: Buffer[] = []
  let size = 0
  const add = (part: Buffer) => {
    const wasOversized = size > maxBytes
    size += part.length
    if (size <= maxBytes) return void parts.push(part)
    parts = []
    if (!wasOversized) onOversized()
  }
  return (chunk: Buffer): void => {
    let start = 0
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, start)) {
      add(chunk.subarray(start, end))
      const line = size > maxBytes ? undefined : Buffer.concat(parts).toString('utf8')
      parts = []
      size = 0
      start = end + 1
      if (line) onLine(line)
    }
    if (start < chunk.length) add(chunk.subarray(start))
  }
}
