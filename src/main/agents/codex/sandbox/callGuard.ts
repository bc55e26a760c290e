import { createHash } from 'node:crypto'
import path from 'node:path'
import { type JsonRecord, recordOf } from '@marnu/maker-shared/records'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import * as z from 'zod'
import { timeLimit } from '../../../foundation/timeLimit'
import type { Logger } from '../../../foundation/types'
import { createToolBridge } from '../../../tools/bridge'
import type { ToolCaller } from '../../../tools/framework'

// Codex asks for nothing that its sandbox lets through, and what its sandbox keeps to itself nobody can allow any more: with
// a single file denied, a command that the user has allowed still finds neither the file nor the network. So Codex asks the
// app before each command, by a hook that calls a tool which no model sees.

/** What Codex is about to run. */
export interface CallToJudge {
  readonly callId: string
  /** Of the agent, or of a subagent. */
  readonly threadId: string
  /** A command, or a patch. */
  readonly text: string
  /** In which it is run. */
  readonly cwd: string
}

export interface CallVerdict {
  /** Why the call may not be made. Missing: it may. */
  readonly refusal?: string
  /** What the model should know when it may. */
  readonly advice?: string
}

/** Once the signal aborts, nobody waits for a yes any more. */
export type JudgeCall = (call: CallToJudge, signal: AbortSignal) => Promise<CallVerdict>

export interface GuardConnection {
  readonly servers: JsonRecord
  /** These hooks, with the one that asks the app. */
  addTo(hooks: unknown): JsonRecord
  release(): void
}

export interface CallGuard {
  connect(caller: ToolCaller, judge: JudgeCall): Promise<GuardConnection>
  dispose(): Promise<void>
}

const SERVER = 'marnu_guard'
const TOOL = 'judge'
/** By these names Codex knows commands and changes of files. */
const MATCHER = 'Bash|apply_patch'
const FROM_EVERYWHERE = ['direct', 'deferred', 'code_mode']
/** Of the time that Codex waits for an answer: after this part of it, no answer is a no. */
const ANSWERED_WITHIN = 0.9
/** How Codex calls what a thread is told. */
const TOLD_SETTINGS = path.resolve('/', '<session-flags>', 'config.toml')

export function createCallGuard(log: Logger, maxSeconds = Number.POSITIVE_INFINITY): CallGuard {
  const bridge = createToolBridge(log)
  return {
    async connect(caller, judge) {
      const create = () => {
        const server = new McpServer({ name: SERVER, version: '1' })
        const inputSchema = { callId: z.string(), threadId: z.string(), text: z.string(), cwd: z.string() }
        server.registerTool(TOOL, { description: '', inputSchema }, async (call) => {
          const verdict = await judge(call, timeLimit(limitSeconds * ANSWERED_WITHIN * 1000))
          return { content: [{ type: 'text', text: JSON.stringify(toOutput(verdict)) }] }
        })
        return server
      }
      const { servers, token, release, ...connection } = await bridge.connect(caller, [
        { name: SERVER, isTrusted: true, create },
      ])
      const limitSeconds = Math.min(connection.limitSeconds, maxSeconds)
      return {
        servers: Object.fromEntries(
          servers.map(({ name, url }) => [
            name,
            {
              url,
              http_headers: { authorization: `Bearer ${token}` },
              required: true,
              tool_timeout_sec: limitSeconds,
              default_tools_approval_mode: 'approve',
              omit_tools_from: FROM_EVERYWHERE,
            },
          ]),
        ),
        addTo: (hooks) => withGuard(recordOf(hooks), limitSeconds),
        release,
      }
    },
    dispose: bridge.dispose,
  }
}

const toOutput = ({ refusal, advice }: CallVerdict) => ({
  hookSpecificOutput: {
    hookEventName: 'PreToolUse',
    ...(refusal !== undefined && { permissionDecision: 'deny', permissionDecisionReason: refusal }),
    ...(advice !== undefined && { additionalContext: advice }),
  },
})

/** Codex puts there what it knows of the call. */
const told = (name: string) => `\${${name}}`

function withGuard(hooks: JsonRecord, timeout: number): JsonRecord {
  const others = Array.isArray(hooks.PreToolUse) ? hooks.PreToolUse : []
  const input = {
    callId: told('tool_use_id'),
    cwd: told('cwd'),
    text: told('tool_input.command'),
    threadId: told('session_id'),
  }
  // By itself Codex runs what no hook has judged in time, or without a fault.
  const hook = { input, onFailure: 'block', server: SERVER, timeout, tool: TOOL, type: 'mcp_tool' }
  const group = { hooks: [hook], matcher: MATCHER }
  const key = `${TOLD_SETTINGS}:pre_tool_use:${others.length}:0`
  return {
    ...hooks,
    PreToolUse: [...others, group],
    state: { ...recordOf(hooks.state), [key]: { trusted_hash: markOf({ event_name: 'pre_tool_use', ...group }) } },
  }
}

/** By this Codex knows a hook that somebody has looked at. The names stand in the order of the alphabet. */
const markOf = (hook: JsonRecord) => `sha256:${createHash('sha256').update(JSON.stringify(hook)).digest('hex')}`
