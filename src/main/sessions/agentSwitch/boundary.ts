import { type AgentKind, parseAgentKind, toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'

/** The line of a conversation at which it went from one agent to another. */
export interface AgentSwitchBoundary {
  readonly fromAgentKind: AgentKind
  readonly toAgentKind: AgentKind | null
  readonly fromModel: string | null
  readonly toModel: string | null
  readonly fromProviderId: string | null
  readonly toProviderId: string | null
  /** The conversation that the earlier agent can go on with, as it knows it. */
  readonly fromSdkSessionId: string | null
  /** The one that the next agent goes on with: `handoff` then tells only what it has missed. */
  readonly resumedSdkSessionId: string | null
  /** What the next agent reads before its first message. */
  readonly handoff: string | null
  /** It has answered to that. */
  readonly consumed: boolean
}

export function parseAgentSwitchBoundary(content: string): AgentSwitchBoundary | null {
  const record = parseJsonRecord(content) ?? {}
  const fromAgentKind = parseAgentKind(record.fromAgentKind)
  if (!fromAgentKind) return null
  const text = (name: string) => textOf(record[name]) ?? null
  return {
    fromAgentKind,
    toAgentKind: parseAgentKind(record.toAgentKind),
    fromModel: text('fromModel'),
    toModel: text('toModel'),
    fromProviderId: text('fromProviderId'),
    toProviderId: text('toProviderId'),
    fromSdkSessionId: text('fromSdkSessionId'),
    resumedSdkSessionId: text('resumedSdkSessionId'),
    handoff: text('handoff'),
    consumed: record.consumed === true,
  }
}

export function formatAgentSwitchBoundary(boundary: AgentSwitchBoundary): string {
  const { fromAgentKind, toAgentKind } = boundary
  return JSON.stringify({
    ...boundary,
    fromAgentKind: toStoredAgentKind(fromAgentKind),
    toAgentKind: toAgentKind && toStoredAgentKind(toAgentKind),
  })
}
