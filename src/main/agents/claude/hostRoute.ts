import type { ClaudeCodeAccess } from '../../modelProxy/types'
import type { ToolConnection } from '../../tools'
import type { HostedPlace } from '../types'

interface Reached {
  readonly route: ClaudeCodeAccess
  readonly tools: ToolConnection | undefined
}

/** Models and tools of this computer, by the addresses that an agent on a host has for them. */
export function reachedFromHost(place: HostedPlace, { route, tools }: Reached): Reached {
  const { ANTHROPIC_BASE_URL: address = '' } = route.env
  const env = { ...route.env, ANTHROPIC_BASE_URL: place.reach('models', { address }) }
  const headers = { authorization: `Bearer ${tools?.token}` }
  const servers = tools?.servers.map((server) => ({
    ...server,
    url: place.reach(`tools-${server.name}`, { address: server.url, headers }),
  }))
  // The token that opens them stays here, and changes with each start of the app.
  return { route: { ...route, env }, tools: tools && { ...tools, servers: servers ?? [], token: 'host' } }
}
