/*
 * Tests the atomic writes and bounded reads on real files, in a folder that is made anew for each
 * test and deleted after it. Errors that a file system won't give on demand come in through the
 * replaceable rename and remove functions. A real crash is played by a child process that is
 * killed while it writes.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import {
  buildTestScript,
  makeTestDir,
  startScript,
  untilExit,
  untilOutput,
} from '../../../src/main/foundation/testProcesses'
import { atomicWriteFileSync, readAtomicFileSync, removeAtomicMarker, removeUnfinishedWrites } from './atomicFiles'
import { readBoundedFileFollowLinks, readBoundedFileNoFollowSync } from './boundedReads'

let directory: string
beforeEach(() => {
  directory = makeTestDir()
})
afterEach(() => fs.rmSync(directory, { recursive: true, force: true }))

it('removes what an earlier process has left unfinished, and nothing of this one', async () => {
  const unfinished = (name: string) => path.join(directory, `${name}.2de83147-4dfd-4c4f-ba21-ddcc40924478.tmp`)
  for (const file of [unfinished('old.json'), unfinished('new.json'), path.join(directory, 'notes.tmp')]) {
    fs.writeFileSync(file, '{')
  }
  // Times are in seconds, so this file dates from 1970, while `new.json` keeps the present time
  // and falls after the limit.
  fs.utimesSync(unfinished('old.json'), 1, 1)
  // Old as well, but without the id in its name. Age alone must not be enough for removal.
  fs.utimesSync(path.join(directory, 'notes.tmp'), 1, 1)
  await removeUnfinishedWrites(directory, Date.now() - 60_000)
  expect(fs.readdirSync(directory).sort()).toEqual([path.basename(unfinished('new.json')), 'notes.tmp'])
})

const refusal = (code: string) => Object.assign(new Error(code), { code })

describe('atomic writes', () => {
  it('a process killed in the middle of writing leaves a whole file', async () => {
    const target = path.join(directory, 'state.json')
    // `end` comes last in the text, so it can only match `n` in a whole file. The output appears
    // after the first write, when there is already something to read.
    const script = buildTestScript(
      directory,
      `import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
       for (let n = 0; ; n++) {
         atomicWriteFileSync(process.argv[2], JSON.stringify({ n, fill: String(n % 10).repeat(200_000), end: n }))
         if (n === 0) console.log('writing')
       }`,
    )
    for (let round = 0; round < 5; round++) {
      const child = startScript(script, target)
      await untilOutput(child)
      // The kills come 0, 7, 14, 21 and 28 ms after the output, to hit different points of a
      // write.
      await new Promise((resolve) => setTimeout(resolve, 7 * round))
      child.kill('SIGKILL')
      await untilExit(child)
      // A missing file becomes an empty text, which fails to parse and so fails the test.
      const state = JSON.parse(readAtomicFileSync(target) ?? '')
      expect(state.end).toBe(state.n)
    }
  })

  it('works where a rename may not replace a file', () => {
    const target = path.join(directory, 'new', 'state')
    const rename = (from: fs.PathLike, to: fs.PathLike) => {
      if (fs.existsSync(to)) throw refusal('EPERM')
      fs.renameSync(from, to)
    }
    atomicWriteFileSync(target, 'one', rename)
    // The first write finds no target and needs one rename. This one is refused, so `one` moves to
    // `state.bak`, `two` takes its place and the backup is deleted.
    atomicWriteFileSync(target, 'two', rename)
    expect(readAtomicFileSync(target)).toBe('two')
    expect(fs.readdirSync(path.dirname(target))).toEqual(['state'])
  })

  it('reads and keeps the backup of an interrupted replacement', () => {
    const target = path.join(directory, 'state')
    // A backup without its main file is what a crash between the two renames leaves.
    fs.writeFileSync(`${target}.bak`, 'old')
    expect(readAtomicFileSync(target)).toBe('old')
    const full = () => {
      throw refusal('ENOSPC')
    }
    // The backup is moved back before the new content is written, and not through the rename given
    // here. ENOSPC is then thrown on without the detour through a backup, and the temporary file
    // is removed.
    expect(() => atomicWriteFileSync(target, 'new', full)).toThrow('ENOSPC')
    expect(fs.readdirSync(directory)).toEqual(['state'])
    expect(readAtomicFileSync(target)).toBe('old')
  })

  it('gives up a marker that stays locked', () => {
    const target = path.join(directory, 'marker')
    let tries = 0
    const locked = () => {
      tries++
      throw refusal('EBUSY')
    }
    expect(removeAtomicMarker(target, locked)).toBe(false)
    // Four tries for the marker and four for its backup, which is tried even though the marker has
    // failed.
    expect(tries).toBe(8)
    // Neither file exists, and a missing one counts as removed.
    expect(removeAtomicMarker(target)).toBe(true)
  })
})

describe('bounded reads', () => {
  it('refuses links, directories and large files, and names a missing one', () => {
    const file = path.join(directory, 'file')
    const link = path.join(directory, 'link')
    fs.writeFileSync(file, '12345')
    fs.symlinkSync(file, link)
    expect(String(readBoundedFileNoFollowSync(file, 5))).toBe('12345')
    // The bound is inclusive: five bytes pass with 5 and are refused with 4. The 99 leaves size
    // out of it, so the link and the folder are refused for what they are.
    for (const [refused, bound] of [
      [file, 4],
      [link, 99],
      [directory, 99],
    ] as const) {
      expect(readBoundedFileNoFollowSync(refused, bound)).toBeNull()
    }
    expect(() => readBoundedFileNoFollowSync(path.join(directory, 'none'), 5)).toThrow(
      expect.objectContaining({ code: 'ENOENT' }),
    )
  })

  it('follows links only within the root and notices a change', async () => {
    const root = path.join(directory, 'root')
    const outside = path.join(directory, 'outside')
    const inside = path.join(root, 'inside')
    fs.mkdirSync(root)
    fs.writeFileSync(outside, 'secret')
    fs.writeFileSync(inside, 'open')
    fs.symlinkSync(outside, path.join(root, 'escape'))
    fs.symlinkSync(inside, path.join(root, 'stay'))
    const within = { containWithin: root }
    expect(await readBoundedFileFollowLinks(path.join(root, 'escape'), 99, within)).toBeNull()
    expect(String(await readBoundedFileFollowLinks(path.join(root, 'stay'), 99, within))).toBe('open')
    // Adds two bytes once the file is open, so the read must fail rather than return either
    // version.
    const onOpened = async () => fs.appendFileSync(inside, 'ed')
    await expect(readBoundedFileFollowLinks(inside, 99, { onOpened })).rejects.toThrow('changed while it was read')
  })
})
