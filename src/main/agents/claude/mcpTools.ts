import type { McpServerStatus } from '@anthropic-ai/claude-agent-sdk'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { McpToolApprovalPolicy, McpToolPolicy } from './permissions'

const POLICIES: readonly unknown[] = ['auto-approve', 'prompt', 'prompt-each-time']

/** What the policy says of a call of an MCP tool. A broken policy asks each time. */
export function readMcpPolicy(
  policy: McpToolApprovalPolicy | undefined,
  connectedServers: readonly string[],
  call: { readonly toolName: string; readonly input: Readonly<Record<string, unknown>>; readonly log: Logger },
): McpToolPolicy {
  const target = policy && findMcpTool(call.toolName, connectedServers)
  if (!target) return 'prompt'
  try {
    const answer = policy({ ...target, toolParams: call.input })
    if (POLICIES.includes(answer)) return answer
    call.log.warn('invalid MCP approval policy -> prompt each time', target)
  } catch (error) {
    call.log.warn('MCP approval policy threw -> prompt each time', { ...target, error: errorText(error) })
  }
  return 'prompt-each-time'
}

/** In the names of tools the characters that a server's name may have and a tool's may not are replaced. */
function findMcpTool(name: string, servers: readonly string[]) {
  const beginning = (server: string) => `mcp__${server.replace(/[^\w-]/g, '_')}__`
  const serverName = servers
    .filter((server) => name.startsWith(beginning(server)))
    .sort((a, b) => b.length - a.length)[0]
  return serverName === undefined ? undefined : { serverName, toolName: name.slice(beginning(serverName).length) }
}

export interface McpToolsReport {
  readonly state: McpServerStatus['status'] | 'no-tools' | 'not-mounted'
  readonly tools: readonly { readonly name: string; readonly description?: string }[]
}

const ENGINE_STATES: readonly unknown[] = ['connected', 'failed', 'needs-auth', 'pending', 'disabled']

/** One server of the list that Claude Code gives. */
export function claudeMcpServerToolsReport(
  servers: readonly Pick<McpServerStatus, 'name' | 'status' | 'tools'>[],
  name: string,
): McpToolsReport {
  const server = servers.find((candidate) => candidate.name === name)
  if (!server) return { state: 'not-mounted', tools: [] }
  const tools = (server.tools ?? []).flatMap(({ name: toolName, description }) =>
    toolName ? { name: toolName, ...(description && { description }) } : [],
  )
  const state = ENGINE_STATES.includes(server.status) ? server.status : tools.length ? 'connected' : 'no-tools'
  return { state, tools: state === 'connected' ? tools : [] }
}
