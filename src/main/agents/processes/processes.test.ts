/*
 * Checks the scan, the search for orphans and the ending of agents, partly on real processes and
 * partly on tables written by hand. Real ones come from startTree, whose process starts a sleep
 * and prints its id; awaiting that output makes sure that both exist before a scan or a kill. The
 * handwritten tables give a process whatever parent a case needs. What startTree has started is
 * killed after each test.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import os from 'node:os'
import path from 'node:path'
import { afterEach, describe, expect, it } from 'vitest'
import { makeTestDir, untilExit, untilOutput } from '../../foundation/testProcesses'
import { createAgentProcesses, createWindowsProcessScanner, markedProcessName } from '.'
import { findOrphans } from './orphans'
import { parseWindowsProcessTable, scanOsProcesses, scanOsProcessesSync, toProcessTable } from './processTable'

const started: ChildProcess[] = []

afterEach(async () => {
  await Promise.all(
    started.splice(0).map((child) => {
      child.kill('SIGKILL')
      return untilExit(child)
    }),
  )
})

/** A process with a child of its own, whose id it prints. */
function startTree(...args: readonly string[]): ChildProcess {
  const source = `const child = require('child_process').spawn('sleep', ['60']); console.log(child.pid); setInterval(() => 0, 1000)`
  const child = spawn(process.execPath, ['-e', source, ...args], { stdio: ['ignore', 'pipe', 'inherit'] })
  started.push(child)
  return child
}

/**
 * A killed process is listed as a zombie, state Z, until its parent collects it, so a row alone
 * doesn't prove life.
 */
const isAlive = (pid: number) =>
  scanOsProcessesSync().rows.some((row) => row.pid === pid && !row.state?.startsWith('Z'))

describe('the processes of this computer', () => {
  it('are listed with their parents, memory and start', async () => {
    // The plain words come first so that Node passes --end on instead of reading it as an option
    // of its own.
    const child = startTree('some words', '--end')
    const grandchild = Number(await untilOutput(child))
    const table = await scanOsProcesses()
    const row = table.rows.find(({ pid }) => pid === child.pid)
    expect(row).toMatchObject({ ppid: process.pid, cmdLineLower: expect.stringContaining('some words --end') })
    expect(row?.memoryKb).toBeGreaterThan(1000)
    expect(Date.parse(row?.startIdentity ?? '')).toBeGreaterThan(0)
    expect(table.childrenByParent.get(child.pid ?? 0)).toEqual([grandchild])
  })

  it('are read from the Windows list, bars in their command lines included', () => {
    // Only the first line is whole: the second lacks the later fields and the third has no number
    // for its id.
    const text = '12|4|1048576|123456|638|C:\\A.exe "x|y"\r\n13|4|\r\nx|4|1|1|1|z\r\n'
    const [row, ...others] = parseWindowsProcessTable(text)
    expect(row).toEqual({
      pid: 12,
      ppid: 4,
      memoryKb: 1024,
      cpuTimeMs: 12.3456,
      startIdentity: '638',
      cmdLineLower: 'c:\\a.exe "x|y"',
    })
    expect(others).toEqual([])
  })

  it('are not asked for again right after a failure on Windows', async () => {
    let time = 0
    let calls = 0
    const list = async () => {
      calls += 1
      throw new Error('hung')
    }
    const scan = createWindowsProcessScanner({ list, now: () => time, failureBackoffMs: 100 })
    await expect(scan()).rejects.toThrow('hung')
    expect((await scan()).rows).toEqual([])
    // The failure at 0 set the pause to end at 100, so from 100 on the list is asked again. The
    // empty answer in between made no call, which leaves two.
    time = 100
    await expect(scan()).rejects.toThrow('hung')
    expect(calls).toBe(2)
  })
})

describe('left-over agents', () => {
  const data = '/home/ann/.config/Marnu'
  const marked = `${markedProcessName('claude', 's1')} --verbose`
  const row = (pid: number, ppid: number, command: string) => ({
    pid,
    ppid,
    memoryKb: 0,
    cmdLineLower: command.toLowerCase(),
  })

  it('are those of ours that the system has adopted', () => {
    const table = toProcessTable([
      row(1, 0, '/sbin/init'),
      row(2, 1, '/usr/lib/systemd/systemd --user'),
      row(3, 1, 'node other-host.js'),
      row(10, 1, marked),
      row(11, 2, marked),
      row(12, 3, marked), // its host lives
      row(13, 50, marked), // a child of this host
      row(14, 1, '/usr/bin/claude --continue'), // the user's own
      row(15, 1, `${data}/codex/0.1.0/vendor/x/bin/codex app-server`),
      row(16, 1, `/usr/bin/node ${data}/agent-runtime/pi/1.0.0/dist/cli.js --mode rpc`),
      row(17, 1, `tail -f ${data}/codex/log`),
      row(50, 3, 'node host.js'),
    ])
    // 10 and 11 carry the marker; 15 and 16 are known by their path in the data folder, for 16
    // that of the script behind node. 17 names the folder only as an argument of tail.
    expect(findOrphans(table, data, 50).map(({ pid }) => pid)).toEqual([10, 11, 15, 16])
  })

  it('end together with what they run', async () => {
    const child = startTree()
    const grandchild = Number(await untilOutput(child))
    const pid = child.pid ?? 0
    // The ids are real but the parent is not: under 1 the child passes for an orphan, though this
    // test started it. Only chosen agents count as killed, so two processes end and the result
    // says 1.
    const table = toProcessTable([row(1, 0, 'init'), row(pid, 1, marked), row(grandchild, pid, 'sleep 60')])
    const processes = createAgentProcesses({ userDataDir: makeTestDir(), scan: async () => table })
    expect(await processes.reapOrphans()).toMatchObject({ scannedTotal: 3, killed: 1 })
    await untilExit(child)
    expect(isAlive(grandchild)).toBe(false)
  })
})

it('ends every agent with what it runs, but only its own', async () => {
  const [codex, stranger] = [startTree(), startTree()]
  const [tool] = await Promise.all([codex, stranger].map(async (child) => Number(await untilOutput(child))))
  const processes = createAgentProcesses({ userDataDir: path.join(makeTestDir(), 'data') })
  // Both trees are children of this test, so only being registered sets codex apart. endAll leaves
  // the entry in place; the function from register takes it out on exit.
  codex.once('exit', processes.register(codex.pid ?? 0, 'codex'))
  expect(processes.endAll()).toMatchObject({ killed: 1 })
  await untilExit(codex)
  expect(isAlive(tool ?? 0)).toBe(false)
  expect(processes.list()).toEqual([])
  expect(isAlive(stranger.pid ?? 0)).toBe(true)
})

it('gives agents the priority that the user wants', () => {
  const child = startTree()
  const pid = child.pid ?? 0
  const processes = createAgentProcesses({ userDataDir: makeTestDir(), priority: () => 'lowest' })
  // Applies the priority at once, without waiting for the timer.
  processes.register(pid, 'claude-code')
  expect(os.getPriority(pid)).toBe(os.constants.priority.PRIORITY_LOW)
  processes.dispose()
})
