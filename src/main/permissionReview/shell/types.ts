import type { FolderProgram } from '@marnu/maker-shared/interactions'
import type { AlwaysAskedAbout } from '@marnu/maker-shared/permissionReview'

/**
 * What a command may do: run as it is, wait for a model's judgement, or wait for the user. Ordered from harmless to
 * dangerous.
 */
export type ShellVerdict = 'auto-approve' | 'review' | 'ask'

export interface Finding {
  about?: AlwaysAskedAbout
  /** The repository has git start these, and nobody has allowed them yet. */
  programs?: readonly FolderProgram[]
}

export interface ShellAnalysisOptions {
  /** The folder in which the command starts; the first root when it isn't given. */
  readonly cwd?: string
  readonly cwdUnknown?: boolean
  /** Where the command runs. */
  readonly platform?: NodeJS.Platform
  /** Folders besides the roots that may be written. */
  readonly writableRoots?: readonly string[]
  /** Whether the files lie on this computer, so that links can be followed, or out of reach. */
  readonly destructivePathResolution?: 'host' | 'unavailable'
  /** Gets to know what the user has to decide, where that can be said. */
  readonly finding?: Finding
  /** The user has allowed what the repository's own settings have git start. */
  readonly allowsGitPrograms?: boolean
  /** In this shell grep is a function that leaves out what git ignores. */
  readonly grepKeepsToGit?: boolean
  /** Ripgrep takes more options from a file that the environment names. */
  readonly ripgrepConfigActive?: boolean
}

/** Where a command stands that is being judged. */
export interface Scene {
  readonly roots: readonly string[]
  /** Nothing when it can't be known. */
  readonly cwd: string | undefined
  /** An earlier command has changed the folder. */
  readonly hasMoved: boolean
  readonly options: ShellAnalysisOptions
  /** How many commands this one stands in. */
  readonly depth: number
  /** What find hands over is chosen from folders in which the command may write. */
  readonly findsOwnFiles?: boolean
  /** Another program starts the command, which then knows nothing of the functions of the shell. */
  readonly isStarted?: boolean
  /** Paths are names, not the words of a shell: signs such as "$" and "~" in them mean themselves. */
  readonly isLiteral?: boolean
}

/** The user has to agree, and hears why: for the first reason that was found. */
export function askAbout({ options: { finding } }: Scene, about: AlwaysAskedAbout): 'ask' {
  if (finding) finding.about ??= about
  return 'ask'
}

const RANKS: readonly ShellVerdict[] = ['auto-approve', 'review', 'ask']

export const worst = (...verdicts: readonly ShellVerdict[]): ShellVerdict =>
  verdicts.reduce((one, other) => (RANKS.indexOf(other) > RANKS.indexOf(one) ? other : one), 'auto-approve')

/** The worst verdict over all of them. Nothing is judged any more once the user has to be asked. */
export function worstOf<Item>(items: Iterable<Item>, judge: (item: Item) => ShellVerdict): ShellVerdict {
  let verdict: ShellVerdict = 'auto-approve'
  for (const item of items) {
    verdict = worst(verdict, judge(item))
    if (verdict === 'ask') break
  }
  return verdict
}
