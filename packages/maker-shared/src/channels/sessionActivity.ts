import type { SessionActivity } from '../sessionActivity'
import { forDevices, forGuests, listForGuests, push, request } from './define'

/** What all sessions do, and which of them have come to an end that nobody has seen. */
export const sessionActivityChannels = {
  /** "passive": the session was in sight, which is not enough for a failure. "explicit": the user has looked at it. */
  notificationClearSessionAttention: request<(sessionId: string, kind: 'passive' | 'explicit') => void>(
    'notification:clear-session-attention',
    forDevices,
  ),
  agentIsland: {
    /** Those that have something to show. */
    readSessionSnapshots: request<() => readonly SessionActivity[]>(
      'agent-island:read-session-snapshots',
      listForGuests,
    ),
    /** Those that have changed. */
    onSessionSnapshots: push<readonly SessionActivity[]>('agent-island:session-snapshots', {
      ...forGuests,
      topics: ['sessions'],
    }),
  },
}
