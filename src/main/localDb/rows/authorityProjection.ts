/*
 * Gives SQL a function that folds message rows into one record of what the user asked for. It
 * either folds a full list or adds one row to an earlier result; both paths normalise the metadata
 * first, pass over synthetic rows and share the wording rules of the review helpers. A rule about
 * intent that changes in one path must change in the other, or their results drift apart.
 */
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { Database } from 'better-sqlite3'
import {
  acceptedAnswer,
  ambiguousAnswers,
  append,
  clearsIntent,
  isSynthetic,
  type ReviewRow,
  restore,
  reviewState,
} from './reviewIntent'

/** What the user has authorised in a session, folded from its message rows. */
interface AuthorityProjection {
  readonly sessionIntent: string
  readonly reviewIntent: string
  readonly reviewUnverified: boolean
  readonly sessionAmbiguous: boolean
  readonly lastEventAt: number
}

/**
 * `marnu_authority_projection_v1(rows, session id, previous, row)` answers the projection as JSON text: of all the rows,
 * or, where these are null, of the previous projection and one more row.
 */
export function registerAuthorityProjection(connection: Database): void {
  // SQLite keeps functions per connection, so this must run before a statement that names the
  // function is prepared there.
  connection.function(
    'marnu_authority_projection_v1',
    { deterministic: true },
    (rows: unknown, sessionId: unknown, previous: unknown, row: unknown) =>
      JSON.stringify(
        rows === null
          ? extendProjection(JSON.parse(String(previous)), toReviewRow(JSON.parse(String(row))), sessionId)
          : projectAuthority(JSON.parse(String(rows)).map(toReviewRow), sessionId),
      ),
  )
}

function projectAuthority(allRows: readonly ReviewRow[], sessionId: unknown): AuthorityProjection {
  const rows = allRows.filter((row) => !isSynthetic(row))
  const own = rows.filter((row) => row.sessionId === sessionId)
  // The review intent draws on the rows of every session passed in, the session intent on its own
  // alone.
  const review = reviewState(rows)
  return {
    sessionIntent: restore(own),
    reviewIntent: review.intent,
    reviewUnverified: review.unverified,
    sessionAmbiguous: ambiguousAnswers(own),
    lastEventAt: rows.reduce((last, row) => Math.max(last, acceptedAnswer(row)?.acceptedAt ?? row.createdAt ?? 0), 0),
  }
}

function extendProjection(previous: AuthorityProjection, row: ReviewRow, sessionId: unknown): AuthorityProjection {
  // The time of the last event stays as well, just as the full fold filters such rows out first.
  if (isSynthetic(row)) return previous
  const clears = clearsIntent(row)
  // A single row gives either its stored text or an empty intent marked unverified; the latter
  // leaves the earlier review intent standing.
  const review = reviewState([row])
  const follows = row.sessionId === sessionId && !previous.sessionAmbiguous
  return {
    ...previous,
    sessionIntent: follows ? append(clears ? '' : previous.sessionIntent, restore([row])) : previous.sessionIntent,
    reviewUnverified: previous.reviewUnverified || review.unverified,
    reviewIntent:
      !review.unverified || review.intent
        ? append(clears ? '' : previous.reviewIntent, review.intent)
        : previous.reviewIntent,
    lastEventAt: row.createdAt ?? previous.lastEventAt,
  }
}

/**
 * Metadata may come as JSON text or as a record. Text that does not parse becomes null, so the row
 * counts as having no stored words.
 */
function toReviewRow(raw: ReviewRow): ReviewRow {
  const meta: unknown = raw.agentMeta
  return {
    ...raw,
    agentMeta: typeof meta === 'string' ? (parseJsonRecord(meta) ?? null) : isRecord(meta) ? meta : null,
  }
}
