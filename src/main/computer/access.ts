import { isRecord, type JsonRecord, recordOf } from '@marnu/maker-shared/records'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import type { DriverSessions } from './driver/sessions'
import type { ReadDriverStatus } from './driver/status'
import { type ComputerAccess, type ComputerCaller, ComputerDriverError, type InputTarget } from './types'
import type { Win32Windows } from './windows/win32'

interface AccessOptions {
  readonly sessions: Pick<DriverSessions, 'call'>
  readonly readStatus: ReadDriverStatus
  readonly win32: Pick<Win32Windows, 'tryInstead'>
  /** The processes that show our own windows. */
  readonly ownPids: () => Promise<ReadonlySet<number>>
  readonly isSecureTarget: (target: InputTarget) => Promise<boolean>
  /** Has everything ready that the driver needs to work. */
  readonly prepareRuntimeBeforeUse: () => Promise<void>
  readonly isComputerUseEnabled: (caller: ComputerCaller) => Promise<boolean>
}

/** Tools by which agents would get past what the app allows them. */
const isHidden = (tool: string) =>
  /^(browser_|page$|run_script$|run_steps$|install_ffmpeg$|get_browser_state$)/.test(tool)

/** For one server of tools: what was not ready for it is tried anew by the next one. */
export function getComputerMcpDeps(options: AccessOptions): ComputerAccess {
  const { sessions, readStatus, win32, ownPids, isSecureTarget } = options
  let preparing: Promise<void> | undefined
  const prepare = () => {
    preparing ??= options.prepareRuntimeBeforeUse()
    return preparing
  }

  async function listOwn({ sessionId, signal }: ComputerCaller) {
    const own = await ownPids()
    const { structuredContent } = await sessions.call(sessionId, 'list_windows', {}, signal)
    return recordsIn(structuredContent?.windows).filter(({ pid }) => own.has(Number(pid)))
  }

  /** Neither by its process nor by its number. */
  async function refuseOwnWindow(args: JsonRecord, caller: ComputerCaller): Promise<void> {
    const target = recordOf(args.target)
    const pids = [args.pid, target.pid].filter((one) => one !== undefined)
    const windows = [args.window_id, target.window_id].filter((one) => one !== undefined)
    if (!pids.length && !windows.length) return
    const own = await ownPids()
    const isOwn =
      pids.some((pid) => own.has(Number(pid))) ||
      (windows.length > 0 &&
        (await listOwn(caller)).some(({ window_id }) => windows.some((asked) => asked === window_id)))
    if (isOwn) throw new ComputerDriverError('Agents do not reach the windows of Marnu.', 'OWN_WINDOW')
  }

  return {
    async getStatus() {
      await prepare()
      return readStatus()
    },
    async callTool(tool, args, caller) {
      if (!(await options.isComputerUseEnabled(caller))) {
        throw new ComputerDriverError('Computer Use is disabled in Settings.', 'COMPUTER_USE_DISABLED')
      }
      if (isHidden(tool)) throw new ComputerDriverError(`There is no tool ${tool}.`, 'UNKNOWN_TOOL')
      await prepare()
      const { sessionId, signal } = caller
      if (tool === 'list_windows' || tool === 'list_apps') {
        const result = await sessions
          .call(sessionId, tool, args, signal)
          .catch((error) => asResult(win32.tryInstead(tool, args, error)))
        return withoutOwn(result, await ownPids())
      }
      await refuseOwnWindow(args, caller)
      return sessions.call(sessionId, tool, args, signal)
    },
    isSecureTarget,
  }
}

const recordsIn = (list: unknown): readonly JsonRecord[] => (Array.isArray(list) ? list.filter(isRecord) : [])

async function asResult(listing: Promise<JsonRecord>): Promise<CallToolResult> {
  return { content: [], structuredContent: { ...(await listing) } }
}

/** The text beside the list would name them all the same. */
function withoutOwn(result: CallToolResult, own: ReadonlySet<number>): CallToolResult {
  if (result.isError) return result
  const { windows, apps, ...rest } = recordOf(result.structuredContent)
  const others = (list: unknown) => recordsIn(list).filter(({ pid }) => !own.has(Number(pid)))
  const listed = {
    ...(windows !== undefined && { windows: others(windows) }),
    ...(apps !== undefined && { apps: others(apps) }),
  }
  return { content: [], structuredContent: { ...rest, ...listed } }
}
