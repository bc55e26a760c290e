import type { AgentEventData, AgentEventType, AgentMeta, SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { EventQueue } from './eventQueue'

/** Reports one record of a conversation. */
export type Emit = <T extends AgentEventType>(type: T, data: AgentEventData[T], meta?: AgentMeta) => void

/** What goes on beside the turns may do so when they have ended. */
export const emitTo =
  (events: EventQueue<SessionEvent>, source: AgentKind, turnScope?: 'background'): Emit =>
  (type, data, agentMeta) =>
    events.push({
      type,
      data,
      source,
      ...(agentMeta && { agentMeta }),
      ...(turnScope && { turnScope }),
    } as SessionEvent)
