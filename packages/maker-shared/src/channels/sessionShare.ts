import type { AgentKind } from '../agentKinds'
import { push, request } from './define'
import type { PastSessionModel } from './pastSessions'

/** "busy": its agent works, or one of its workers does. */
export type SavedSessionFile =
  { readonly kind: 'saved'; readonly path: string } | { readonly kind: 'cancelled' } | { readonly kind: 'busy' }

/** What a file holds. Somebody else may have written every word of it. */
export interface SessionFilePreview {
  /** By its bytes: what is opened is what the user has looked at. */
  readonly fileId: string
  readonly title: string
  readonly agentKind: AgentKind
  readonly workspaceKind: 'project' | 'dialogue'
  readonly originalWorkingDir: string
  readonly exportedAt: number
  readonly appVersion: string
  /** "messages": an agent is told what was said, but has no memory of its own. */
  readonly fidelity: 'full' | 'messages'
  readonly messageCount: number
  readonly mediaCount: number
  readonly orcaWorkerCount: number
  /** It was opened before, and is still there. */
  readonly sessionId: string | null
}

export interface SessionFileRequest {
  readonly path: string
  readonly password: string | null
}

export interface SessionFileOpening extends SessionFileRequest {
  readonly fileId: string
  /** Where its agent goes on; empty for a session without a folder. */
  readonly workingDir: string
  readonly models: Readonly<Partial<Record<AgentKind, PastSessionModel>>>
}

/** A session with all that belongs to it, as a file for another computer. */
export const sessionShareChannels = {
  localDb: {
    sessionShare: {
      /** Asks the user where. Without a password anybody can read the file. */
      save: request<(session: { readonly sessionId: string; readonly password: string | null }) => SavedSessionFile>(
        'local-db:session-share:save',
      ),
      /** Stores nothing. */
      look: request<(file: SessionFileRequest) => SessionFilePreview>('local-db:session-share:look'),
      /** Answers the session that it has become, now or before. */
      open: request<(file: SessionFileOpening) => { readonly sessionId: string }>('local-db:session-share:open'),
      /** Ends what is being saved or opened; nothing of it stays. */
      cancel: request<() => void>('local-db:session-share:cancel'),
      /** How much is done, from 0 to 1. */
      onProgress: push<number>('local-db:session-share:progress'),
    },
  },
}
