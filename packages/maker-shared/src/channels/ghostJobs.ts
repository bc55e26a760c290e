import { push, request } from './define'

/** By whom something in the window is: his name always stands beside what he says. */
interface OfGhost {
  readonly ghostKey: string
  readonly name: string
  readonly iconDataUrl?: string
}

/** A short notice: the plug-in's own words, or what the app has to say about it. */
export type GhostNotice = OfGhost & {
  readonly tone: 'success' | 'info' | 'warning' | 'error'
} & (
    | { readonly text: string }
    | { readonly textKey: 'hookFused' | 'secretSaved'; readonly textArgs?: Readonly<Record<string, string>> }
  )

export type GhostQuestion = OfGhost & {
  readonly requestId: string
  /** The others leave it to this window. */
  readonly windowId: number
} & (
    | {
        readonly kind: 'own'
        readonly body: string
        readonly confirmText: string
        readonly cancelText: string
        readonly isDangerous: boolean
      }
    /** Whether it may start tasks, which the app asks. */
    | { readonly kind: 'tasks' }
  )

/** It has news for the user. */
export interface GhostUnread {
  readonly ghostKey: string
  readonly summary?: string
  readonly at: number
}

/** A schedule that a plug-in proposes. The user makes it, or doesn't. */
export interface GhostScheduleDraft extends OfGhost {
  readonly windowId: number
  readonly draft: { readonly name: string; readonly prompt: string; readonly intervalMs?: number }
}

export interface HiddenGhostTask {
  /** Its session. */
  readonly taskId: string
  readonly title: string
  readonly updatedAt: number
}

/** What plug-ins show and ask in the windows. All are named by their keys. */
export const ghostJobChannels = {
  ghostJobs: {
    onNotice: push<GhostNotice>('ghosts:notice'),
    onQuestion: push<GhostQuestion>('ghosts:question'),
    onQuestionDismissed: push<{ readonly requestId: string }>('ghosts:question-dismissed'),
    answerQuestion:
      request<(requestId: string, confirmed: boolean) => { readonly handled: boolean }>('ghosts:answer-question'),
    /** The latest first. */
    listUnread: request<() => readonly GhostUnread[]>('ghosts:unread'),
    onUnread: push<readonly GhostUnread[]>('ghosts:unread-changed'),
    /** The user has opened the plug-in. */
    markRead: request<(ghostKey: string) => void>('ghosts:mark-read'),
    onScheduleDraft: push<GhostScheduleDraft>('ghosts:schedule-draft'),
    /** The tasks of a plug-in that no list shows, the latest first. */
    listHiddenTasks: request<(ghostKey: string) => readonly HiddenGhostTask[]>('ghosts:hidden-tasks'),
    /** Puts them into the list of sessions. */
    revealTasks: request<(ghostKey: string) => void>('ghosts:reveal-tasks'),
    /** The user works in this session now; null: in none. */
    noteSessionInUse: request<(sessionId: string | null) => void>('ghosts:note-session-in-use'),
  },
}
