import { errorCode } from './errorCode'
import type { LogLevel } from './logFormat'

const MAX_LINE_LENGTH = 2000

/** Shows log lines in the terminal and skips them while the terminal cannot keep up. */
export class TerminalMirror {
  private paused = false
  private skipped = 0
  private broken = false

  constructor(
    private readonly output: NodeJS.WritableStream,
    private readonly errors: NodeJS.WritableStream,
  ) {
    // A terminal that was closed answers later, with an event that would otherwise end the process.
    for (const stream of new Set([output, errors])) stream.on('error', (error) => this.giveUp(error))
  }

  write(level: LogLevel, line: string): void {
    if (this.broken) return
    if (this.paused) {
      this.skipped++
      return
    }
    const stream = level === 'error' || level === 'fatal' ? this.errors : this.output
    const shown = line.length > MAX_LINE_LENGTH ? `${line.slice(0, MAX_LINE_LENGTH)} …\n` : line
    try {
      if (stream.write(shown)) return
    } catch (error) {
      this.giveUp(error)
      return
    }
    this.paused = true
    stream.once('drain', () => this.resume())
  }

  private giveUp(error: unknown): void {
    if (errorCode(error) !== 'EPIPE' && errorCode(error) !== 'EIO') throw error
    this.broken = true
  }

  private resume(): void {
    this.paused = false
    if (!this.skipped) return
    const count = this.skipped
    this.skipped = 0
    this.errors.write(
      `[logger] terminal mirror dropped ${count} line(s) under backpressure (files kept full content)\n`,
    )
  }
}
