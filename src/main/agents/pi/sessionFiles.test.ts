/*
 * Exercises the copying and moving of pi's session records on real files in a temporary folder,
 * which goes after the last test. Records are built as JSON lines and written under a name that
 * ends in the session id, since that is how they are found. They are read back as a parsed header
 * and raw lines, so a comparison shows that entries come over unchanged.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { PiSessionFiles } from './sessionFiles'

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-pi-records-'))
afterAll(() => fs.rmSync(folder, { recursive: true }))
const files = new PiSessionFiles(folder)

const entry = (id: string, parentId: string | null, message: object = { role: 'user', content: id }) =>
  JSON.stringify({ type: 'message', id, parentId, timestamp: '2026-05-01T10:00:00.000Z', message })

/**
 * The record forks at "c": "left" and "d" both follow it, so a copy up to "d" has to leave out
 * index 3. JSON.stringify writes U+2028 as it is, so splitting at anything but a newline would cut
 * "b" in two. Its message timestamp 17 is what the third case names instead of an id.
 */
const body = [
  entry('a', null),
  entry('b', 'a', { role: 'assistant', content: 'ü\u2028', timestamp: 17 }),
  entry('c', 'b'),
  entry('left', 'c'),
  entry('d', 'c'),
]

function write(id: string, lines: readonly string[]): string {
  const file = path.join(folder, `x_${id}.jsonl`)
  fs.writeFileSync(file, `${[JSON.stringify({ type: 'session', id, cwd: '/old' }), ...lines].join('\n')}\n`)
  return file
}

function read(file: string | undefined) {
  const [header = '', ...lines] = fs.readFileSync(file ?? '', 'utf8').split('\n')
  return { header: JSON.parse(header), lines: lines.filter(Boolean) }
}

it.each([
  { lastEntryId: undefined, kept: body },
  { lastEntryId: 'd', kept: body.filter((_, index) => index !== 3) },
  { lastEntryId: '17', kept: body.slice(0, 2) },
])('copies a conversation up to $lastEntryId', async ({ lastEntryId, kept }) => {
  const file = write('one', body)
  const id = await files.copy('one', { lastEntryId, workingDir: '/new' })
  const copy = read(await files.find(id))
  expect(copy.header).toMatchObject({ type: 'session', id, cwd: '/new', parentSession: file })
  expect(copy.lines).toEqual(kept)
})

it('leaves the host its time while it works on a long record', async () => {
  const long = 'many words '.repeat(10_000)
  // Each entry holds 110,000 characters, so the record comes to about 33 MB.
  const lines = Array.from({ length: 300 }, (_, index) =>
    entry(`${index}`, index ? `${index - 1}` : null, { role: 'user', content: long }),
  )
  const file = write('long', lines)
  const untouched = fs.statSync(file).ino
  // Of the processor, in milliseconds: a busy computer doesn't count.
  const bursts: number[] = []
  let before = process.cpuUsage()
  // The timer fires only when the event loop is free, so the processor time between two ticks
  // shows how long the work held it.
  const timer = setInterval(() => {
    const { user } = process.cpuUsage(before)
    bursts.push(user / 1000)
    before = process.cpuUsage()
  }, 1)
  await files.moveTo(file, '/old')
  // The header already says "/old", so nothing is written. A rewrite would end in a rename and
  // give the file another inode.
  expect(fs.statSync(file).ino).toBe(untouched)
  await files.moveTo(file, '/new')
  await files.copy('long', { lastEntryId: '298', workingDir: '/new' })
  clearInterval(timer)
  expect(read(file).header).toEqual({ type: 'session', id: 'long', cwd: '/new' })
  expect(Math.max(...bursts)).toBeLessThan(150)
})
