/*
 * Tests the file locks with real processes and with lock files written by hand. Each test gets a
 * directory of its own and a lock path whose parent does not exist yet, so acquiring has to create
 * it. Scripts built from source text run as child processes that can be killed while they hold the
 * lock, and the tests then look at what the next caller gets. The last test takes no lock and only
 * parses answers about a process's start.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { withCrossProcessLock, withSecurityBoundaryLock } from './locks'
import { parsePowerShellStart, parseWmicStart, readProcessStartIdentity } from './processIdentity'
import { buildTestScript, makeTestDir, startScript, untilExit, untilOutput } from './testProcesses'

let directory: string
let lockPath: string
beforeEach(() => {
  directory = makeTestDir()
  lockPath = path.join(directory, 'some', 'thing.lock')
})
afterEach(() => fs.rmSync(directory, { recursive: true, force: true }))

/**
 * The task runs either way, so its result tells the outcome. A wait of 0 can still win a stale
 * lock, because `acquire` tries again at once after taking one away.
 */
const heldWithin = (waitMs: number) =>
  withCrossProcessLock(lockPath, { label: 'test', waitMs }, ({ held, reason }) => (held ? 'held' : reason))

const HOLDER = `
  import { withCrossProcessLock } from './locks'
  await withCrossProcessLock(process.argv[2], { label: 'holder' }, async ({ held }) => {
    console.log(held)
    await new Promise((resolve) => setTimeout(resolve, 60_000))
  })`

it('several processes never hold the lock together, even when they all find the lock of a dead one', async () => {
  const counter = path.join(directory, 'counter')
  fs.writeFileSync(counter, '0')
  const holder = startScript(buildTestScript(directory, HOLDER), lockPath)
  expect(await untilOutput(holder)).toBe('true\n')
  // SIGKILL leaves no chance to run the `finally` that releases, so the record of a dead owner
  // stays behind as `held`.
  holder.kill('SIGKILL')
  await untilExit(holder)

  // Reading, waiting 2 ms and writing back loses a count when two processes are inside together.
  // Six processes with ten rounds each must therefore reach exactly 60.
  const script = buildTestScript(
    directory,
    `import fs from 'node:fs'
     import { withCrossProcessLock } from './locks'
     const [, , lock, counter] = process.argv
     for (let round = 0; round < 10; round++) {
       await withCrossProcessLock(lock, { label: 'counter', waitMs: 15_000 }, async ({ held }) => {
         if (!held) process.exit(1)
         const count = Number(fs.readFileSync(counter, 'utf8'))
         await new Promise((resolve) => setTimeout(resolve, 2))
         fs.writeFileSync(counter, String(count + 1))
       })
     }`,
  )
  const codes = await Promise.all(Array.from({ length: 6 }, () => untilExit(startScript(script, lockPath, counter))))
  expect(codes).toEqual([0, 0, 0, 0, 0, 0])
  expect(fs.readFileSync(counter, 'utf8')).toBe('60')
  expect(fs.readdirSync(path.dirname(lockPath))).toEqual([])
})

it('runs the task without the lock when a living process has it', async () => {
  const holder = startScript(buildTestScript(directory, HOLDER), lockPath)
  await untilOutput(holder)
  // An hour of age is past the 2000 ms in which a held lock is never judged, so only the living
  // owner keeps it.
  const old = new Date(Date.now() - 3_600_000)
  fs.utimesSync(lockPath, old, old)
  expect(await heldWithin(100)).toBe('busy')
  // Without `waitMs` the wait would last 5 seconds; the signal cuts the pause short after 50 ms.
  const aborted = withCrossProcessLock(lockPath, { label: 'test' }, (lock) => lock.reason, AbortSignal.timeout(50))
  expect(await aborted).toBe('aborted')
  holder.kill('SIGKILL')
  await untilExit(holder)
  expect(await heldWithin(0)).toBe('held')
})

it('judges the owner by more than its process id', async () => {
  const start = await readProcessStartIdentity(process.pid)
  const own = start.state === 'running' ? start.identity : null
  const old = new Date(Date.now() - 3_600_000)
  const leave = (record: string | object, time = old) => {
    fs.mkdirSync(path.dirname(lockPath), { recursive: true })
    fs.writeFileSync(lockPath, typeof record === 'string' ? record : JSON.stringify(record))
    fs.utimesSync(lockPath, time, time)
  }
  const record = { pid: process.pid, startedAt: 1, nonce: 'n', processStartIdentity: own, state: 'held' }
  leave(record)
  expect(await heldWithin(0)).toBe('busy')
  leave({ ...record, processStartIdentity: null })
  expect(await heldWithin(0)).toBe('busy')
  // The process id is alive but its start differs, so the id now belongs to another process and
  // the owner is gone.
  leave({ ...record, processStartIdentity: 'another start' })
  expect(await heldWithin(0)).toBe('held')
  // A released record is taken over even when brand new, since that state is checked before the
  // age.
  leave({ ...record, state: 'released' }, new Date())
  expect(await heldWithin(0)).toBe('held')
  // This text does not parse as JSON and so names no owner. The first call must leave the file in
  // place for the second to reclaim.
  leave('cut in ha')
  expect(await withSecurityBoundaryLock(lockPath, { label: 'test', waitMs: 0 }, ({ held }) => held)).toBe(false)
  expect(await heldWithin(0)).toBe('held')
})

it('releases after a failing task and answers where no lock file can be written', async () => {
  await expect(
    withCrossProcessLock(lockPath, { label: 'test' }, () => Promise.reject(new Error('task'))),
  ).rejects.toThrow('task')
  expect(fs.existsSync(lockPath)).toBe(false)
  // A regular file stands where the lock's directory should be, so `mkdir` fails before any record
  // is written.
  const blocked = path.join(directory, 'file')
  fs.writeFileSync(blocked, '')
  const reason = await withCrossProcessLock(path.join(blocked, 'lock'), { label: 'test' }, (lock) => lock.reason)
  expect(reason).toBe('unavailable')
})

it("reads the answers of Windows' tools", () => {
  const identity = String(Date.UTC(2026, 2, 9, 7, 30, 15, 120))
  const ticks = (BigInt(identity) + 62_135_596_800_000n) * 10_000n
  expect(parsePowerShellStart(`${ticks}\r\n`)).toEqual({ state: 'running', identity })
  // The offset is in minutes: 08:30 at +060 is 07:30 UTC, and the fraction .12 means 120 ms.
  expect(parseWmicStart('\r\nCreationDate=20260309083015.12+060\r\n')).toEqual({ state: 'running', identity })
  expect(parseWmicStart(' no instance(s) available. \r\n')).toEqual({ state: 'missing' })
  expect(parseWmicStart('Access denied')).toEqual({ state: 'unavailable' })
})
