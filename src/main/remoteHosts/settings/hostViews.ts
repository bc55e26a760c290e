/*
 * Merges the pool's snapshot of a host, its stored preferences and its tunnel state into the plain
 * object that goes to a page. Optional fields are spread in only when truthy, so a missing one
 * leaves no key.
 */
import type { AgentProxyTunnel } from '@marnu/maker-shared/remoteHosts/agentProxy'
import type { RemoteHostView } from '@marnu/maker-shared/remoteHosts/hosts'
import type { HostSnapshot } from '../types'
import type { HostPreferences } from './preferences'

/** What a page gets to know of a host. */
export function toHostView(
  { config, status, statusChangedAt, lastError, hostKeyMismatch }: HostSnapshot,
  { displayName, autoConnect, agentProxy }: HostPreferences,
  agentProxyTunnel: AgentProxyTunnel | undefined,
): RemoteHostView {
  // `identityFile` is a full path and is not passed on: `/home/me/.ssh/work` goes out as
  // `identityFileName: 'work'`.
  const { id, hostname, port, user, authMethod, identityFile, source, managedByMarnu } = config
  return {
    ...{ id, hostname, port, user, authMethod, source, managedByMarnu, status, statusChangedAt, autoConnect },
    ...(displayName && { displayName }),
    ...(identityFile && { identityFileName: identityFile.split(/[\\/]/).at(-1) ?? '' }),
    ...(lastError && { lastError }),
    ...(hostKeyMismatch && { hostKeyMismatch }),
    ...(agentProxy && { agentProxy }),
    ...(agentProxyTunnel && { agentProxyTunnel }),
  }
}
