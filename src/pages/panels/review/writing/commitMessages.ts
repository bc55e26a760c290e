import { LocalPreference } from '../../../stores/LocalPreference'

const MOST_SESSIONS = 50

/** Messages that belong to no commit yet, the latest first. Each waits for its writer, in whichever window. */
const messages = new LocalPreference<readonly (readonly [sessionId: string, text: string])[]>(
  'marnu.review.messages',
  (stored) => (Array.isArray(stored) ? stored.filter(isMessage) : []),
)

function isMessage(entry: unknown): entry is readonly [string, string] {
  return Array.isArray(entry) && entry.length === 2 && entry.every((part) => typeof part === 'string')
}

export const commitMessageOf = (sessionId: string): string =>
  messages.getSnapshot().find(([known]) => known === sessionId)?.[1] ?? ''

export function keepCommitMessage(sessionId: string, text: string): void {
  const others = messages.getSnapshot().filter(([known]) => known !== sessionId)
  messages.set(text ? [[sessionId, text] as const, ...others].slice(0, MOST_SESSIONS) : others)
}
