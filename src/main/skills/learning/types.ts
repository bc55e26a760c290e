import type { HubScope, SkillResult } from '@marnu/maker-shared/channels'
import type { InputRecords, SessionHost, SessionHostCreateOptions } from '../../engine'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import type { DbClient } from '../../localDb'
import type { SkillFile } from '../skillFiles'
import type { OfferedSkill } from '../types'

/** The user's skills that the app keeps. */
export interface SkillLibrary {
  list(): Promise<readonly OfferedSkill[]>
  /** All files of one; nothing when there is none of this name. */
  read(name: string): Promise<readonly SkillFile[] | undefined>
  /**
   * Puts the files that `next` makes of those that are there in their place. It is complete or leaves all as it was, and
   * nobody else changes the skill meanwhile.
   */
  replace(name: string, next: (files: readonly SkillFile[] | undefined) => readonly SkillFile[]): Promise<SkillResult>
}

/** A session that can only read, whatever its permission mode says. */
export type LearnerOptions = SessionHostCreateOptions & { readonly reviewMode: true }

/** Something that was said or done in a conversation. */
export interface Told {
  readonly text: string
  readonly isFromUser?: boolean
}

export interface FoundSession {
  readonly sessionId: string
  readonly title: string
}

export interface LearningOptions {
  readonly userDataDir: string
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  readonly host: Pick<SessionHost, 'closeSession'>
  readonly records: Pick<InputRecords, 'readCreateOptions'>
  readonly library: SkillLibrary
  /** Has the agent of a hidden session answer, and gives what it says last. It ends when the session is closed. */
  readonly ask: (options: LearnerOptions, prompt: string) => Promise<string>
  /** The rows of hidden sessions. */
  readonly learners: {
    add(db: DbClient, originSessionId: string, options: LearnerOptions): Promise<void>
    /** With all that was said there. */
    remove(db: DbClient, sessionId: string): Promise<void>
  }
  /** The files of a skill in the hub. */
  readonly readPublished: (name: string, scope: HubScope) => Promise<readonly SkillFile[]>
  readonly search: (owner: OwnerWork, words: string) => Promise<readonly FoundSession[]>
  /** What was said and done in a session, the oldest first. */
  readonly tell: (owner: OwnerWork, sessionId: string) => Promise<readonly Told[]>
  /** Then sessions close by themselves, and the next start tells what was broken off. */
  readonly isShuttingDown: () => boolean
  readonly logger?: Logger
}

export interface Learning {
  /** Its card in the session tells all else. */
  start(sessionId: string, topic: string): Promise<'started' | 'busy' | 'nothing-said'>
  /** The session where the user asked for it is gone. */
  endOf(sessionId: string): Promise<void>
  /** Ends what an earlier run of the app, or an earlier stay of the owner, has left open. */
  recover(): Promise<void>
  dispose(): void
}
