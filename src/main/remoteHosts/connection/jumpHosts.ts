import os from 'node:os'
import type { ResolveHostConfig, SshHostConfig } from '../types'

/** A host that only the way to another one names: "user@host:port", behind those that lead to it and a comma. */
export function readJumpHost(way: string, resolveConfig: ResolveHostConfig) {
  const comma = way.lastIndexOf(',')
  const proxyJump = way.slice(0, Math.max(comma, 0)).trim()
  const text = way
    .slice(comma + 1)
    .trim()
    .replace(/^ssh:\/\//i, '')
  const at = text.lastIndexOf('@')
  const place = text.slice(at + 1)
  const colon = place.endsWith(']') ? -1 : place.lastIndexOf(':')
  const port = colon < 0 ? undefined : Number(place.slice(colon + 1))
  const user = text.slice(0, Math.max(at, 0))
  const hostname = place.slice(0, colon < 0 ? undefined : colon).replace(/^\[|\]$/g, '')
  const given = { ...(user && { user }), ...(port && { port }), ...(proxyJump && { proxyJump }) }
  const config: SshHostConfig = {
    ...{ id: way, alias: hostname, hostname, port: 22, user: os.userInfo().username, ...given },
    ...{ authMethod: 'agent', source: '', managedByMarnu: false },
    sshAuthentication: { identitiesOnly: false, configuredIdentityFiles: [] },
  }
  // The configuration can say more of it, but not what the way says itself.
  return { config, resolveConfig: async (known: SshHostConfig) => ({ ...(await resolveConfig(known)), ...given }) }
}
