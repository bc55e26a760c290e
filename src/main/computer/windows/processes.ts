import fs from 'node:fs/promises'
import path from 'node:path'
import { isRecord, parseJson, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { failureText, type RunProcess } from '../driver/process'
import { POSIX_SNAPSHOT_TIMEOUT_MS, WINDOWS_SNAPSHOT_TIMEOUT_MS } from '../limits'
import { ComputerDriverError } from '../types'
import type { ProcessRecord, ProcessSnapshot } from './types'

const WINDOWS_QUERY =
  'Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId,Name,ExecutablePath,CommandLine | ConvertTo-Json -Compress'

const NOTHING: ProcessSnapshot = { available: false, processes: new Map() }

interface SnapshotOptions {
  readonly run: RunProcess
  readonly platform: NodeJS.Platform
  readonly log: Pick<Logger, 'debug'>
}

/** The processes of this computer. Never fails: without them windows are known by their own words. */
export async function readProcessSnapshotUncached({ run, platform, log }: SnapshotOptions): Promise<ProcessSnapshot> {
  const isWindows = platform === 'win32'
  try {
    const result = isWindows
      ? await run('powershell.exe', ['-NoProfile', '-Command', WINDOWS_QUERY], WINDOWS_SNAPSHOT_TIMEOUT_MS)
      : await run('ps', ['-eo', 'pid=,ppid=,command='], POSIX_SNAPSHOT_TIMEOUT_MS)
    if (result.exitCode !== 0) {
      throw new ComputerDriverError(failureText(result, `process snapshot command exited ${result.exitCode}`))
    }
    const found = isWindows ? parseWindowsProcesses(result.stdout) : parsePosixProcesses(result.stdout)
    return { available: true, processes: new Map(found.map((one) => [one.pid, one])) }
  } catch (error) {
    log.debug('failed to read process snapshot for computer-use window enrichment', { error: errorText(error) })
    return NOTHING
  }
}

const isPid = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0

export function parsePosixProcesses(text: string): readonly ProcessRecord[] {
  return text.split('\n').flatMap((line) => {
    const [, pidText, parentText, command = ''] = /^\s*(\d+)\s+(\d+)\s+(\S.*)$/.exec(line) ?? []
    const pid = Number(pidText)
    const parent = Number(parentText)
    if (!isPid(pid)) return []
    const executable = executableOf(command)
    return [
      {
        pid,
        ...(isPid(parent) && { parent_pid: parent }),
        name: executable ? path.posix.basename(executable) : nameFromCommand(command),
        command,
        ...(executable && { executable }),
      },
    ]
  })
}

export function parseWindowsProcesses(text: string): readonly ProcessRecord[] {
  if (!text.trim()) return []
  const parsed = parseJson(text)
  if (typeof parsed !== 'object' || parsed === null) {
    throw new ComputerDriverError('PowerShell process snapshot returned invalid JSON')
  }
  return [parsed].flat().flatMap((entry): ProcessRecord[] => {
    if (!isRecord(entry) || !isPid(entry.ProcessId)) return []
    const command = textOf(entry.CommandLine)
    const executable = textOf(entry.ExecutablePath)
    return [
      {
        pid: entry.ProcessId,
        ...(isPid(entry.ParentProcessId) && { parent_pid: entry.ParentProcessId }),
        name: textOf(entry.Name) ?? nameFromCommand(command ?? ''),
        ...(command && { command }),
        ...(executable && { executable }),
      },
    ]
  })
}

/** Programs of macOS have blanks in their names: up to its last folder the path is one. */
function executableOf(command: string): string | undefined {
  if (!command.startsWith('/')) return undefined
  const bundled = /^\/.{0,1000}?\.app\/Contents\/MacOS\/[^/]*?(?= -|$)/.exec(command)?.[0]
  return bundled ?? command.split(' ', 1)[0]
}

function nameFromCommand(command: string): string {
  const [, quoted, plain = ''] = /^"([^"]*)"|^(\S*)/.exec(command) ?? []
  return path.win32.basename(quoted ?? plain)
}

/** Where a process works; nothing where the system doesn't tell. */
export const workingDirOf = async (pid: number): Promise<string | undefined> =>
  process.platform === 'linux' ? fs.readlink(`/proc/${pid}/cwd`).catch(() => undefined) : undefined
