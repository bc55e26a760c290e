import { type AgentKind, parseAgentKind, toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'

/** What an agent reads before its first message in a conversation whose earlier part it has not had itself. */
export interface Account {
  readonly handoff: string | null
  /** The agent has answered to it. */
  readonly consumed: boolean
  /** The conversation that the agent goes on with: then the account tells only what it has missed. */
  readonly resumedSdkSessionId: string | null
}

/** The line at which a conversation went from one agent to another. */
export interface AgentSwitchBoundary extends Account {
  readonly fromAgentKind: AgentKind
  readonly toAgentKind: AgentKind | null
  readonly fromModel: string | null
  readonly toModel: string | null
  readonly fromProviderId: string | null
  readonly toProviderId: string | null
  /** The conversation that the earlier agent can go on with, as it knows it. */
  readonly fromSdkSessionId: string | null
  /** How much that one fills. */
  readonly fromContextTokens: number
}

export function parseAccount(content: JsonRecord): Account {
  return {
    handoff: textOf(content.handoff) ?? null,
    consumed: content.consumed === true,
    resumedSdkSessionId: textOf(content.resumedSdkSessionId) ?? null,
  }
}

export function parseAgentSwitchBoundary(content: string): AgentSwitchBoundary | null {
  const record = parseJsonRecord(content) ?? {}
  const fromAgentKind = parseAgentKind(record.fromAgentKind)
  if (!fromAgentKind) return null
  const text = (name: string) => textOf(record[name]) ?? null
  return {
    ...parseAccount(record),
    fromAgentKind,
    toAgentKind: parseAgentKind(record.toAgentKind),
    fromModel: text('fromModel'),
    toModel: text('toModel'),
    fromProviderId: text('fromProviderId'),
    toProviderId: text('toProviderId'),
    fromSdkSessionId: text('fromSdkSessionId'),
    fromContextTokens: typeof record.fromContextTokens === 'number' ? record.fromContextTokens : 0,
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
