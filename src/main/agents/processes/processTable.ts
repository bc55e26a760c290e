/*
 * Asks the system's own tool, ps or PowerShell, for all processes and turns its text into rows,
 * with an index from each parent id to the ids of its children. The blocking and the non-blocking
 * way share arguments, limits and parsers, so their tables have the same shape. A line that a
 * parser can't read is dropped silently, whereas a failed run throws or rejects. Only the Windows
 * scanner keeps anything between calls: the time before which it won't ask again.
 */
import { execFileSync } from 'node:child_process'
import { askProgram, type ShortProgram } from '../../foundation/shortPrograms'

/** One process of the operating system. */
export interface OsProcessRow {
  readonly pid: number
  /**
   * Need not have a row: the parent may have ended already.
   */
  readonly ppid: number
  /** Not on Windows. */
  readonly state?: string
  /**
   * In small letters on every platform, so whatever is looked for in it has to be lowered first.
   */
  readonly cmdLineLower: string
  readonly memoryKb: number
  /** Not on Windows. */
  readonly cpuPercent?: number
  /** Windows only. */
  readonly cpuTimeMs?: number
  /** Together with the id it tells a process from a later one that was given the same id. */
  readonly startIdentity?: string
}

export interface OsProcessTable {
  readonly rows: readonly OsProcessRow[]
  /**
   * Has an entry only for ids with children, so a process without any gives undefined and not an
   * empty list.
   */
  readonly childrenByParent: ReadonlyMap<number, readonly number[]>
}

const MAX_OUTPUT = 8 * 1024 * 1024
const WINDOWS_TIMEOUT_MS = 10_000
const POSIX_TIMEOUT_MS = 5000
const POSIX_COLUMNS = ['pid', 'ppid', 'state', 'pcpu', 'rss', 'lstart', 'command']
/**
 * The empty title after = leaves out the header line, and -ww keeps long command lines whole. The
 * columns stand in the order of the groups in parsePosixProcessTable, so change both together.
 */
const POSIX_ARGS = ['-A', '-ww', ...POSIX_COLUMNS.flatMap((name) => ['-o', `${name}=`])]
/**
 * The command line goes last because it may hold bars itself, and its line breaks become blanks
 * because the parser takes each line for one process.
 */
const WINDOWS_SCRIPT = [
  'Get-CimInstance Win32_Process | ForEach-Object {',
  '$line = ("" + $_.CommandLine) -replace "[\\r\\n]", " ";',
  '$started = if ($_.CreationDate) { $_.CreationDate.ToUniversalTime().Ticks } else { "" };',
  '"$($_.ProcessId)|$($_.ParentProcessId)|$($_.WorkingSetSize)|$([uint64]$_.KernelModeTime + [uint64]$_.UserModeTime)|$started|$line" }',
].join(' ')
const WINDOWS_ARGS = ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_SCRIPT]

/** Every process of this computer. Blocks while the system's own tool runs, and throws when that fails. */
export function scanOsProcessesSync(): OsProcessTable {
  const options = { encoding: 'utf8', maxBuffer: MAX_OUTPUT, windowsHide: true } as const
  if (process.platform === 'win32') {
    const text = execFileSync('powershell.exe', WINDOWS_ARGS, { ...options, timeout: WINDOWS_TIMEOUT_MS })
    return toProcessTable(parseWindowsProcessTable(text))
  }
  return toProcessTable(
    parsePosixProcessTable(
      execFileSync('ps', POSIX_ARGS, { ...options, env: posixEnvironment(), timeout: POSIX_TIMEOUT_MS }),
    ),
  )
}

/** The same without blocking. */
export const scanOsProcesses: () => Promise<OsProcessTable> =
  process.platform === 'win32'
    ? createWindowsProcessScanner()
    : async () =>
        toProcessTable(
          parsePosixProcessTable(
            await run({ file: 'ps', args: POSIX_ARGS, env: posixEnvironment(), timeoutMs: POSIX_TIMEOUT_MS }),
          ),
        )

