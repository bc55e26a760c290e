/*
 * Joins two Streams in memory and checks what a LastingLine promises over connections that break.
 * In the first test each round makes a new connection, opens both lines with the other side's
 * count of received frames, and cuts it after a while; what arrived is compared by digest. The
 * second keeps one connection up and leaves a stream unread while another must still get through.
 */
import { createHash, randomBytes } from 'node:crypto'
import { type Duplex, PassThrough, Duplex as Stream } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { Streams } from './streams'

/** Two ends of a connection that breaks after so many bytes, and loses whatever is on its way. */
function connection(lastsFor = Number.POSITIVE_INFINITY) {
  let passed = 0
  const [there, back] = [new PassThrough(), new PassThrough()]
  there.on('data', ({ length }: Buffer) => {
    passed += length
    if (passed > lastsFor) cut()
  })
  const ends = [
    Stream.from({ writable: there, readable: back }),
    Stream.from({ writable: back, readable: there }),
  ] as const
  for (const end of ends) end.on('error', () => undefined)
  const cut = () => {
    for (const stream of [there, back, ...ends]) stream.destroy()
  }
  const broken = new Promise((resolve) => there.once('close', resolve))
  return { ends, cut, broken }
}

const digest = (bytes: readonly Buffer[]) => createHash('sha256').update(Buffer.concat(bytes)).digest('hex')

async function readAll(stream: Duplex, slow: boolean): Promise<string> {
  const parts: Buffer[] = []
  for await (const part of stream) {
    parts.push(part as Buffer)
    if (slow && parts.length % 20 === 0) await wait(1)
  }
  return digest(parts)
}

it('everything arrives once and in order, however often the connection breaks', async () => {
  const told: unknown[] = []
  const arrived: Promise<string>[] = []
  const near = new Streams({ onMessage: () => undefined })
  const far = new Streams({
    onMessage: ({ n }) => told.push(n),
    onOpen: (stream) => {
      // Only the first stream is read slowly, since the length is still 0 when its reader is made.
      arrived.push(readAll(stream, arrived.length === 0))
      stream.end()
    },
  })
  // The first size exceeds the window of 1,048,576 bytes, so it gets through only if room is given
  // back across breaks.
  const sent = [3_000_000, 200_000, 1, 700_000].map((size, index) => {
    const bytes = randomBytes(size)
    const stream = near.begin(10 + index)
    // Unless the readable side flows, the end sent by the far side is never seen here.
    stream.resume()
    stream.end(bytes)
    return digest([bytes])
  })
  let isOver = false
  const breaks = (async () => {
    for (let round = 0; !isOver; round++) {
      // From 100,000 to 340,000 bytes, then from the start again: far less than the largest stream
      // needs.
      const { ends, cut, broken } = connection(100_000 + 40_000 * (round % 7))
      near.line.open(ends[0], far.line.received)
      far.line.open(ends[1], near.line.received)
      near.tell({ n: round })
      // A round that passes too few bytes to break is cut after 200 ms.
      await Promise.race([broken, wait(200)])
      if (!isOver) cut()
    }
  })()
  const hashes = await Promise.all(
    sent.map(async (_, index) => {
      // Streams open in the order they were begun, so the index fits that of `sent`.
      while (!arrived[index]) await wait(1)
      return arrived[index]
    }),
  )
  isOver = true
  await breaks
  expect(hashes).toEqual(sent)
  expect(told.length).toBeGreaterThan(2)
  expect(told.slice(0, -1)).toEqual(told.slice(0, -1).map((_, index) => index))
})

it('a stream that nobody reads holds up no other', async () => {
  const opened: Duplex[] = []
  const near = new Streams({ onMessage: () => undefined })
  const far = new Streams({ onMessage: () => undefined, onOpen: (stream) => opened.push(stream) })
  const { ends } = connection()
  near.line.open(ends[0], 0)
  far.line.open(ends[1], 0)
  const full = near.begin(1)
  let taken = 0
  const piece = randomBytes(100_000)
  // A write calls back once all its bytes have left. Ten pieces fit the window; the eleventh
  // leaves only in part and waits, so `taken` stays far from 100.
  const fill = () => full.write(piece, () => ++taken < 100 && fill())
  fill()
  const other = near.begin(2)
  other.end('through')
  while (opened.length < 2) await wait(1)
  expect(await readAll(opened[1] as Duplex, false)).toBe(digest([Buffer.from('through')]))
  await wait(50)
  // As much as may be on its way.
  expect(taken).toBeLessThan(13)
})
