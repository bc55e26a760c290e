import { push, request } from './define'

/** What an account begins with on this computer: a copy of all that was made here without one, or nothing. */
export const ADOPTION_CHOICES = ['adopt', 'begin-empty'] as const
export type AdoptionChoice = (typeof ADOPTION_CHOICES)[number]

/** Asked once for each account, after somebody has signed in and before the account's data opens. */
export interface AdoptionQuestion {
  /** Names the question in its answer. */
  readonly id: string
  /** How many tasks were made here without an account; there can be keys and settings alone. */
  readonly sessions: number
  readonly bytes: number
  /** Why the last try has come to nothing. Null when the question is asked for the first time. */
  readonly failure: 'no-space' | 'failed' | null
}

export type AdoptionState =
  | { readonly step: 'none' }
  /** The sign-in waits for the answer. */
  | { readonly step: 'asking'; readonly question: AdoptionQuestion }
  /** Nobody's data is open meanwhile. */
  | {
      readonly step: 'copying'
      /** From 0 to 1. */
      readonly progress: number
    }

/** What becomes of the data of the earlier product of the same name, which only some builds look for. */
export const LEGACY_MIGRATION_PHASES = ['none', 'confirming', 'copying', 'done', 'failed'] as const
export type LegacyMigrationPhase = (typeof LEGACY_MIGRATION_PHASES)[number]

export interface LegacyMigrationState {
  readonly phase: LegacyMigrationPhase
}

/** How data from before reaches an owner. All of it can be asked while nobody's data is open. */
export const adoptionChannels = {
  adoption: {
    getState: request<() => AdoptionState>('adoption:get-state'),
    /** "cancel" ends the sign-in or the switch, and everything stays as it was. A question that is over ignores it. */
    answer: request<(questionId: string, answer: AdoptionChoice | 'cancel') => void>('adoption:answer'),
    onStateChanged: push<AdoptionState>('adoption:state-changed'),
    /** Whether this owner's data was made without an account. Null while that can't be told. */
    isAdopted: request<(ownerId: string) => boolean | null>('adoption:is-adopted'),
  },
  legacyMigration: {
    getState: request<() => LegacyMigrationState>('legacy-migration:get-state'),
    /** Agrees while the phase is "confirming"; takes notice of "done" and "failed". */
    confirm: request<() => void>('legacy-migration:confirm'),
    /** The user wants nothing of it, and is not asked again. */
    decline: request<() => void>('legacy-migration:decline'),
    onStateChanged: push<LegacyMigrationState>('legacy-migration:state-changed'),
  },
}
