/*
 * Tests how a table of processes becomes usage rows and how two samples become a CPU share.
 * Processes, clock and CPU times are all made up, so no result depends on the machine.
 */
import { expect, test } from 'vitest'
import { createCpuMeter } from './cpuMeter'
import { type ProcessRow, type ProcessTable, toUsageRows } from './usageRows'

/**
 * Each process takes 1 KB, so the memory of a row also tells how many processes it adds up.
 */
const row = (pid: number, ppid: number, cmdLineLower: string): ProcessRow => ({ pid, ppid, cmdLineLower, memoryKb: 1 })

const tableOf = (rows: readonly ProcessRow[]): ProcessTable => ({
  rows,
  childrenByParent: new Map(rows.map(({ pid }) => [pid, rows.flatMap((one) => (one.ppid === pid ? one.pid : []))])),
})

test('each agent counts with all that it runs, and the rest is the app', () => {
  const table = tableOf([
    row(1, 0, 'init'),
    row(10, 1, 'node start.js'),
    row(11, 10, 'claude --session=a'),
    row(12, 11, 'bash -c build'),
    row(13, 12, 'chrome --type=renderer'), // a browser that the agent has opened
    row(14, 10, 'git status'),
    row(15, 10, 'ps -a -ww -o pid='),
    row(20, 10, 'chrome --user-data-dir=/home/x'),
    row(21, 20, 'chrome --type=zygote'),
    row(22, 21, 'chrome --type=renderer'),
    row(23, 20, 'chrome --type=gpu-process'),
    row(30, 1, 'an unknown process with the id of an agent that has ended'),
  ])
  // Nine of the twelve processes are counted. Process 13 stays with agent 11 despite its renderer
  // type, and 30 gets no row although it is listed as an agent, for its parent is 1 and not the
  // host.
  const rows = toUsageRows(table, {
    hostPid: 10,
    agents: [
      { pid: 11, kind: 'claude-code' },
      { pid: 30, kind: 'codex' },
    ],
    cpuPercentOf: ({ pid }) => (pid === 12 ? 50 : pid === 13 ? 30 : null),
    sessionOf: ({ cmdLineLower }) => cmdLineLower.split('=')[1],
  })
  expect(rows.map(({ kind, label, processCount }) => [kind, label, processCount])).toEqual([
    ['main', undefined, 1],
    ['agent-claude-code', undefined, 3],
    ['utility', 'tools', 1],
    ['utility', 'browser', 2],
    ['renderer', undefined, 1],
    ['gpu', undefined, 1],
  ])
  // 50 of process 12 and 30 of 13 make 80; the null of 11 itself does not blank the sum.
  expect(rows[1]).toMatchObject({ pid: 11, sessionId: 'a', cpuPercent: 80, memoryBytes: 3 * 1024 })
})

test('how busy a process is comes from the time between two samples', () => {
  let now = 0
  const times = new Map([[1, 1000]])
  const meter = createCpuMeter(
    () => now,
    ({ pid }) => times.get(pid),
  )
  const busy = row(1, 0, 'busy')
  // The first sample has nothing to compare with, so the share is unknown and not 0.
  expect(meter([busy])(busy)).toBeNull()
  now = 2000
  times.set(1, 4000)
  // 3000 ms of CPU time within 2000 ms make 150: a process on several cores can pass 100.
  expect(meter([busy])(busy)).toBe(150)
})
