import type { AgentCapabilities, CapabilityStatus } from '@marnu/maker-shared/agentCapabilities'
import { type AgentAdapter, type AgentSessionHandle, NotSupportedError } from '../types'

/** Where the agent of a session runs. */
export interface AgentPlace {
  readonly onSshHost: boolean
  readonly onOtherComputer: boolean
}

/** The capabilities of one session: those of its agent, less what its place can't do. */
export function capabilitiesForSession(
  { capabilities, capabilitiesOnSshHost }: Pick<AgentAdapter, 'capabilities' | 'capabilitiesOnSshHost'>,
  { onSshHost, onOtherComputer }: AgentPlace,
  handle: AgentSessionHandle,
): AgentCapabilities {
  if (!onOtherComputer) return onSshHost ? { ...capabilities, ...capabilitiesOnSshHost } : capabilities
  if (capabilities.rewind?.supported && handle.commitRewindFiles) return capabilities
  const message = 'Update Marnu on the computer running the agent to rewind this task'
  return { ...capabilities, rewind: { supported: false, reason: 'platform-limited', message } }
}

export function requireCapability(feature: string, status: CapabilityStatus | undefined): void {
  if (!status?.supported) throw new NotSupportedError(feature, status)
}

/** The handle's operation, or the error that it has none. */
export function requireOperation<F>(feature: string, operation: F | undefined): F {
  if (!operation) throw new NotSupportedError(feature, undefined)
  return operation
}
