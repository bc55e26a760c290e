import { type JsonRecord, recordOf, recordsIn } from '@marnu/maker-shared/records'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import type { DriverSessions } from './driver/sessions'
import type { ReadDriverStatus } from './driver/status'
import type { ReadOwnPids } from './ownWindows'
import { type ComputerAccess, type ComputerCaller, ComputerDriverError, type InputTarget } from './types'
import type { Win32Windows } from './windows/win32'

export interface AccessOptions {
  readonly sessions: Pick<DriverSessions, 'call'>
  readonly readStatus: ReadDriverStatus
  readonly win32: Pick<Win32Windows, 'tryInstead'>
  /** The processes that show our own windows. */
  readonly ownPids: ReadOwnPids
  /** Whether what is typed there is a secret. */
  readonly isSecureTarget: (target: InputTarget) => Promise<boolean>
  /** Has everything ready that the driver needs to work. */
  readonly prepareRuntimeBeforeUse: () => Promise<void>
  readonly isComputerUseEnabled: (caller: ComputerCaller) => Promise<boolean>
  /** Acts when no person uses the mouse and the keyboard from afar. */
  readonly withAgentInput: <T>(
    act: (checkpoint: () => void) => Promise<T>,
    signal: AbortSignal | undefined,
  ) => Promise<T>
}

/** Tools by which agents would get past what the app allows them. */
const isHidden = (tool: string) =>
  /^(browser_|page$|run_script$|run_steps$|install_ffmpeg$|get_browser_state$)/.test(tool)

/** They change nothing in a window. All else can type there. */
const isLook = (tool: string) => /^(get_|list_|verify_state$|zoom$)/.test(tool)

/** For one server of tools: what was not ready for it is tried anew by the next one. */
export function getComputerMcpDeps(options: AccessOptions): ComputerAccess {
  const { sessions, readStatus, win32, ownPids, isSecureTarget } = options
  let preparing: Promise<void> | undefined
  const prepare = () => {
    preparing ??= options.prepareRuntimeBeforeUse()
    return preparing
  }

  async function listOwn({ sessionId, signal }: ComputerCaller) {
    const { structuredContent } = await sessions.call(sessionId, 'list_windows', {}, signal)
    const windows = recordsIn(structuredContent?.windows)
    const own = await ownPids(windows.map(({ pid }) => pid))
    return windows.filter(({ pid }) => own.has(Number(pid)))
  }

  const pidsIn = (args: JsonRecord) => [args.pid, recordOf(args.target).pid].filter((one) => one !== undefined)

  /** Neither by its process nor by its number. */
  async function refuseOwnWindow(args: JsonRecord, caller: ComputerCaller): Promise<void> {
    const target = recordOf(args.target)
    const pids = pidsIn(args)
    const windows = [args.window_id, target.window_id].filter((one) => one !== undefined)
    if (!pids.length && !windows.length) return
    const own = await ownPids(pids)
    const isOwn =
      pids.some((pid) => own.has(Number(pid))) ||
      (windows.length > 0 &&
        (await listOwn(caller)).some(({ window_id }) => windows.some((asked) => asked === window_id)))
    if (isOwn) throw new ComputerDriverError('Agents do not reach the windows of Marnu.', 'OWN_WINDOW')
  }

  async function refuseSecret(args: JsonRecord): Promise<void> {
    for (const pid of pidsIn(args)) {
      if (!(await isSecureTarget({ pid: Number(pid) }))) continue
      throw new ComputerDriverError('A password is typed there. Ask the user to type it.', 'SECURE_INPUT')
    }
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
        return withoutOwn(result, ownPids)
      }
      await refuseOwnWindow(args, caller)
      if (isLook(tool)) return sessions.call(sessionId, tool, args, signal)
      await refuseSecret(args)
      return options.withAgentInput((checkpoint) => sessions.call(sessionId, tool, args, signal, checkpoint), signal)
    },
  }
}

async function asResult(listing: Promise<JsonRecord>): Promise<CallToolResult> {
  return { content: [], structuredContent: { ...(await listing) } }
}

/** The text beside the list would name them all the same. */
async function withoutOwn(result: CallToolResult, ownPids: ReadOwnPids): Promise<CallToolResult> {
  if (result.isError) return result
  const { windows, apps, ...rest } = recordOf(result.structuredContent)
  const own = await ownPids(recordsIn(windows).map(({ pid }) => pid))
  const others = (list: unknown) => recordsIn(list).filter(({ pid }) => !own.has(Number(pid)))
  const listed = {
    ...(windows !== undefined && { windows: others(windows) }),
    ...(apps !== undefined && { apps: others(apps) }),
  }
  return { content: [], structuredContent: { ...rest, ...listed } }
}
