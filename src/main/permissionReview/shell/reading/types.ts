export interface ShellWord {
  /** What the program gets. What only the running shell knows stands in it as it was written. */
  readonly text: string
  /** A variable is in it, or only the output of a command whose text is known. */
  readonly unknown?: 'variable' | 'output'
  /** A wildcard, a list in braces or a tilde: the shell puts one or many other words in its place. */
  readonly isPattern: boolean
  /** It is a variable in double quotes and nothing else, which stays one word. */
  readonly isQuotedVariable?: true
  /** The commands whose output it takes. */
  readonly scripts: readonly ShellScript[]
}

export interface Redirection {
  /** Without a descriptor before it. "<<" stands for every here-document. */
  readonly operator: string
  /** The file or descriptor; of a here-document or here-string, the text itself. */
  readonly target: ShellWord
}

export interface ShellCommand {
  readonly assignments: readonly ShellWord[]
  readonly words: readonly ShellWord[]
  readonly redirections: readonly Redirection[]
  readonly separatorAfter?: 'and' | 'or' | 'pipe' | 'background'
  /** Part of a subshell, a block, a loop or a condition, or what follows it runs when it has failed. */
  readonly isGrouped: boolean
}

export interface ShellScript {
  readonly commands: readonly ShellCommand[]
  /** False when a shell may see something else in the text than what stands here. */
  readonly isReadable: boolean
}

/** Makes a word of a text that stands for itself. */
export const plainWord = (text: string): ShellWord => ({ text, isPattern: false, scripts: [] })
