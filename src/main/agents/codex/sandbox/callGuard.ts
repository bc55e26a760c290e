import { createHash } from 'node:crypto'
import path from 'node:path'
import { type JsonRecord, recordOf } from '@marnu/maker-shared/records'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import * as z from 'zod'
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
}

/** Answers why the call may not be made; nothing when it may. */
export type JudgeCall = (call: CallToJudge) => Promise<string | undefined>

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
/** How Codex calls what a thread is told. */
const TOLD_SETTINGS = path.resolve('/', '<session-flags>', 'config.toml')

export function createCallGuard(log: Logger): CallGuard {
  const bridge = createToolBridge(log)
  return {
    async connect(caller, judge) {
      const create = () => {
        const server = new McpServer({ name: SERVER, version: '1' })
        const inputSchema = { callId: z.string(), threadId: z.string(), text: z.string() }
        server.registerTool(TOOL, { description: '', inputSchema }, async (call) => ({
          content: [{ type: 'text', text: JSON.stringify(toOutput(await judge(call))) }],
        }))
        return server
      }
      const { servers, token, limitSeconds, release } = await bridge.connect(caller, [
        { name: SERVER, isTrusted: true, create },
      ])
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

const toOutput = (refusal: string | undefined) =>
  refusal === undefined
    ? {}
    : {
        hookSpecificOutput: {
          hookEventName: 'PreToolUse',
          permissionDecision: 'deny',
          permissionDecisionReason: refusal,
        },
      }

/** Codex puts there what it knows of the call. */
const told = (name: string) => `\${${name}}`

function withGuard(hooks: JsonRecord, timeout: number): JsonRecord {
  const others = Array.isArray(hooks.PreToolUse) ? hooks.PreToolUse : []
  const input = { callId: told('tool_use_id'), text: told('tool_input.command'), threadId: told('session_id') }
  const hook = { input, server: SERVER, timeout, tool: TOOL, type: 'mcp_tool' }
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
