import type { ClaudeCodeAccess } from '../../modelProxy/types'
import type { ToolConnection } from '../../tools'
import { toolsFromHost } from '../shared/hostTools'
import type { HostedPlace } from '../types'

interface Reached {
  readonly route: ClaudeCodeAccess
  readonly tools: ToolConnection | undefined
}

/** Models and tools of this computer, by the addresses that an agent on a host has for them. */
export function reachedFromHost(place: HostedPlace, { route, tools }: Reached): Reached {
  const { ANTHROPIC_BASE_URL: address = '' } = route.env
  const env = { ...route.env, ANTHROPIC_BASE_URL: place.reach('models', { address }) }
  return { route: { ...route, env }, tools: tools && toolsFromHost(place, tools) }
}
