import type { HookCallback, Options } from '@anthropic-ai/claude-agent-sdk'
import type { DeviceHosted } from '../../engine/types'
import { denyTool } from './toolGuards'

/** Claude Code's own tools that neither read nor change anything on this computer. */
const HARMLESS_TOOLS = [
  ...['Agent', 'AskUserQuestion', 'EnterPlanMode', 'ExitPlanMode', 'SendMessage'],
  ...['TaskStop', 'TodoWrite', 'ToolSearch', 'WebSearch'],
]

/**
 * What is other for a conversation of another computer. Of this one it gets the program, its login and its models: no tool
 * that acts here, no settings, hooks, servers, skills or instructions of whoever works here.
 */
export function hostedOptions({ note, servers, token, ownTools, limitSeconds }: DeviceHosted): Options {
  const headers = { authorization: `Bearer ${token}` }
  const timeout = limitSeconds * 1000
  return {
    tools: HARMLESS_TOOLS,
    toolAliases: Object.fromEntries(ownTools.names.map((name) => [name, `mcp__${ownTools.server}__${name}`])),
    mcpServers: Object.fromEntries(
      servers.map(({ name, url }) => {
        // The model would have to look for them first.
        const alwaysLoad = name === ownTools.server
        return [name, { type: 'http', url, headers, timeout, ...(alwaysLoad && { alwaysLoad }) }]
      }),
    ),
    strictMcpConfig: true,
    settingSources: [],
    additionalDirectories: [],
    enableFileCheckpointing: false,
    hooks: { SubagentStart: [{ hooks: [tellSubagent(note)] }] },
  }
}

/** They only read. Claude Code takes its own tools for changing files from them, and doesn't know those that stand for these. */
const READING_SUBAGENTS = ['Explore', 'Plan']

export const keepReading =
  ({ ownTools: { server } }: DeviceHosted): HookCallback =>
  async (call) => {
    if (call.hook_event_name !== 'PreToolUse' || !call.agent_id) return {}
    const isChange = [`mcp__${server}__Edit`, `mcp__${server}__Write`].includes(call.tool_name)
    const isReader = READING_SUBAGENTS.includes(call.agent_type ?? '')
    return isChange && isReader ? denyTool('You only read: say in your answer what should be changed.') : {}
  }

/** Subagents don't read what their agent was told at the beginning. */
const tellSubagent =
  (note: string): HookCallback =>
  async () => ({ hookSpecificOutput: { hookEventName: 'SubagentStart', additionalContext: note } })

export const HOSTED_ENVIRONMENT = {
  /** What is named with an "@" in a message would be read on this computer. */
  CLAUDE_CODE_DISABLE_ATTACHMENTS: '1',
  /** It would lie on this computer. */
  CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1',
  /** A longer answer of a tool would become a file of this computer. The tools keep to less by themselves. */
  MAX_MCP_OUTPUT_TOKENS: '250000',
}
