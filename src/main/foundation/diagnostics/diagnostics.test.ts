/*
 * Runs the startup diagnostics against real child processes and real files in a fresh directory
 * per test, and the power diagnostics against a hand-made event source. Log calls end up in one
 * shared array, where the tests look for what was said. The first test builds a small program that
 * leaves run markers, ends it in four ways and lets the diagnostics in the test process judge what
 * remains.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { buildTestScript, makeTestDir, startScript, untilExit, untilOutput } from '../testProcesses'
import type { Logger } from '../types'
import { initStartupDiagnostics, installPowerEventDiagnostics, scanCrashDumps } from '.'

let directory: string
const lines: unknown[][] = []
const write = (...line: unknown[]) => lines.push(line)
const log: Logger = { debug: write, info: write, warn: write, error: write, fatal: write }

beforeEach(() => {
  directory = makeTestDir()
  // Emptied in place, because the logger writes into this very array.
  lines.length = 0
})
afterEach(() => fs.rmSync(directory, { recursive: true, force: true }))

async function startDiagnostics(userDataDir = directory) {
  const crashDumpsDir = () => path.join(directory, 'dumps')
  const diagnostics = initStartupDiagnostics({ userDataDir, appVersion: '2', crashDumpsDir, log })
  await diagnostics.ready
  // Takes the timer and the exit listener down, or each call would leave one more in the test
  // process; the reports outlive it.
  diagnostics.dispose()
  return diagnostics.getPreviousRunReports()
}

it('tells how earlier runs ended and leaves living ones alone', async () => {
  const script = buildTestScript(
    directory,
    `import { initStartupDiagnostics } from './diagnostics'
     const [, , userDataDir, end] = process.argv
     const diagnostics = initStartupDiagnostics({ userDataDir, appVersion: '1', crashDumpsDir: () => userDataDir })
     await diagnostics.ready
     if (end === 'quit') diagnostics.noteShutdownBegin('user')
     if (end.startsWith('exit')) process.exit(Number(end.slice(4)))
     console.log('running')
     setTimeout(() => {}, 60_000)`,
  )
  const living = startScript(script, directory, 'stay')
  await untilOutput(living)
  const kinds: unknown[] = []
  for (const end of ['exit0', 'exit3', 'quit', 'stay']) {
    const child = startScript(script, directory, end)
    if (!end.startsWith('exit')) {
      // The output comes after the marker is written; a kill before that could leave nothing to
      // judge.
      await untilOutput(child)
      child.kill('SIGKILL')
    }
    await untilExit(child)
    kinds.push((await startDiagnostics()).filter(({ marker }) => marker.pid === child.pid).map(({ kind }) => kind))
  }
  expect(kinds).toEqual([['clean'], ['error-exit'], ['lost-in-shutdown'], ['vanished']])
  // Without dumps of its own, the host can't conclude anything from there being none.
  const leavesDumps = 'excludeEnv' in process.report
  // Both messages hang on the same condition, that reports can leave out the environment.
  // Otherwise the dump scan stays silent although runs ended abnormally.
  for (const said of ['crashReporter started', 'no crash dumps found under']) {
    expect(lines.some(([text]) => String(text).includes(said))).toBe(leavesDumps)
  }
  living.kill('SIGKILL')
  await untilExit(living)
  expect((await startDiagnostics()).map(({ marker }) => marker.pid)).toContain(living.pid)
})

it('does not fail where nothing can be written', async () => {
  const file = path.join(directory, 'file')
  fs.writeFileSync(file, '')
  // Looking for markers below a plain file just yields none; writing the own one throws, and the
  // catch logs that last.
  expect(await startDiagnostics(file)).toEqual([])
  expect(lines.at(-1)?.[0]).toBe('startup diagnostics init failed (non-fatal)')
})

it('finds recent dumps down to the fourth level, the newest first', async () => {
  const files = ['a.dmp', '1/2/3/4/b.DMP', '1/2/3/4/5/deep.dmp', 'old.dmp', 'notes.txt', 'report.20261231.1.json']
  files.forEach((name, index) => {
    const file = path.join(directory, name)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, '')
    // In milliseconds. With 5000 as the limit only old.dmp at 1000 is too old; deep.dmp at 12000
    // is new enough and is left out for its depth of five folders alone.
    const time = new Date(name === 'old.dmp' ? 1000 : 10_000 + index * 1000)
    fs.utimesSync(file, time, time)
  })
  const found = await scanCrashDumps(directory, 5000)
  expect(found.map((dump) => path.relative(directory, dump.path))).toEqual([
    'report.20261231.1.json',
    '1/2/3/4/b.DMP',
    'a.dmp',
  ])
})

it('logs how long the computer slept, when it knows', () => {
  const listeners: Record<string, () => void> = {}
  const on = (event: string, listener: () => void) => {
    listeners[event] = listener
    return () => delete listeners[event]
  }
  // Suspend reads 1000 and the first resume 4000, hence 3000; the second resume doesn't ask for
  // the time.
  const now = vi.fn().mockReturnValueOnce(1000).mockReturnValueOnce(4000)
  const stop = installPowerEventDiagnostics({ on }, { now, log })
  for (const event of ['suspend', 'resume', 'resume']) listeners[event]?.()
  expect(lines).toEqual([['system suspend'], ['system resume', { sleptMs: 3000 }], ['system resume']])
  stop()
  expect(listeners).toEqual({})
})
