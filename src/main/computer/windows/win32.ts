import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { failureText, type RunProcess } from '../driver/process'
import { FALLBACK_TIMEOUT_MS } from '../limits'
import { ComputerDriverError } from '../types'
import { enrichWindows } from './enrich'
import { filterEnrichedWindows, type WindowFilter } from './filter'
import { parseWindowsProcesses } from './processes'
import type { ListedWindow, ProcessSnapshot, WindowListing } from './types'

const SOURCE = 'win32-enum-windows'
/** What such a listing can't say: nothing in these windows can be read. */
const DEGRADED = { source: SOURCE, degraded: true, accessibility_unavailable: true } as const

interface Win32Options {
  readonly run: RunProcess
  readonly platform: NodeJS.Platform
  /** The script that lists the windows. */
  readonly readScript: () => Promise<string>
  /** With the command lines, which take longer. */
  readonly readProcesses: () => Promise<ProcessSnapshot>
  readonly log: Pick<Logger, 'warn'>
}

export type Win32Windows = ReturnType<typeof createWin32Windows>

/** The windows as Windows itself lists them, for when the driver doesn't answer in time. */
export function createWin32Windows({ run, platform, readScript, readProcesses, log }: Win32Options) {
  async function readSnapshot(): Promise<{ windows: readonly ListedWindow[]; snapshot: ProcessSnapshot }> {
    if (platform !== 'win32') throw new ComputerDriverError('Win32 fallback is only available on Windows')
    const args = ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-Command', await readScript()]
    const result = await run('powershell.exe', args, FALLBACK_TIMEOUT_MS)
    if (result.exitCode !== 0) {
      throw new ComputerDriverError(failureText(result, `PowerShell Win32 fallback exited ${result.exitCode}`))
    }
    return parseSnapshot(result.stdout)
  }

  async function listWindows(filter: WindowFilter): Promise<WindowListing> {
    const { windows, snapshot } = await readSnapshot()
    // Only command lines tell which project a program works in.
    const needsCommands = Boolean(textOf(filter.workspace_root) ?? textOf(filter.query))
    const full = needsCommands ? await readProcesses() : snapshot
    const enriched = await enrichWindows(windows, full.available ? full : snapshot, async () => undefined)
    return {
      ok: true,
      ...DEGRADED,
      windows: filterEnrichedWindows(enriched, filter, { applyDriverSideFilters: true }),
    }
  }

  async function listApps(): Promise<JsonRecord> {
    const { windows, snapshot } = await readSnapshot()
    const running = [...snapshot.processes.values()].flatMap(({ pid, name, executable }) => {
      const own = windows.filter((window) => window.pid === pid)
      if (!own.length) return []
      const shown = name || `pid:${pid}`
      return [
        {
          pid,
          name: shown,
          app_name: shown,
          process_name: name,
          executable,
          is_running: true,
          running_windows_only: true,
          installed_app_metadata_unavailable: true,
          source: SOURCE,
          accessibility_unavailable: true,
          window_count: own.length,
          windows: own.map(({ pid: _, ...window }) => window),
        },
      ]
    })
    return { ok: true, ...DEGRADED, running_apps_only: true, installed_app_metadata_unavailable: true, apps: running }
  }

  const fallbacks: Readonly<Record<string, (args: WindowFilter) => Promise<JsonRecord>>> = {
    list_windows: listWindows,
    list_apps: listApps,
  }

  return {
    listWindows,
    listApps,
    /** In place of what the driver has failed to list; its own error where that says more. */
    async tryInstead(tool: string, args: WindowFilter, error: unknown): Promise<JsonRecord> {
      const list = fallbacks[tool]
      if (!list || !shouldUseWindowsWin32FallbackAfterError(tool, error, platform)) throw error
      try {
        return await list(args)
      } catch (failure) {
        const told = { tool, cause: errorText(error), error: errorText(failure) }
        log.warn('Win32 degraded computer-use fallback failed', told)
        throw error
      }
    },
  }
}

/** What says that the driver is gone, or not allowed to: another list would only hide it. */
const OTHER_FAILURES = [
  'stale driver session',
  'transport closed',
  'transport error',
  'read econnreset',
  'write epipe',
  'connection closed',
  'stream closed',
  'session ended',
  'permission denied',
  'access denied',
  'unauthorized',
  'forbidden',
]

/** The words of the driver's own limit, and of the connection to it. */
const TOO_LATE = ['timed out after', 'request timed out']

export function shouldUseWindowsWin32FallbackAfterError(
  tool: string,
  error: unknown,
  platform = process.platform,
): boolean {
  if (platform !== 'win32' || (tool !== 'list_windows' && tool !== 'list_apps')) return false
  const text = errorText(error).toLowerCase()
  return TOO_LATE.some((words) => text.includes(words)) && !OTHER_FAILURES.some((words) => text.includes(words))
}

function parseSnapshot(output: string): { windows: readonly ListedWindow[]; snapshot: ProcessSnapshot } {
  const answer = parseJsonRecord(output)
  if (!answer) throw new ComputerDriverError('PowerShell Win32 fallback returned invalid JSON')
  const windows = [answer.windows].flat().flatMap((one) => {
    if (!isRecord(one)) return []
    const { hwnd, pid, title, x, y, width, height, minimized } = one
    const bounds = { x, y, width, height }
    return [{ window_id: hwnd, hwnd, title, bounds, is_on_screen: minimized !== true, pid, ...DEGRADED }]
  })
  const found = parseWindowsProcesses(JSON.stringify(answer.processes ?? []))
  return { windows, snapshot: { available: true, processes: new Map(found.map((one) => [one.pid, one])) } }
}
