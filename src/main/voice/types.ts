import type { SessionModel } from '../providers'

/** A word that somebody uses, and what services hear in its place. */
export interface DictionaryAliasHint {
  readonly term: string
  readonly frequency: number
  readonly aliases: readonly { readonly text: string; readonly count: number }[]
}

/** What a correction teaches. */
export interface DictionaryLearningAction {
  readonly action: 'add_candidate' | 'add_entry' | 'update_entry'
  readonly term: string
  readonly aliases: readonly string[]
}

/** The words of the user's own work. */
export interface VoiceDictionary {
  terms(): readonly string[]
  aliasHints(): readonly DictionaryAliasHint[]
  /** Answers the terms that are new since. */
  learn(actions: readonly DictionaryLearningAction[]): readonly string[]
}

/** What a text that is to be tidied belongs to. */
export interface RefinementContext {
  readonly selectionBefore?: string
  readonly selectedText?: string
  readonly selectionAfter?: string
  readonly replyToMessage?: string
  /** What was said in the same place before, oldest first. */
  readonly history?: readonly string[]
  /** Where it belongs to a session, only those may read it who read that. */
  readonly session?: SessionModel
}

/** What belongs to a draft: whose session it is, and the message that it answers. */
export type ReadDraft = (draftId: string) => Promise<Pick<RefinementContext, 'session' | 'replyToMessage'>>

/** Makes of what was heard what somebody would have written. */
export interface TextRefiner {
  /** Fails when nobody can; what was heard stands then as it is. Each `onText` replaces the last. */
  refine(
    heard: string,
    context: RefinementContext,
    run: {
      readonly signal: AbortSignal
      readonly onText: (text: string) => void
    },
  ): Promise<string>
}

/** What changes around a recording: the sound of other programs, for one. */
export interface RecordingSurroundings {
  /** Called before the first sound; what it answers puts all back. */
  begin(): Promise<() => Promise<void>>
}

/** Lets only the user's own voice through. */
export interface OwnVoice {
  /** For one run; undefined while every voice counts. What may go on is handed to `pass`, in order. */
  open(pass: (sound: Uint8Array) => void): FilteredSound | undefined
}

export interface FilteredSound {
  take(sound: Uint8Array): void
  /** Answers once the last sound has passed: true when somebody has spoken, and nobody was the user. */
  finish(): Promise<boolean>
  dispose(): void
}
