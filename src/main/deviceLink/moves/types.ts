import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { PastSessionModel } from '@marnu/maker-shared/channels'
import type { OwnerWork } from '../../foundation/ownerWork'

/** A session of this computer, with its workers. */
export interface LeavingSession {
  /** Its own first. */
  readonly sessionIds: readonly string[]
  readonly workingDir: string
  readonly otherFolders: readonly string[]
  readonly workspaceKind: 'project' | 'dialogue'
  readonly agentKind: AgentKind
  readonly model: PastSessionModel & { readonly fastMode: boolean }
  readonly hasMemory: boolean
  readonly messageCount: number
}

/** What sessions do for a move. */
export interface SessionsOfMoves {
  read(owner: OwnerWork, sessionId: string): Promise<LeavingSession>
  /** Ends its agent. False while that works, or something waits for it. */
  rest(sessionId: string): Promise<boolean>
  pack(owner: OwnerWork, sessionId: string, folder: string, target: string, signal: AbortSignal): Promise<void>
  setStatus(sessionId: string, status: 'active' | 'archived' | 'deleted'): Promise<unknown>
  isActive(owner: OwnerWork, sessionId: string): Promise<boolean>
  dialogueDir(sessionId: string): Promise<string>
  /** With which model an agent goes on here that had this one there. */
  chooseModel(owner: OwnerWork, agentKind: AgentKind, wanted: LeavingSession['model']): Promise<PastSessionModel>
  store(
    owner: OwnerWork,
    session: {
      readonly sessionId: string
      readonly file: string
      readonly folder: string
      readonly workingDir: string
      readonly workspaceKind: 'project' | 'dialogue'
      readonly model: PastSessionModel
    },
    signal: AbortSignal,
  ): Promise<void>
  removeUnfinished(owner: OwnerWork, sessionId: string, folder: string): Promise<void>
  reveal(owner: OwnerWork, sessionId: string): Promise<void>
}

/** A folder of this computer that is to go. */
export interface LeavingFolder {
  readonly root: string
  readonly name: string
  /** Null where there is no repository. */
  readonly commits: readonly string[] | null
  /** `known`: a commit that the other computer has. */
  measure(known: string | null): Promise<{
    readonly count: number
    readonly bytes: number
    readonly privateFiles: { readonly names: readonly string[]; readonly count: number; readonly bytes: number }
  }>
  /** Writes files with these names into the target. What is answered travels with them. */
  pack(options: {
    readonly target: string
    readonly known: string | null
    readonly withPrivateFiles: boolean
    readonly signal: AbortSignal
  }): Promise<unknown>
}

/** What the folders of sessions do for a move. */
export interface FoldersOfMoves {
  find(folder: string, options: { readonly isAlone: boolean }): Promise<LeavingFolder>
  /** The repository of this computer that has one of the commits. */
  findRepository(commits: readonly string[]): Promise<{ readonly root: string; readonly commit: string } | null>
  /** Answers where in it the session works. */
  unpack(
    carried: unknown,
    source: string,
    place: {
      readonly sessionId: string
      /** The folder that a session without one of the user's gets. */
      readonly dialogue: string | null
      readonly repository: string | null
      /** Hears of a new folder before anything lies in it. */
      readonly note: (made: string) => Promise<void>
      readonly signal: AbortSignal
    },
  ): Promise<string>
  /** With all that lies in it. */
  remove(folder: string): Promise<void>
}

/** Of the files that travel. */
export const FILE_NAMES = ['conversation', 'commits', 'files'] as const
