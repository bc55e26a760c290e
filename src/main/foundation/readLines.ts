import fs from 'node:fs'

const BLOCK_BYTES = 256 * 1024
const NEWLINE = 0x0a

export interface RecordLine {
  readonly bytes: Buffer
  /** Where it lies in the file, its end included. */
  readonly from: number
  readonly to: number
}

/** A record can have hundreds of megabytes: it is read piece by piece, and others get their turn in between. */
export async function* readLines(file: string): AsyncGenerator<RecordLine> {
  let parts: Buffer[] = []
  let from = 0
  let place = 0
  for await (const chunk of fs.createReadStream(file, { highWaterMark: BLOCK_BYTES }) as AsyncIterable<Buffer>) {
    let start = 0
    for (let end = chunk.indexOf(NEWLINE); end >= 0; end = chunk.indexOf(NEWLINE, start)) {
      const to = place + end + 1
      yield { bytes: Buffer.concat([...parts, chunk.subarray(start, end)]), from, to }
      parts = []
      from = to
      start = end + 1
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
    place += chunk.length
  }
  if (parts.length) yield { bytes: Buffer.concat(parts), from, to: place }
}
