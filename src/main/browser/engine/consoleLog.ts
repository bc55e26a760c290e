import type { ConsoleMessage, Page } from 'playwright-core'

const MAX_MESSAGES = 500
const MAX_TEXT = 10_000
const LEVELS: Readonly<Record<string, number>> = { debug: 0, trace: 0, warning: 2, assert: 3, error: 3 }

export interface ConsoleRecord {
  /** From 0 for what only developers ask for to 3 for errors. */
  readonly level: number
  readonly source: string
  readonly message: string
  readonly line: number
  readonly sourceId: string
  readonly ts: number
}

/** What a page says to developers. Reading empties it. */
export class ConsoleLog {
  #messages: ConsoleRecord[] = []

  constructor(page: Page, isSecret: () => boolean) {
    const add = (message: ConsoleRecord) => {
      // What people type in secret can stand in it.
      if (isSecret()) return
      this.#messages.push(message)
      if (this.#messages.length > MAX_MESSAGES) this.#messages.shift()
    }
    page.on('console', (message) => add(recordOf(message)))
    page.on('pageerror', (error) => {
      const message = (error.stack || String(error)).slice(0, MAX_TEXT)
      add({ level: 3, source: 'exception', message, line: 0, sourceId: '', ts: Date.now() })
    })
  }

  take(): readonly ConsoleRecord[] {
    const messages = this.#messages
    this.#messages = []
    return messages
  }
}

function recordOf(message: ConsoleMessage): ConsoleRecord {
  const { url, lineNumber } = message.location()
  const level = LEVELS[message.type()] ?? 1
  const text = message.text().slice(0, MAX_TEXT)
  return { level, source: 'guest', message: text, line: lineNumber, sourceId: displayUrl(url), ts: Date.now() }
}

/** Without the name and the password that can stand in an address. */
export function displayUrl(url: string): string {
  if (!URL.canParse(url)) return url
  const shown = new URL(url)
  if (!shown.username && !shown.password) return url
  shown.username = ''
  shown.password = ''
  return shown.href
}
