import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { Speaker } from '@marnu/maker-shared/authority'
import type { CreateSessionRequest, SessionSettingsPatch } from '@marnu/maker-shared/channels'
import type { Hook } from '@marnu/maker-shared/hook'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import type { SessionActivity } from '@marnu/maker-shared/sessionActivity'
import type { SessionRow, SessionStatus } from '@marnu/maker-shared/sessionRecords'
import type { SessionSource } from '@marnu/maker-shared/sessionSources'
import type { Unsubscribe } from '../../shell/types'
import type { Accounts } from '../accounts'
import type { NoteReviewed } from '../agents/types'
import type { InputCoordinator, InputRecords, LiveSession, SessionHost, SessionMetaStore, TurnOutcome } from '../engine'
import type { Router } from '../foundation/router'
import type { Logger } from '../foundation/types'
import type { LocalDb } from '../localDb'
import type { ModelsOnOffer } from './newSessionDefaults'
import type { StorePicture } from './persister/storedPictures'
import type { ForgetRecords } from './requests/emptyDeleted'
import type { TurnAnswer } from './rows/said'

export interface SessionRecordsOptions {
  readonly localDb: Pick<LocalDb, 'getDbClient'>
  readonly accounts: Pick<
    Accounts,
    'captureDataOwnerBroadcastScope' | 'isDataOwnerBroadcastScopeCurrent' | 'onOwnerOpened'
  >
  readonly router: Pick<Router, 'serve' | 'push'>
  /** Where the folders of dialogues are made, one per session. */
  readonly dialogueRoot: () => string
  /** The media store. Without it a picture of a tool lies in its message's row. */
  readonly storePicture?: StorePicture
  /** Removes copies of attachments that no message needs any more. Files of the user it leaves alone. */
  readonly removeAttachments?: (paths: readonly string[]) => Promise<unknown>
  /** Whether a session of another data owner works in the folder. */
  readonly isFolderOfOther?: (folder: string) => Promise<boolean>
  /** The user has the session before him: its end is no news. */
  readonly isLookedAt?: (sessionId: string) => boolean
  /** The disk takes nothing just now. What is to be stored is kept in memory until it does. */
  readonly onStorageBlocked?: () => void
  readonly logger?: Logger
}

/** A folder that the user picked for agents to write in. */
export interface PickedWritableDirectory {
  readonly scopeId: string
  readonly senderId: number
  readonly directory: string
}

export interface WorktreeOfSession {
  readonly sessionId: string
  readonly folder: string
  readonly name: string
  /** Where it begins, if not where the folder stands. */
  readonly commit?: string
}

export interface AskedQuestion {
  readonly sessionId: string
  readonly request: InteractionRequest
}

export interface SettledQuestion extends AskedQuestion {
  /** What the session goes on with, also where the user has decided nothing. */
  readonly decision: InteractionDecision
  /** "answered", or why there is no answer. */
  readonly reason: string
}

export interface ActivityChange {
  readonly sessionId: string
  /** Nothing while the session rests and its last end was seen. */
  readonly previous: SessionActivity | undefined
  readonly current: SessionActivity | undefined
}

/** What all sessions do now. Those that rest, and whose last end was seen, are not in it. */
export interface SessionActivityList {
  read(): Promise<readonly SessionActivity[]>
  find(sessionId: string): SessionActivity | undefined
  /** Told of what comes about while the owner's data is open, not of what he finds then. */
  onChanged(listener: (change: ActivityChange) => void): Unsubscribe
}

export interface InterruptedTurn {
  readonly sessionId: string
  readonly startedAt: number
}

export interface TurnOnHost {
  readonly sessionId: string
  readonly hostId: string
}

