/*
 * Cuts the texts of here-documents out of the lines below the one that announces them. A caller
 * announces each one where its operator stands, and asks for the reading once the cursor is behind
 * the line break. The texts are then taken in the order of their announcement, because all share
 * one cursor, and each goes back through its callback.
 */
import type { Cursor } from './scriptCursor'
import { readHereDocument } from './scriptWords'
import { plainWord, type ShellWord } from './types'

const DELIMITER = /(?:'[\w.:!@%+-]+'|"[\w.:!@%+-]+"|\\?[\w.:!@%+-]+)(?=[ \t\n;&|<>)]|$)/y

interface Announced {
  readonly delimiter: string
  readonly isQuoted: boolean
  readonly hasTabs: boolean
  readonly deliver: (text: ShellWord) => void
}

/** The here-documents of a line: their texts begin on the next one. */
export class HereDocuments {
  private announced: Announced[] = []

  constructor(private readonly cursor: Cursor) {}

  get isWaiting(): boolean {
    return this.announced.length > 0
  }

  /** Reads the word that will end the text. */
  announce(hasTabs: boolean, deliver: (text: ShellWord) => void): void {
    const written = this.cursor.take(DELIMITER)
    if (written === undefined) this.cursor.doubt()
    else {
      // Written as 'E' or \E, the delimiter becomes E and so differs from what was written, which
      // marks it as quoted.
      const delimiter = written.replace(/^\\|['"]/g, '')
      this.announced.push({ delimiter, isQuoted: delimiter !== written, hasTabs, deliver })
    }
  }

  read(): void {
    for (const one of this.announced) {
      const text = this.takeLines(one)
      // A line that goes on behind its end may swallow the last one.
      if (!one.isQuoted && text.includes('\\\n')) this.cursor.doubt()
      const word = one.isQuoted ? plainWord(text) : this.cursor.within(text, readHereDocument)
      one.deliver(word ?? plainWord(text))
    }
    this.announced = []
  }

  private takeLines({ delimiter, hasTabs }: Announced): string {
    const { cursor } = this
    const start = cursor.at
    while (!cursor.isAtEnd) {
      const lineStart = cursor.at
      const found = cursor.text.indexOf('\n', lineStart)
      const lineEnd = found < 0 ? cursor.text.length : found
      // This may lie one beyond the text when the last line has no break; isAtEnd allows for that.
      cursor.at = lineEnd + 1
      const line = cursor.text.slice(lineStart, lineEnd)
      if ((hasTabs ? line.replace(/^\t+/, '') : line) === delimiter) return cursor.text.slice(start, lineStart)
    }
    // Without a closing line, all the rest counts as the text.
    cursor.doubt()
    return cursor.text.slice(start)
  }
}
