import type { ConversationMatch } from '@marnu/maker-shared/channels'
import { baseName } from '@marnu/maker-shared/paths'
import { sessionHref } from '@marnu/maker-shared/references/hrefs'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { fuzzyTitleMatch } from '@marnu/maker-shared/textMatches'
import type { MentionMatch } from '../fileMatches'

const MOST_SESSIONS = 4
const MOST_ANSWERS = 5
/** Letters from all over a title are no match. */
const LEAST_SCORE = 0.6
/** Of two that fit alike, the file is meant more often. */
const SESSION_WEIGHT = 0.9
const LABEL_CHARS = 80

export interface OtherSessions {
  readonly rows: readonly SessionRow[]
  /** The one that is written to. */
  readonly ownId: string
  /** What a session without a title is called. */
  readonly untitled: string
}

/** Finds the sessions that fit what was typed; the latest ones as long as nothing was. */
export function createSessionFinder({ rows, ownId, untitled }: OtherSessions): (query: string) => MentionMatch[] {
  const used = rows.filter(({ id, lastUserSendAt, messageCount }) => id !== ownId && (lastUserSendAt || messageCount))
  const toMatch = ({ id, title, workingDir }: SessionRow, score: number): MentionMatch => ({
    kind: 'session',
    path: sessionHref({ sessionId: id }),
    label: title || untitled,
    detail: baseName(workingDir),
    score,
  })
  return (query) => {
    if (!query) return used.slice(0, MOST_SESSIONS).map((row) => toMatch(row, 0))
    // Without gaps and right at the beginning.
    const best = fuzzyTitleMatch(query, query)?.score ?? 1
    const found = used.flatMap((row) => {
      const score = (fuzzyTitleMatch(row.title ?? '', query)?.score ?? 0) / best
      return score >= LEAST_SCORE ? { row, score } : []
    })
    const likeliest = found.sort((a, b) => b.score - a.score).slice(0, MOST_SESSIONS)
    return likeliest.map(({ row, score }) => toMatch(row, score * SESSION_WEIGHT))
  }
}

/** What was said in sessions, from the answer of a search. */
export function toAnswerMatches(results: readonly ConversationMatch[], untitled: string): MentionMatch[] {
  const matches = results.flatMap(({ session, contentHits }) =>
    contentHits
      .filter(({ role }) => role === 'assistant' || role === 'user')
      .map(
        ({ clientId, snippet }): MentionMatch => ({
          kind: 'session',
          path: sessionHref({ sessionId: session.id, messageClientId: clientId }),
          label: snippet.replace(/\s+/g, ' ').trim().slice(0, LABEL_CHARS),
          detail: session.title || untitled,
          score: 0,
          isMessage: true,
        }),
      ),
  )
  // The first message of a session is its title, too.
  return matches.filter(({ label, detail }) => label !== detail).slice(0, MOST_ANSWERS)
}