/** Everything about sessions that is stored and told to the windows. */
export interface SessionRecords {
  readonly inputRecords: InputRecords
  readonly metaStore: SessionMetaStore
  readonly activity: SessionActivityList
  /**
   * A session that the app makes by itself, with the options that a page would give. Answers its id. Where they name no
   * model, it begins with the defaults of its agent. A hidden one stands in no list.
   */
  createSession(
    options: CreateSessionRequest,
    source: SessionSource,
    more?: { readonly isHidden?: boolean },
  ): Promise<string>
  readonly modelsOnOffer: Hook<() => ModelsOnOffer>
  /** For a session that is made next, in the folder of the answer. It begins where the given folder stands. */
  readonly makeWorktree: Hook<(request: WorktreeOfSession) => Promise<{ workingDir: string; branch: string | null }>>
  /** What the composer can do: to choose another model, say. */
  changeSettings(sessionId: string, patch: SessionSettingsPatch): Promise<unknown>
  /** What the lists of the windows can do: to archive a session, say. Its agent ends. */
  changeStatus(sessionId: string, status: SessionStatus): Promise<unknown>
  /** What agents keep of a deleted session goes with it. */
  readonly forgetRecords: Hook<ForgetRecords>
  /** Does what is left to do of earlier deletions. */
  finishDeletions(): Promise<void>
  /** Listens to every live session from now on. Call it once, before the first session is built. */
  attach(host: SessionHost, coordinator: InputCoordinator): void
  registerRequests(): void
  /**
   * Writes a line into every session whose turn the last run of the app did not finish. Call it once the owner's
   * database is open; turns of this run are never touched. One on a host goes on without the app: it is reported only
   * where it is asked for, once the host has said that nothing works there.
   */
  reportInterrupted(sessionOnHost?: string): Promise<readonly InterruptedTurn[]>
  /** The turns that the last run of the app has left to hosts. */
  listTurnsOnHosts(): Promise<readonly TurnOnHost[]>
  /** Resolves when everything that agents have said until now is stored. */
  whenStored(): Promise<void>
  /** What was said waits for a disk that takes nothing: it would be lost with a change of the owner. */
  isStorageBlocked(): boolean
  /** From now on a turn that ends is one that the quit cut off. Call it before the live sessions are closed. */
  freezeTurnMarkers(): void
  /** A pick of the system's folder dialog: new sessions may name this folder as writable. */
  notePickedWritableDirectory(pick: PickedWritableDirectory): Promise<void>
  /** Puts a better automatic title in the place of the expected one; false when the user has named the session. */
  replaceAutoTitle(sessionId: string, title: string, expectedTitle: string): Promise<boolean>
  /** What the host itself asks the user in a conversation. It is answered like a question of the agent. */
  readonly questions: {
    ask(sessionId: string, request: InteractionRequest): Promise<InteractionDecision>
    dismiss(sessionId: string, requestId: string, reason: string): void
    /** What is open there, the oldest first. */
    list(sessionId: string): readonly InteractionRequest[]
    /** What the user has decided outside of the windows. Throws when the question is no longer open. */
    answer(
      speaker: Speaker,
      sessionId: string,
      requestId: string,
      decision: InteractionDecision,
      /** Of "relay": what it may allow. */
      mayAllow?: (request: InteractionRequest) => boolean,
    ): void
    /** Told of everything that a session asks the user: its agent, and the app itself. */
    onAsked(listener: (asked: AskedQuestion) => void): Unsubscribe
    /** Told once of each of them: it was answered, or nobody waits for an answer any more. */
    onSettled(listener: (settled: SettledQuestion) => void): Unsubscribe
  }
  /** The agent of a quiet run has something for the user: from now on the conversation shows what it says. */
  endQuiet(sessionId: string): void
  /** What was decided about a tool call without the user stands with the call. */
  readonly noteReviewed: NoteReviewed
  /** Changes an event before it is stored and shown, or drops it. */
  readonly projectOutput: Hook<(session: LiveSession, event: SessionEvent) => SessionEvent | null>
  /** Told of every turn that ended, after its records were queued. */
  onTurnEnded(listener: (session: LiveSession, outcome: TurnOutcome) => void): Unsubscribe
  /** What the agent has said last. A listener of `onTurnEnded` asks at once: the next message may follow right away. */
  readTurnAnswer(sessionId: string): Promise<TurnAnswer | null>
  onCreated(listener: (session: SessionRow) => void): Unsubscribe
  /** Told of every session that was archived, brought back or deleted, once its agent has ended. */
  onStatusChanged(listener: (session: SessionRow) => void): Unsubscribe
  /** Waits for what is still to be written. */
  dispose(): Promise<void>
}
