/*
 * Builds the starting state of a session: nothing running, no messages, and historyLoaded false,
 * so that an unread history differs from an empty one.
 */
import type { SessionState } from './types'

/** What is known of a session before anything has arrived. */
export function emptySession(sessionId: string): SessionState {
  // The arrays and objects are made anew on each call, so no two sessions share them.
  return {
    sessionId,
    row: null,
    agentKind: null,
    status: {
      isRunning: false,
      startedAtMs: null,
      label: '',
      contextTokens: 0,
      contextWindow: 0,
      outputTokens: 0,
      tokenSpeed: 0,
    },
    messages: [],
    streamingClientId: null,
    lastSentId: null,
    historyLoaded: false,
    hasMoreMessages: false,
    isLoadingMore: false,
    excerpt: null,
    pendingQueue: [],
    steeringIds: [],
    editingIds: [],
    canSteer: false,
    turnLimit: null,
    isOthersTurn: false,
    continuation: null,
    queuePaused: false,
    queueAbortPending: false,
    error: null,
    interactions: [],
    answerDrafts: {},
    tasks: {},
  }
}
