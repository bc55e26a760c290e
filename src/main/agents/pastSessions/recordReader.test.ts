/*
 * Runs the reader with real threads on a small script in a temporary folder, and checks when a
 * thread is used again and when it is ended. The script answers with the id of its own thread, so
 * the collected numbers tell how many threads did the work. Folder and reader are made anew for
 * each test.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createReader } from './recordReader'

/** Answers each task with three parts. */
const script = `
import { parentPort, threadId } from 'node:worker_threads'
let left = 0
parentPort.on('message', (message) => {
  left = message === 'go-on' ? left - 1 : 3
  parentPort.postMessage(left ? { kind: 'part', part: { conversations: [threadId] } } : { kind: 'end' })
})`

let folder: string
let reader: ReturnType<typeof createReader>
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'reader-'))
  fs.writeFileSync(path.join(folder, 'package.json'), '{"type":"module"}')
  fs.writeFileSync(path.join(folder, 'pastSessions.js'), script)
  reader = createReader(folder)
})
afterEach(() => {
  reader.dispose()
  fs.rmSync(folder, { recursive: true, force: true })
})

const homes = { 'claude-code': '', codex: '', pi: '', user: '' }

test('one thread does task after task; one that is broken off ends once its last part is dealt with', async () => {
  const threads: unknown[] = []
  const scan = () =>
    reader.scan({ homes, memory: null }, (part) => threads.push(...part.conversations), new AbortController().signal)
  await scan()
  await scan()
  // In each scan the script counts 3, 2, 1 and ends at 0: three parts, six after two scans.
  expect(threads).toHaveLength(6)
  expect(new Set(threads).size).toBe(1)

  const stopping = new AbortController()
  let isStored = false
  const read = reader.read(
    { agent: 'pi', file: '', withoutOwn: false },
    async () => {
      // The abort rejects the read at once, while this callback still has 20 ms to go. The flag is
      // set only if the reader waits for it.
      stopping.abort(new Error('stopped'))
      await wait(20)
      isStored = true
    },
    stopping.signal,
  )
  await expect(read).rejects.toThrow('stopped')
  expect(isStored).toBe(true)
  await scan()
  expect(threads).toHaveLength(9)
})
