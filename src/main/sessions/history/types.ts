import type { TurnChangeActionResult, TurnChangeSetSummary, WorkspaceState } from '@marnu/maker-shared/channels'
import type { SessionHost } from '../../engine'
import type { ForkedConversation } from '../../engine/types'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'

export interface HistoryOptions {
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  readonly host: Pick<SessionHost, 'requireAgent' | 'closeSession' | 'getSession'>
  /**
   * Runs the change while no input goes to the session's agent. False without having run it when the agent works or
   * messages wait. The change answers the messages that are gone: the agent must not hear of them later.
   */
  readonly whileResting: (sessionId: string, change: () => Promise<readonly string[]>) => Promise<boolean>
  /** Resolves when all that agents have said until now is stored. */
  readonly whenStored: () => Promise<void>
  readonly turnChanges: TurnFiles
  readonly logger?: Logger
}

export interface HistoryDeps extends Pick<HistoryOptions, 'host' | 'turnChanges'> {
  readonly logger: Logger
}

export interface HistoryChange<Result> {
  readonly result: Result
  /** The client ids of what has left the conversation. */
  readonly gone: readonly string[]
}

/** The files as the turns have changed them. */
export interface TurnFiles {
  list(sessionId: string): Promise<readonly TurnChangeSetSummary[]>
  restore(
    of: { readonly sessionId: string; readonly id: string },
    state: WorkspaceState,
  ): Promise<TurnChangeActionResult>
}

/** A copy of the agent's own record. */
export interface RecordCopy extends Pick<ForkedConversation, 'discard'> {
  /** Null: there is nothing that a record could hold. */
  readonly sdkSessionId: string | null
  /** Where the agent gave the messages of the copy new ids: from the old to the new one. */
  readonly messageIds?: ReadonlyMap<string, string>
}
