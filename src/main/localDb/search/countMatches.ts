import { matchFoldedText } from '@marnu/maker-shared/foldedText'
import type { Database } from 'better-sqlite3'
import { messageSearchText } from './messageSearchText'
import { plainMarkdown } from './plainMarkdown'

/** How often a message says the text, for whoever looks through one conversation. */
export function registerCountMatches(connection: Database): void {
  connection.function('count_matches', { deterministic: true }, (role: unknown, content: unknown, query: unknown) => {
    const text = messageSearchText(role, content)
    return matchFoldedText(role === 'user' ? text : plainMarkdown(text), String(query)).length
  })
}
