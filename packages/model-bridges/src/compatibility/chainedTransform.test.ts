/*
 * Runs whole pipelines through ChainedTransform to check what callers rely on: the order of the
 * stages, backpressure from the sink to the source, and the end of all stages after one error.
 */
import { PassThrough, Readable, Transform, Writable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { expect, test } from 'vitest'
import { ChainedTransform } from './chainedTransform'

const mapped = (change: (text: string) => string) =>
  new Transform({ transform: (bytes, _encoding, done) => done(null, change(String(bytes))) })

test('stages work in order, and a slow reader holds back the source', async () => {
  const chain = new ChainedTransform([
    mapped((text) => text.toUpperCase()),
    new PassThrough(),
    mapped((text) => `${text}!`),
  ])
  let made = 0
  let read = 0
  let ahead = 0
  const source = Readable.from(
    (function* () {
      for (; made < 500; made++) yield Buffer.from('a'.repeat(10_000))
    })(),
    { objectMode: false },
  )
  const sink = new Writable({
    write(bytes, _encoding, done) {
      // The last stage adds one "!" per chunk, so the marks count chunks even if several arrive
      // joined: "A!A!" splits into three pieces, which makes two.
      read += String(bytes).split('!').length - 1
      ahead = Math.max(ahead, made - read)
      setImmediate(done)
    },
  })
  await pipeline(source, chain, sink)
  expect(read).toBe(500)
  // Without backpressure the generator could run far ahead of the sink, towards all 500 chunks.
  expect(ahead).toBeLessThan(100)
})

test('a fault of one stage ends them all', async () => {
  const broken = new Transform({ transform: (_bytes, _encoding, done) => done(new Error('broken')) })
  const stages = [new PassThrough(), broken, new PassThrough()] as const
  const chain = new ChainedTransform([...stages])
  await expect(pipeline(Readable.from(['a']), chain, new PassThrough())).rejects.toThrow('broken')
  expect(stages.map((stage) => stage.destroyed)).toEqual([true, true, true])
})
