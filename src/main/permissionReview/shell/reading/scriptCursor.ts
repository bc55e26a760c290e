import type { ShellScript } from './types'

/** Deeper nesting than anybody writes. */
const MAX_DEPTH = 24

/** A place in a text that is being read, and whether all of it could be understood so far. */
export class Cursor {
  at = 0
  isReadable = true

  constructor(
    readonly text: string,
    /** Reads the commands of a substitution, up to and with its closing parenthesis. */
    private readonly readCommands: (cursor: Cursor, isSubstitution: boolean) => ShellScript,
    private depth = 0,
  ) {}

  get next(): string {
    return this.text.charAt(this.at)
  }

  get isAtEnd(): boolean {
    return this.at >= this.text.length
  }

  /** What a sticky pattern finds here; the cursor then stands behind it. */
  take(pattern: RegExp): string | undefined {
    pattern.lastIndex = this.at
    const found = pattern.exec(this.text)?.[0]
    if (found !== undefined) this.at += found.length
    return found
  }

  doubt(): void {
    this.isReadable = false
  }

  readSubstitution(): ShellScript | undefined {
    if (this.depth >= MAX_DEPTH) {
      this.doubt()
      return undefined
    }
    this.depth++
    const script = this.readCommands(this, true)
    this.depth--
    return script
  }

  /** Reads a text of its own that was taken out of this one. */
  within<Result>(text: string, read: (cursor: Cursor) => Result): Result | undefined {
    if (this.depth >= MAX_DEPTH) {
      this.doubt()
      return undefined
    }
    const cursor = new Cursor(text, this.readCommands, this.depth + 1)
    const result = read(cursor)
    if (!cursor.isReadable) this.doubt()
    return result
  }

  readWhole(text: string): ShellScript | undefined {
    return this.within(text, (cursor) => this.readCommands(cursor, false))
  }
}
