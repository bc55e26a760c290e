import type { AgentCapabilities, CapabilityStatus } from '@marnu/maker-shared/agentCapabilities'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { NotSupportedError } from '../types'
import type { SessionHandle } from './handleOperations'

/** Where the agent of a session runs. */
export interface AgentPlace {
  readonly onSshHost: boolean
  readonly onOtherComputer: boolean
}

/** The capabilities of one session: those of its agent, less what its place can't do. */
export function capabilitiesForSession(
  agentKind: AgentKind,
  base: AgentCapabilities,
  { onSshHost, onOtherComputer }: AgentPlace,
  handle: SessionHandle,
): AgentCapabilities {
  const withoutRewind = (message: string): AgentCapabilities => ({
    ...base,
    rewind: { supported: false, reason: 'platform-limited', message },
  })
  if (onOtherComputer) {
    return base.rewind?.supported && handle.commitRewindFiles
      ? base
      : withoutRewind('Update Marnu on the computer running the agent to rewind this task')
  }
  if (agentKind === 'codex' && onSshHost) return withoutRewind('远端 Codex 会话暂不支持对话 rewind')
  return base
}

export function requireCapability(feature: string, status: CapabilityStatus | undefined): void {
  if (!status?.supported) throw new NotSupportedError(feature, status)
}

/** The handle's operation, or the error that it has none. */
export function requireOperation<F>(feature: string, operation: F | undefined): F {
  if (!operation) throw new NotSupportedError(feature, undefined)
  return operation
}
