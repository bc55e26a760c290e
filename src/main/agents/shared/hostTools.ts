import type { ToolConnection } from '../../tools'
import type { HostedPlace } from '../types'

/** The tools of this computer, by the addresses that an agent on a host has for them. */
export function toolsFromHost(place: HostedPlace, tools: ToolConnection): ToolConnection {
  const headers = { authorization: `Bearer ${tools.token}` }
  const servers = tools.servers.map((server) => ({
    ...server,
    url: place.reach(`tools-${server.name}`, { address: server.url, headers }),
  }))
  // The token that opens them stays here, and changes with each start of the app.
  return { ...tools, servers, token: 'host' }
}
