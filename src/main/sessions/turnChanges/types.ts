import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { TurnChangeActionResult, TurnChangeSetSummary, WorkspaceState } from '@marnu/maker-shared/channels'
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import type { Accounts } from '../../accounts'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import type { LocalDb } from '../../localDb'
import type { DetectSensitivePath, ReadTurnFiles } from './turnCapture'

export interface TurnChangesOptions {
  readonly userDataDir: string
  readonly accounts: Pick<Accounts, 'captureDataOwnerBroadcastScope' | 'isDataOwnerBroadcastScopeCurrent'>
  readonly localDb: Pick<LocalDb, 'getDbClient'>
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly detectSensitivePath: DetectSensitivePath
  /** What the savepoints tell of a turn that has ended. */
  readonly readTurnFiles?: ReadTurnFiles
  /** Whether another data owner has the session, too: its changes stay when it is deleted here. */
  readonly isOfOther?: (sessionId: string) => Promise<boolean>
  readonly logger?: Logger
}

/** What each turn changed in the files of its working directory. */
export interface TurnChanges {
  /** Before the agent gets a message. Waits until nobody changes the folder on behalf of an earlier turn. */
  begin(sessionId: string, input: Pick<QueuedAgentInput, 'clientId' | 'createOpts'>): Promise<void>
  /** The agent did not get the message after all. */
  clear(sessionId: string): void
  /** Hears every event of every session, as it comes. */
  noteEvent(sessionId: string, event: SessionEvent): void
  /** The user has let a tool do its work. */
  noteAllowed(sessionId: string, toolUseId: string): void
  /** The turn has ended. Resolves when its changes are stored. */
  finish(sessionId: string): Promise<void>
  /** What the last turn changed that changed something. */
  readLatest(sessionId: string): Promise<readonly ReviewFileDiff[]>
  /** Those of the session whose messages are still part of its conversation, oldest first. */
  list(sessionId: string): Promise<readonly TurnChangeSetSummary[]>
  /** Takes the changes of a turn out of the files, or brings them back. */
  restore(
    of: { readonly sessionId: string; readonly id: string },
    state: WorkspaceState,
  ): Promise<TurnChangeActionResult>
  /** Forgets the changes of a deleted session. The files stay as they are. */
  removeSession(sessionId: string): Promise<void>
  /** Ends a revert that a crash has cut off. Happens by itself before anything else is asked for. */
  recover(): Promise<void>
  /** Waits for what is still being written. */
  dispose(): Promise<void>
}
