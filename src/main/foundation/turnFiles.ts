/** What a turn has changed in its repository, by whatever means. Paths are absolute, with links followed. */
export interface TurnFiles {
  /** Other ones than before the turn, or gone, or new. Who did that in the meantime, nobody tells. */
  readonly changed: readonly string[]
  /** The same, but of these it isn't known what they held. */
  readonly skipped: readonly { readonly path: string; readonly reason: string }[]
  /** Of these files, those that the turn has left as they were. */
  listSame(files: readonly string[]): Promise<readonly string[]>
  /** Tells what changed files held before: null for one that was not there. Those are left out of which nobody knows. */
  read(files: readonly string[], onFile: (file: string, before: FileBefore | null) => void): Promise<void>
}

export interface FileBefore {
  readonly bytes: Buffer
  readonly mode: number
}
