import fs from 'node:fs'
import { type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'

const BLOCK_BYTES = 64 * 1024
/** A longer line is left out: it could not become one text. */
const MAX_LINE_BYTES = 128 * 1024 * 1024
const NEWLINE = 0x0a

export interface Line {
  /** From 1. */
  readonly number: number
  readonly record: JsonRecord
  /** Where it ends in the file. */
  readonly end: number
}

/**
 * The records of a file of JSON lines, one after the other. What is no record is passed over: a line that was cut off, or
 * one that is still being written. To be used in a thread, for it reads at once.
 */
export function* readRecords(file: string, upTo = Number.POSITIVE_INFINITY): Generator<Line> {
  const descriptor = fs.openSync(file, 'r')
  try {
    let pieces: Buffer[] = []
    let length = 0
    let number = 1
    let place = 0
    while (place < upTo) {
      // Long records would otherwise take as many reads as they have blocks.
      const block = Buffer.allocUnsafe(place < 16 * BLOCK_BYTES ? BLOCK_BYTES : 16 * BLOCK_BYTES)
      const size = fs.readSync(descriptor, block, 0, block.length, place)
      if (!size) break
      let from = 0
      for (let at = block.indexOf(NEWLINE); at >= 0 && at < size; at = block.indexOf(NEWLINE, from)) {
        pieces.push(block.subarray(from, at))
        from = at + 1
        const record = length + at <= MAX_LINE_BYTES ? parse(pieces) : undefined
        if (record) yield { number, record, end: place + from }
        pieces = []
        length = 0
        number++
      }
      length += size - from
      if (length <= MAX_LINE_BYTES) pieces.push(block.subarray(from, size))
      else pieces = []
      place += size
    }
    const last = parse(pieces)
    if (last) yield { number, record: last, end: place }
  } finally {
    fs.closeSync(descriptor)
  }
}

const parse = (pieces: readonly Buffer[]) => parseJsonRecord(Buffer.concat(pieces).toString('utf8'))

/** The last records of a file. */
export function readLastRecords(file: string): readonly JsonRecord[] {
  const descriptor = fs.openSync(file, 'r')
  try {
    const { size } = fs.fstatSync(descriptor)
    const block = Buffer.alloc(Math.min(size, BLOCK_BYTES))
    const read = fs.readSync(descriptor, block, 0, block.length, size - block.length)
    return block
      .subarray(0, read)
      .toString('utf8')
      .split('\n')
      .map(parseJsonRecord)
      .filter((record) => record !== undefined)
  } finally {
    fs.closeSync(descriptor)
  }
}

/** Milliseconds, or undefined for what is no time. */
export function readTime(value: unknown): number | undefined {
  const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
  return time > 0 ? time : undefined
}

/** When the last record of a file was written. One may be too long to be among the last that were read. */
export function lastTime(file: string, records: readonly JsonRecord[]): number {
  const last = records.findLast(({ timestamp }) => readTime(timestamp))
  return readTime(last?.timestamp) ?? Math.floor(fs.statSync(file).mtimeMs)
}
