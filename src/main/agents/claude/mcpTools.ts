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
