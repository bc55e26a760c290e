import type { SessionMessage } from '../sessionRecords'
import { forDevices, request } from './define'

export interface MessageAddress {
  readonly sessionId: string
  readonly clientId: string
}

/** What going back to before a message takes away. */
export interface RewindPreview {
  /** Messages of the user that leave the conversation, this one included. */
  readonly messageCount: number
  /** What the user had written, to be changed and sent again. */
  readonly messages: readonly SessionMessage[]
  /** Files that their turns have changed, and that can be brought back to what they were. */
  readonly files: readonly string[]
  /** Changed files that stay as they are in any case. */
  readonly stayingFiles: readonly string[]
  /** There are more of them, which nobody has listed. */
  readonly lacksFiles: boolean
  /** Commands may have changed others: nobody has kept the files from before. */
  readonly mayLackFiles: boolean
  /** The end of the app cut a turn off: nobody knows what its agent had changed by then. */
  readonly wasCutOff: boolean
}

/**
 * "busy": the agent works, or messages wait for it. "files-changed": somebody has changed these files since.
 * "files-busy": an agent works in the folder. "files-failed": they can't be brought back.
 */
export type HistoryRefusal = 'busy' | 'files-changed' | 'files-busy' | 'files-failed'

export interface RefusedHistoryChange {
  readonly kind: 'refused'
  readonly reason: HistoryRefusal
  readonly files: readonly string[]
}

/** Refused: conversation and files are as they were. */
export type RewindResult = { readonly kind: 'done' } | RefusedHistoryChange

export type DeleteMessageResult =
  { readonly kind: 'done'; readonly clientIds: readonly string[] } | RefusedHistoryChange

export interface ForkResult {
  readonly sessionId: string
  /** Messages of the user at which the copy ends, for its composer. */
  readonly messages: readonly SessionMessage[]
}

/** Going back in a conversation. The agent knows afterwards what is shown, no more and no less. */
export const historyChannels = {
  history: {
    previewRewind: request<(message: MessageAddress) => RewindPreview>('history:preview-rewind', forDevices),
    /** To before a message of the user. */
    rewind: request<(message: MessageAddress & { readonly takesFilesBack: boolean }) => RewindResult>(
      'history:rewind',
      forDevices,
    ),
    /** Takes a message out; one of the user goes with all that the agent did about it. Files stay as they are. */
    deleteMessage: request<(message: MessageAddress) => DeleteMessageResult>('history:delete-message', forDevices),
    /** Begins a session with a copy: up to an answer, or to before a message of the user. */
    fork: request<(message: MessageAddress) => ForkResult>('history:fork', forDevices),
  },
}