/** The start time is written in the language of the environment. */
const posixEnvironment = () => ({ ...process.env, LC_ALL: 'C' })

const WINDOWS_FAILURE_BACKOFF_MS = 30_000

export interface WindowsProcessScannerOptions {
  readonly list?: () => Promise<string>
  readonly now?: () => number
  readonly failureBackoffMs?: number
}

/** Doesn't block. After a failure it answers empty tables for a while instead of trying again. */
export function createWindowsProcessScanner({
  list = listWindowsProcesses,
  now = Date.now,
  failureBackoffMs = WINDOWS_FAILURE_BACKOFF_MS,
}: WindowsProcessScannerOptions = {}): () => Promise<OsProcessTable> {
  let notBefore = Number.NEGATIVE_INFINITY
  return async () => {
    // Empty rows here mean that nobody asked, not that nothing runs.
    if (now() < notBefore) return toProcessTable([])
    try {
      return toProcessTable(parseWindowsProcessTable(await list()))
    } catch (error) {
      // Read anew after the failure, so a list that hung for its whole timeout doesn't use up the
      // pause. The caller still gets the error.
      notBefore = now() + failureBackoffMs
      throw error
    }
  }
}

const listWindowsProcesses = () => run({ file: 'powershell.exe', args: WINDOWS_ARGS, timeoutMs: WINDOWS_TIMEOUT_MS })

async function run(program: ShortProgram): Promise<string> {
  const { stdout, failure } = await askProgram.call({ ...program, maxOutputBytes: MAX_OUTPUT })
  if (failure) throw new Error(failure.text)
  return stdout
}

export function toProcessTable(rows: readonly OsProcessRow[]): OsProcessTable {
  const childrenByParent = new Map<number, number[]>()
  for (const { pid, ppid } of rows) {
    const siblings = childrenByParent.get(ppid)
    if (siblings) siblings.push(pid)
    else childrenByParent.set(ppid, [pid])
  }
  return { rows, childrenByParent }
}

function parsePosixProcessTable(text: string): OsProcessRow[] {
  // The start time holds blanks: "Thu Dec 31 06:25:04 2026".
  const row = /^\s*(\d+)\s+(\d+)\s+(\S+)\s+(\S+)\s+(\S+)\s+(\w+\s+\w+\s+\w+\s+[\d:]+\s+\d+)\s+(.*)$/
  return text.split('\n').flatMap((line) => {
    const [found, pid, ppid, state = '', cpu, memory, start = '', command = ''] = row.exec(line) ?? []
    if (found === undefined) return []
    return {
      pid: Number(pid),
      ppid: Number(ppid),
      state,
      cpuPercent: Number(cpu) || 0,
      memoryKb: Number(memory) || 0,
      startIdentity: start.replace(/\s+/g, ' '),
      cmdLineLower: command.trim().toLowerCase(),
    }
  })
}

export function parseWindowsProcessTable(text: string): OsProcessRow[] {
  return text.split('\n').flatMap((line) => {
    const [pid = '', ppid = '', memory, cpu = '', started, ...command] = line.trim().split('|')
    // A sixth field must be there but may be empty: a process whose command line can't be read is
    // kept.
    if (!command.length || !/^\d+$/.test(pid) || !/^\d+$/.test(ppid)) return []
    // Memory comes in bytes and CPU time in steps of 100 ns: 1048576 gives 1024 KB and 123456
    // gives 12.3456 ms.
    return {
      pid: Number(pid),
      ppid: Number(ppid),
      memoryKb: Math.round((Number(memory) || 0) / 1024),
      ...(/^\d+$/.test(cpu) && { cpuTimeMs: Number(cpu) / 10_000 }),
      ...(started?.trim() && { startIdentity: started.trim() }),
      cmdLineLower: command.join('|').toLowerCase(),
    }
  })
}
