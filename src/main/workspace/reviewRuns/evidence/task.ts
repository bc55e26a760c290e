import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { agentTextOf } from '@marnu/maker-shared/userTextParts'
import type { DbClient } from '../../../localDb'
import { isAppsOwnText } from '../followUp'
import { MAX_TASK_CHARS, MAX_TASK_MESSAGES } from '../limits'
import { readReviewCommand } from '../reviewCommand'

/** What the session is about, as far as the reviewer may know it. */
export interface TaskContext {
  /** What the user has asked for, the oldest first. */
  readonly requests: readonly string[]
  readonly lastAnswer: string
  /** The stored contents of the user's messages. */
  readonly contents: readonly string[]
}

/** The user's own words and the agent's last ones. How the agent got there is nothing to the reviewer. */
export async function readTaskContext(db: DbClient, sessionId: string): Promise<TaskContext> {
  const newest = (role: string, limit: number) =>
    db.query<{ content: string; agentMeta: string | null }>(
      `SELECT content, agent_meta AS agentMeta FROM messages
       WHERE session_id = ? AND role = ? AND rewind_at IS NULL
         AND created_at > coalesce((SELECT cleared_at FROM sessions WHERE sessions.id = session_id), -1)
       ORDER BY created_at DESC, messages.rowid DESC LIMIT ?`,
      [sessionId, role, limit],
    )
  const [inputs, answers] = await Promise.all([newest('user', MAX_TASK_MESSAGES), newest('assistant', 8)])
  const requests: string[] = []
  let charsLeft = MAX_TASK_CHARS
  for (const { content, agentMeta } of inputs) {
    const written = readPersistedUserContent(content)
    const text = written ? agentTextOf(written).trim() : ''
    if (!text || isAppsOwnText(text) || readReviewCommand(text) || parseJsonRecord(agentMeta)?.autoResume) continue
    requests.unshift(text.slice(0, charsLeft))
    charsLeft -= text.length
    if (charsLeft <= 0) break
  }
  const lastAnswer = answers.map(({ content }) => content.trim()).find(Boolean) ?? ''
  return { requests, lastAnswer: lastAnswer.slice(0, MAX_TASK_CHARS), contents: inputs.map(({ content }) => content) }
}
