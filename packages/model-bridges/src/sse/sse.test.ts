import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { readSseEvents, type SseEvent, SseEventTooLongError } from './reader'
import { formatEvent, writeEvents } from './writer'

async function* inPieces(bytes: Uint8Array, size: number) {
  for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size)
}

async function read(text: string, size: number): Promise<SseEvent[]> {
  return (await collect(readSseEvents(inPieces(Buffer.from(text), size)))).flat()
}

async function collect<T>(source: AsyncIterable<T>): Promise<T[]> {
  const all: T[] = []
  for await (const item of source) all.push(item)
  return all
}

test.each([
  ['data: a\n\ndata:b\n\n', ['a', 'b']],
  ['data: a\r\n\r\ndata: b\r\rdata: c\n\r\n', ['a', 'b', 'c']],
  ['data: first\ndata:  second\ndata\n\n', ['first\n second\n']],
  [': ping\n\nevent: x\n\nretry: 5\nunknown: y\ndata: a\n\n', ['a']],
  ['\uFEFFdata: 你好 😀\n\n', ['你好 😀']],
  ['data: {"a":1}\n\ndata: [DONE]', ['{"a":1}', '[DONE]']],
  ['data: a\n', ['a']],
  ['data: a\r\n\r', ['a']],
  ['', []],
])('%j reads the same however it is cut', async (text, expected) => {
  for (const size of [1, 2, 3, 7, 1000]) {
    expect((await read(text, size)).map((event) => event.data)).toEqual(expected)
  }
})

test('what is written is read back, whatever the texts hold', async () => {
  const events = [{ type: 'message_start', text: 'one\ntwo\r\n\ndata: x' }, { type: 'ping' }]
  const back = await read(events.map(formatEvent).join(''), 5)
  expect(back.map(({ event, data }) => [event, JSON.parse(data)])).toEqual(events.map((event) => [event.type, event]))
})

test('an event without end fails instead of filling the memory', async () => {
  let pieces = 0
  async function* endless() {
    for (;;) {
      pieces++
      yield Buffer.from(pieces % 2 ? 'data: xxxxxxxxxx' : 'xxxxx\n')
    }
  }
  await expect(collect(readSseEvents(endless(), { maxEventChars: 1000 }))).rejects.toThrow(SseEventTooLongError)
  expect(pieces).toBeLessThan(200)
})

test('the source is asked only for what is wanted, and told when nothing more is', async () => {
  let pulled = 0
  let cancelled = false
  const source = new ReadableStream<Uint8Array>(
    {
      pull(controller) {
        pulled++
        controller.enqueue(Buffer.from('data: a\n\ndata: b\n\n'))
      },
      cancel() {
        cancelled = true
      },
    },
    { highWaterMark: 0 },
  )
  let taken = 0
  for await (const _ of readSseEvents(source)) {
    expect(pulled).toBe(++taken)
    if (taken === 5) break
  }
  expect(cancelled).toBe(true)
})

test('writing waits for a slow reader and fails when it is gone', async () => {
  const out = new PassThrough({ highWaterMark: 10 })
  let isWritten = false
  const slow = writeEvents(out, [{ type: 'ping' }]).then(() => {
    isWritten = true
  })
  await new Promise((resolve) => setTimeout(resolve, 5))
  expect(isWritten).toBe(false)
  out.read()
  await slow
  const lost = writeEvents(out, [{ type: 'ping' }])
  out.destroy()
  await expect(lost).rejects.toThrow('gone')
  await expect(writeEvents(out, [{ type: 'ping' }])).rejects.toThrow('gone')
})
