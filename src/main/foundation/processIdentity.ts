import fs from 'node:fs'
import path from 'node:path'
import { isProcessRunning } from '@marnu/host-files/processes'
import { readOutput } from '@marnu/host-files/runProgram'
import { errorCode } from './errorCode'

/**
 * When the operating system says that a process started. It tells a living process from another one that was given
 * the same id later.
 */
export type ProcessStart =
  | { readonly state: 'running'; readonly identity: string }
  | { readonly state: 'missing' }
  /** The system gave no usable answer. */
  | { readonly state: 'unavailable' }

const PROBE_TIMEOUT_MS = 5000
/** The clock readings of two probes of the same process may differ by a second. */
const TOLERANCE_MS = 2000

export async function readProcessStartIdentity(pid: number): Promise<ProcessStart> {
  if (process.platform === 'linux') return readLinuxStart(pid)
  return process.platform === 'win32' ? await probeWindows(pid) : await probePs(pid)
}

let ownIdentity: Promise<string | null> | undefined

/** This process's own identity, asked once; null when the system does not tell. */
export function ownProcessStartIdentity(): Promise<string | null> {
  ownIdentity ??= readProcessStartIdentity(process.pid).then((start) => {
    if (start.state === 'running') return start.identity
    ownIdentity = undefined
    return null
  })
  return ownIdentity
}

/** Whether the process with this id still lives and is the one with this identity. In doubt it is. */
export async function isProcessAlive(pid: number, identity: string | null): Promise<boolean> {
  if (!isProcessRunning(pid)) return false
  const start = await readProcessStartIdentity(pid)
  if (start.state === 'missing') return false
  if (start.state === 'unavailable' || identity === null) return true
  return isSameProcessStart(start.identity, identity)
}

/** The same for who wants to end it: in doubt it is another one. */
export async function isCertainlyProcess(pid: number, identity: string): Promise<boolean> {
  const start = await readProcessStartIdentity(pid)
  return start.state === 'running' && isSameProcessStart(start.identity, identity)
}

function isSameProcessStart(a: string, b: string): boolean {
  if (a === b) return true
  return /^\d+$/.test(a) && /^\d+$/.test(b) && Math.abs(Number(a) - Number(b)) <= TOLERANCE_MS
}

/** The boot and the tick of the start: exact, unlike a time of day, which moves when the clock is set. */
function readLinuxStart(pid: number): ProcessStart {
  try {
    const stat = fs.readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The program's name stands in parentheses and may hold anything.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    const [state, startTick] = [fields[0], fields[19]]
    if (state === 'Z' || state === 'X') return { state: 'missing' }
    if (!startTick) return { state: 'unavailable' }
    const boot = fs.readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()
    return { state: 'running', identity: `${boot}/${startTick}` }
  } catch (error) {
    const code = errorCode(error)
    const gone = (code === 'ENOENT' || code === 'ESRCH') && fs.existsSync('/proc/self/stat')
    return gone ? { state: 'missing' } : { state: 'unavailable' }
  }
}

async function probePs(pid: number): Promise<ProcessStart> {
  const output = await run('ps', ['-p', String(pid), '-o', 'lstart='], { ...process.env, LC_ALL: 'C', TZ: 'UTC0' })
  const time = Date.parse(`${output.replace(/\s+/g, ' ').trim()} UTC`)
  return Number.isNaN(time) ? { state: 'unavailable' } : { state: 'running', identity: String(time) }
}

async function probeWindows(pid: number): Promise<ProcessStart> {
  const system32 = path.win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32')
  const script =
    `$p = Get-CimInstance Win32_Process -Filter "ProcessId=${pid}"; ` +
    `if ($p) { $p.CreationDate.ToUniversalTime().Ticks } else { 'MISSING' }`
  const powershell = path.win32.join(system32, 'WindowsPowerShell', 'v1.0', 'powershell.exe')
  const flags = ['-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden', '-Command', script]
  const start = parsePowerShellStart(await run(powershell, flags))
  if (start.state !== 'unavailable') return start
  const wmic = path.win32.join(system32, 'wbem', 'WMIC.exe')
  const answer = await run(wmic, ['process', 'where', `ProcessId=${pid}`, 'get', 'CreationDate', '/value'])
  return parseWmicStart(answer)
}

/** Ticks are tenths of microseconds since the year 1. */
export function parsePowerShellStart(output: string): ProcessStart {
  const text = output.trim()
  if (text === 'MISSING') return { state: 'missing' }
  if (!/^\d{15,19}$/.test(text)) return { state: 'unavailable' }
  return { state: 'running', identity: String(BigInt(text) / 10_000n - 62_135_596_800_000n) }
}

export function parseWmicStart(output: string): ProcessStart {
  if (/^\s*No Instance\(s\) Available\.\s*$/i.test(output)) return { state: 'missing' }
  const match = /CreationDate=(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)\.(\d{1,6})([+-]\d{3})/.exec(output)
  if (!match) return { state: 'unavailable' }
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0] = match.slice(1, 7).map(Number)
  const milliseconds = Number((match[7] ?? '').padEnd(6, '0').slice(0, 3))
  const local = Date.UTC(year, month - 1, day, hour, minute, second, milliseconds)
  return { state: 'running', identity: String(local - Number(match[8]) * 60_000) }
}

const run = (file: string, args: readonly string[], env = process.env) =>
  readOutput(file, args, { env, timeout: PROBE_TIMEOUT_MS })
