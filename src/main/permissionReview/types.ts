/** What an agent wants to do, in the same form for all agents. */
export type ReviewedAction =
  | { readonly kind: 'exec'; readonly command: string; readonly cwd?: string; readonly cwdUnknown?: true }
  /** `pattern`: it shows the lines in which this stands, of all files below the path that git doesn't ignore. */
  | { readonly kind: 'read'; readonly path?: string; readonly pattern?: string }
  | { readonly kind: 'file-write'; readonly path: string }
  | { readonly kind: 'network'; readonly operation: string; readonly target: string }
  /** It only changes what the agent keeps in mind. */
  | { readonly kind: 'session-state' }
  /** `requireConsent`: no rule and no model knows what it would do. */
  | { readonly kind: 'other'; readonly description: string; readonly requireConsent?: true }

/** The folders of a session. */
export interface Workspace {
  readonly workingDir: string
  readonly writableDirs: readonly string[]
  readonly extraDirs: readonly string[]
}
