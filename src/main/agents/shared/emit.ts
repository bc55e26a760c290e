import type { AgentEventData, AgentEventType, AgentMeta } from '@marnu/maker-shared/agentEvents'

/** Reports one record of a conversation. */
export type Emit = <T extends AgentEventType>(type: T, data: AgentEventData[T], meta?: AgentMeta) => void
