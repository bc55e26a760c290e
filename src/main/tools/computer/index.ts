/*
 * Registers the tools of COMPUTER_TOOLS on an MCP server made for one caller and carries their
 * calls to the driver. A call goes through run: admission and argument clean-up first, then, for a
 * tool that acts, the user's consent and a place in the session's queue, then the driver, and last
 * the JSON answer. Snapshots, the queue and the map of recordings are shared by all calls, whereas
 * createCalls builds fresh helpers for each. A recording has to be ended, by stop_recording or
 * closeSession, for the full pass over typed secrets.
 */
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import type { Computer } from '../../computer'
import type { ComputerAccess } from '../../computer/types'
import { errorCode, errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import {
  admitToOwnThings,
  type ConsentDeps,
  createToolConsent,
  logToolResultErrorCode,
  resolvePathInsideRoot,
  type ToolCaller,
  type ToolResult,
  type ToolServer,
} from '../framework'
import { compatibilityAliasConflictError, normalizeCompatibilityArgs } from './aliases'
import { exactInstalledAppBundle, exactRunningApp, usefulApps } from './apps'
import { computerResultOutcome, readDriverResult } from './outcome'
import { blankSecrets, type RecordedAction, readTrajectory } from './recording'
import { createRecovery } from './recovery'
import { replay } from './replay'
import { WindowSnapshots } from './snapshots'
import { COMPUTER_TOOLS, type ComputerTool, type ComputerToolName } from './toolTable'
import type { CallDriver } from './types'
import { type CallAnswer, createWindowCalls } from './windowCalls'

export interface ComputerToolsOptions {
  readonly computer: () => Promise<Pick<Computer, 'access' | 'describeWindows' | 'endSession'>>
  readonly consent: ConsentDeps
}

export interface ComputerTools {
  readonly server: ToolServer
  /** The agent's process has ended. `isRenewed`: its next one goes on with the conversation. */
  closeSession(sessionId: string, how: { readonly isRenewed: boolean }): Promise<void>
}

const NAME = 'marnu_computer'
const LAUNCH_WAIT_MS = 5_000
const LAUNCH_POLL_MS = 250
const MAX_COMMAND_CHARS = 300
/** A call writes down one or two. */
const LATEST_STEPS = 3
/** What was asked for made no sense, so nothing in the window has changed. */
const MISUSES = [
  'invalid_arguments',
  'screenshot_context_missing',
  'COMPUTER_USE_DISABLED',
  'OWN_WINDOW',
  'SECURE_INPUT',
  'NO_DRIVER',
  'REQUEST_CANCELLED',
]
/** They speak of tools that agents don't have. */
const HIDDEN_ADVICE = /run_steps|run_script|delivery_mode|browser_/

/** The tools by which agents use other programs. Looking is free; what acts follows the session's rights. */
export function createComputerTools({ computer, consent: deps }: ComputerToolsOptions): ComputerTools {
  const logger = createLogger('tools/computer')
  const askToAct = createToolConsent(deps)
  const snapshots = new WindowSnapshots()
  const inOrder = createKeyedQueue()
  /** Where a conversation writes down what it does. */
  const recordings = new Map<string, string>()

  // Takes the folder out of the map before the slow part, so a second end of the same session
  // finds nothing and returns. Called without a step count, blankSecrets goes over the recording
  // from its start, up to its own limit, not just the latest steps.
  async function endRecording(sessionId: string): Promise<void> {
    const folder = recordings.get(sessionId)
    recordings.delete(sessionId)
    if (folder) await blankSecrets(folder)
  }

  function createCalls(
    access: ComputerAccess,
    caller: ToolCaller & { readonly sessionId: string },
    signal: AbortSignal,
  ) {
    const { sessionId, workingDir } = caller
    const call: CallDriver = (tool, args) => access.callTool(tool, args, { sessionId, workingDir, signal })
    const windows = createWindowCalls(call, snapshots, sessionId)
    const folderOf = ({ dir }: JsonRecord) => resolvePathInsideRoot(workingDir, dir)
    let recorded: Promise<readonly RecordedAction[]> | undefined
    /** Read once: what is repeated is what the user has seen. */
    const readRecorded = (args: JsonRecord) => {
      // Keeps the promise, not its result, so describeAct and run share one read of the folder. It
      // lasts for this one call, as createCalls runs anew for the next; a read that failed stays
      // failed until then.
      recorded ??= folderOf(args).then((folder) => readTrajectory(folder, signal))
      return recorded
    }

    async function listWindows({ pid, on_screen_only, ...filter }: JsonRecord): Promise<CallAnswer> {
      const driverSide = { ...(pid !== undefined && { pid }), ...(on_screen_only !== undefined && { on_screen_only }) }
      const data = readDriverResult(await call('list_windows', driverSide))
      if (data.isError) return { data }
      const listing = await (await computer()).describeWindows(data, filter)
      const shortened = listing.windows.map(({ process, ...window }) => ({
        ...window,
        ...(process && { process: { ...process, command: process.command?.slice(0, MAX_COMMAND_CHARS) } }),
      }))
      return { data: { ...listing, windows: shortened } }
    }

    async function launch(args: JsonRecord): Promise<CallAnswer> {
      const wanted = String(args.name)
      const isMac = process.platform === 'darwin'
      const bundle = exactInstalledAppBundle(wanted, readDriverResult(await call('list_apps', {})))
      const which = bundle && isMac ? { bundle_id: bundle } : { name: wanted }
      const opened = openedBy(args, workingDir)
      // Elsewhere the driver gives addresses to whatever the system opens them with, and forgets the program.
      const what = opened.length > 0 && { [isMac ? 'urls' : 'additional_arguments']: opened }
      const answer = await windows.act('launch_app', { ...which, ...what })
      const { windows: shown } = answer.data
      const isShown = Array.isArray(shown) && shown.length > 0
      if (isShown || !computerResultOutcome('launch_app', answer.data).ok) return answer
      // Looks at once, then sleeps 250 ms after each miss, so 5,000 ms allow about 20 looks, fewer
      // when the listing itself is slow. A program that is found lays its fields over those of the
      // launch answer; if the time runs out, the launch answer goes back as it was, still a
      // success.
      for (const until = Date.now() + LAUNCH_WAIT_MS; Date.now() < until; await sleep(LAUNCH_POLL_MS)) {
        const running = exactRunningApp(wanted, (await listWindows({})).data)
        if (running) return { data: { ...answer.data, ...running } }
      }
      return answer
    }

    /** What is more than the driver's own tool of this name. */
    const special: { readonly [Name in ComputerToolName]?: (args: JsonRecord) => Promise<CallAnswer> } = {
      list_windows: listWindows,
      async list_apps() {
        const data = readDriverResult(await call('list_apps', {}))
        return { data: data.isError ? data : { apps: usefulApps(data) } }
      },
      get_window_state: windows.look,
      type_text: windows.type,
      launch_app: launch,
      async start_recording(args) {
        const folder = await folderOf(args)
        // The map holds one folder for a session, so the earlier recording is finished before set
        // can replace its entry; otherwise that folder would miss its full pass of blankSecrets.
        // The new folder is noted only once the driver has accepted the start.
        await endRecording(sessionId)
        const answer = await windows.act('start_recording', { output_dir: folder, record_video: false })
        if (!answer.data.isError) recordings.set(sessionId, folder)
        return answer
      },
      async stop_recording() {
        const answer = await windows.act('stop_recording', {})
        // Comes after the stop, so that what the driver wrote down until then is covered too. With
        // the entry gone, run finds no recording for this call and skips its own shorter pass.
        await endRecording(sessionId)
        return answer
      },
      async replay_trajectory(args) {
        const actions = await readRecorded(args)
        // If from_step is 'turn-3' and that is the third action, the index is 2 and the first two
        // are left out. With no from_step, or one that isn't among the actions, findIndex gives
        // -1; Math.max makes it 0, so the replay starts at the beginning, where slice(-1) would
        // have kept just the last action.
        const from = actions.findIndex(({ step }) => step === args.from_step)
        return { data: await replay(actions.slice(Math.max(from, 0)), args, windows, signal) }
      },
    }

    /** What the user reads before he allows it. */
    async function describeAct(tool: ComputerToolName, args: JsonRecord) {
      const toolName = `computer_${tool}`
      const { program, shown } = await windows.describe(args)
      if (tool === 'replay_trajectory') {
        const actions = await readRecorded(args)
        const steps = actions.map((action) => `${action.tool} ${JSON.stringify(action.args)}`)
        return { toolName, input: { ...shown, steps }, rules: [] }
      }
      const opened = openedBy(args, workingDir)
      // Who has allowed a program hasn't allowed every page in it.
      if (opened.length) return { toolName, input: { ...shown, urls: opened }, rules: [] }
      // Ties the rule to a program: launching 'Notes' gives ruleContent 'Notes', while other acts
      // use the program that windows.describe found. With no scope the rule carries just the
      // tool's name.
      const scope = tool === 'launch_app' ? String(args.name) : program
      return { toolName, input: shown, rules: [{ toolName, ...(scope && { ruleContent: scope }) }] }
    }

    return {
      describeAct,
      run: (tool: ComputerToolName, args: JsonRecord) => special[tool]?.(args) ?? windows.act(tool, args),
      recovery: createRecovery(call, snapshots, sessionId),
    }
  }

  async function run(
    tool: ComputerToolName,
    asked: JsonRecord,
    caller: ToolCaller,
    signal: AbortSignal,
    access: ComputerAccess,
  ) {
    const admitted = admitToOwnThings(caller, deps.rightsOf)
    if (!admitted.ok) return failure(admitted.errorCode, admitted.message)
    const { acts, inputShape }: ComputerTool = COMPUTER_TOOLS[tool]
    const { args, conflict } = normalizeCompatibilityArgs(tool, asked)
    if (conflict) return compatibilityAliasConflictError(tool, inputShape, conflict)
    const { sessionId } = admitted
    const calls = createCalls(access, { ...caller, sessionId }, signal)
    try {
      // Consent is awaited outside the queue, so an open question doesn't hold back the session's
      // other acts. The description is built in a callback from args whose aliases are already
      // settled, and calls.run later gets the same args.
      const refusal = acts && (await askToAct(caller, () => calls.describeAct(tool, args), signal))
      if (refusal) return failure(refusal.code, refusal.message)
      const work = () => calls.run(tool, args)
      // Typing looks at the window afterwards, by which all things there get other names.
      const { data, pictures = [] } = await (acts ? inOrder(sessionId, work) : work())
      // Looked up after the work, since start_recording and stop_recording change the map while
      // they run. The pass is awaited, so the latest steps have been gone over before the agent
      // gets its answer.
      const recording = acts && recordings.get(sessionId)
      // The end of the recording may never come.
      if (recording) await blankSecrets(recording, LATEST_STEPS)
      const { ok, errorCode: code = '', outcome } = computerResultOutcome(tool, data)
      const told = { ...tidied(data), ...(outcome && { outcome }) }
      if (ok) return answerOf({ ok, data: told }, pictures)
      // A check that ran but didn't hold needs no recovery: verify_state with status 'unsatisfied'
      // and no isError ends as POSTCONDITION_NOT_SATISFIED and goes straight to the answer. One
      // whose driver call failed has isError and does go through recover.
      const mayHelp = !MISUSES.includes(code) && (tool !== 'verify_state' || data.isError === true)
      const recovered = mayHelp ? await recover(tool, args, calls.recovery) : undefined
      return answerOf({ ok, errorCode: code, data: { ...told, ...recovered } }, pictures)
    } catch (error) {
      const code = errorCode(error) ?? 'COMPUTER_DRIVER_ERROR'
      // An error without a code of its own becomes COMPUTER_DRIVER_ERROR, which is not among the
      // misuses, so it leads to a rediscover too. A cancelled call skips that, as further driver
      // calls would carry the same aborted signal.
      const isLost = !signal.aborted && !MISUSES.includes(code)
      const recovered = isLost ? await calls.recovery.rediscover(args) : undefined
      return failure(code, errorText(error), { ...recovered, outcome: { status: 'failed', next_step: 'fresh_state' } })
    }
  }

  const server: ToolServer = {
    name: NAME,
    isTrusted: true,
    groups: ['computer'],
    async create(caller) {
      const access = (await computer()).access()
      const made = new McpServer({ name: NAME, version: '1.0.0' })
      for (const [name, { description, inputShape }] of Object.entries(COMPUTER_TOOLS)) {
        const tool = name as ComputerToolName
        const handle = async (args: JsonRecord, { signal }: { readonly signal: AbortSignal }) => {
          const result = await run(tool, args, caller, signal, access)
          logToolResultErrorCode({ logger, server: NAME, tool, result, sessionId: caller.sessionId })
          return result
        }
        made.registerTool(name, { description, inputSchema: inputShape }, handle as never)
      }
      return made
    },
  }
  return {
    server,
    async closeSession(sessionId, { isRenewed }) {
      // A recording ends with the driver.
      if (isRenewed && recordings.has(sessionId)) return
      // The driver's session goes first: the recording ends with it, and the pass over the folder
      // then covers the last steps too. A renewed session without a recording also comes this far
      // and loses its snapshots.
      await (await computer()).endSession(sessionId)
      snapshots.forget(sessionId)
      await endRecording(sessionId)
    },
  }
}

/** Addresses, and files by their whole paths: so none of them is an option of the program. */
const openedBy = ({ urls }: JsonRecord, workingDir: string): readonly string[] =>
  (Array.isArray(urls) ? urls : []).map(String).map((one) => {
    // 'https:' and 'mailto:' addresses begin with a scheme and stay as they are, as does a drive
    // path like 'C:\a.txt', since one letter before the colon is enough. With /work as the working
    // folder, 'a.txt' becomes '/work/a.txt' and '-x' becomes '/work/-x'.
    return /^[a-z][a-z\d+.-]*:/i.test(one) ? one : path.resolve(workingDir, one)
  })

/** A look that failed may mean a window that is gone; after an act the agent has to see what it has done. */
async function recover(tool: ComputerToolName, args: JsonRecord, recovery: ReturnType<typeof createRecovery>) {
  if (args.window_id === undefined || tool === 'replay_trajectory') return undefined
  if (tool === 'get_window_state' || tool === 'zoom') return recovery.rediscover(args)
  return { fresh_state: await recovery.readFreshState(args) }
}

/** Without what leads agents to tools that they don't have. */
function tidied({
  isError: _,
  escalation: __,
  suggestion: ___,
  next_call: ____,
  hint,
  ...data
}: JsonRecord): JsonRecord {
  // One forbidden word drops the hint as a whole, not just the word.
  const advice = textOf(hint)
  return { ...data, ...(advice && !HIDDEN_ADVICE.test(advice) && { hint: advice }) }
}

/**
 * The error flag follows from ok alone, which is why tidied can drop the driver's isError. The
 * JSON text comes first, then the pictures.
 */
function answerOf(payload: JsonRecord, pictures: CallAnswer['pictures'] = []): ToolResult {
  const content = [{ type: 'text' as const, text: JSON.stringify(payload) }, ...pictures]
  return { content, ...(payload.ok === false && { isError: true }) }
}

const failure = (code: string, message: string, fields: JsonRecord = {}): ToolResult =>
  answerOf({ ok: false, errorCode: code, data: { message, ...fields } })
