/*
 * Gives the stored sentence on where a session stands, and has a model write a new one when a turn
 * has ended since. The sentence is stored as JSON together with the end of the turn it was made
 * for, and comparing that time with the session's own tells whether it is outdated. Whatever goes
 * wrong with a new sentence, the caller gets the known one, or null if there is none.
 */
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { Locale } from '@marnu/maker-shared/texts'
import type { CaptureOwner } from '../../foundation/ownerWork'
import { runAsBackgroundDbWork } from '../../localDb'
import type { RequestText } from '../../providers'
import type { SessionRecords } from '../types'
import { MAX_ACCEPTED_SUMMARY_CHARS, SUMMARY_MAX_TOKENS, SUMMARY_PAUSE_MS } from './limits'
import { readSessionFacts } from './sessionFacts'
import { readConversation, tellConversation } from './titledConversation'
import { withoutQuotes } from './titleOutput'
import { buildSummaryPrompt, SUMMARY_SYSTEM_PROMPT } from './titlePrompt'

interface SummariesDeps {
  readonly captureOwner: CaptureOwner
  readonly records: Pick<SessionRecords, 'whenStored'>
  readonly requestText: RequestText
  readonly locale: () => Locale
  readonly signal: AbortSignal
}

/** Where sessions stand, each in a sentence that a small model makes when somebody looks, and that is kept until the next turn. */
export function createSummaries({ captureOwner, records, requestText, locale, signal }: SummariesDeps) {
  // Requests that still run, by session, so that callers who come meanwhile get the same promise.
  const underway = new Map<string, Promise<string | null>>()
  // When a new sentence was last tried for, by session. It is kept in memory only, so a restart
  // forgets the pauses.
  const madeAt = new Map<string, number>()

  async function summarize(sessionId: string): Promise<string | null> {
    // Taken before the first wait, so that the check after the answer can tell whether the owner
    // has changed in between.
    const owner = captureOwner()
    await records.whenStored()
    const row = await owner.db.queryOne<{ summary: string | null }>('SELECT summary FROM sessions WHERE id = ?', [
      sessionId,
    ])
    const { text, turnEndedAt } = parseJsonRecord(row?.summary) ?? {}
    const known = typeof text === 'string' ? text : null
    const facts = await readSessionFacts(owner.db, sessionId)
    // While it works, the model is needed for that.
    if (!facts?.turnEndedAt || facts.turnEndedAt === turnEndedAt || isWorking(facts)) return known
    if (Date.now() - (madeAt.get(sessionId) ?? 0) < SUMMARY_PAUSE_MS) return known
    // Set before the model is asked, so a failed or refused answer starts the pause too and isn't
    // asked for again at once.
    madeAt.set(sessionId, Date.now())
    const conversation = await runAsBackgroundDbWork(() => readConversation(owner.db, sessionId))
    if (!conversation.opening) return known
    const answer = await requestText({
      purpose: 'session summary',
      system: SUMMARY_SYSTEM_PROMPT,
      prompt: buildSummaryPrompt(tellConversation(conversation), locale()),
      maxTokens: SUMMARY_MAX_TOKENS,
      accepts: (said) => validate(said) !== undefined,
      session: facts.model,
      signal,
    })
    // Validated again although the request has accepted it, because this call also strips the
    // quotes from what is stored.
    const summary = answer.ok ? validate(answer.text) : undefined
    if (!summary || !owner.isCurrent()) return known
    const stored = JSON.stringify({ text: summary, turnEndedAt: facts.turnEndedAt })
    await owner.db.exec("UPDATE sessions SET summary = ? WHERE id = ? AND status <> 'deleted'", [stored, sessionId])
    return summary
  }

  return (sessionId: string): Promise<string | null> => {
    const present = underway.get(sessionId)
    if (present) return present
    // The entry goes when the request settles, also when it fails; otherwise a failure would be
    // handed to all later callers.
    const next = summarize(sessionId).finally(() => underway.delete(sessionId))
    underway.set(sessionId, next)
    return next
  }
}

/**
 * A turn that started at 20 is underway while the last end is 15, and over once the end is 25. A
 * session without any turn compares 0 with 0 and isn't working.
 */
const isWorking = ({ turnStartedAt, turnEndedAt }: { turnStartedAt: number | null; turnEndedAt: number | null }) =>
  (turnStartedAt ?? 0) > (turnEndedAt ?? 0)

/** One line of words. */
function validate(text: string): string | undefined {
  // Quotes go first, so they don't count towards the length. An answer that is too long or has a
  // second line is refused whole, not cut.
  const line = withoutQuotes(text.trim())
  const isSentence = line !== '' && !/[\r\n]|<\/?(?:conversation_opening|recent_conversation)>/.test(line)
  return isSentence && line.length <= MAX_ACCEPTED_SUMMARY_CHARS ? line : undefined
}
