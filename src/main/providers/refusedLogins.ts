import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HeaderMap } from '../accounts/types'

export interface RefusedLogins {
  has(providerId: string): boolean
  /** `headers` are those of the request that was refused. */
  report(providerId: string, agent: AgentKind, headers: HeaderMap): void
  /** The key or login works, or is a new one. */
  forget(providerId: string): void
  /** Another owner has other keys. */
  forgetAll(): void
}

/** Which providers no longer take their key or login. Only their next answer can tell whether that still holds. */
export function createRefusedLogins(
  readKey: (providerId: string, agent: AgentKind) => string | null,
  onChanged: () => void,
): RefusedLogins {
  const refused = new Set<string>()
  return {
    has: (providerId) => refused.has(providerId),
    report(providerId, agent, headers) {
      const key = readKey(providerId, agent)
      // The answer to a request that was sent with the key before.
      if (key && !Object.values(headers).some((value) => value.includes(key))) return
      if (refused.has(providerId)) return
      refused.add(providerId)
      onChanged()
    },
    forget(providerId) {
      if (refused.delete(providerId)) onChanged()
    },
    forgetAll: () => refused.clear(),
  }
}
