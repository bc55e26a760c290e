import type { ImChannel } from '@marnu/maker-shared/im'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Conversation } from './conversations'

/** An answer that a chat waits for. It outlasts the app. */
export interface OpenReply<Service extends string = ImChannel> extends Omit<Conversation, 'channel'> {
  readonly channel: Service
  readonly clientId: string
  readonly sessionId: string
  readonly userMessageId: string | null
  /** The message in which the answer grows. */
  liveMessageId: string | null
  /** So much of the answer is there for good. */
  sentChars: number
}

/** Platforms repeat for at most a day what they think nobody has received. */
const KNOWN_MS = 2 * 24 * 60 * 60_000

const COLUMNS = `client_id AS clientId, session_id AS sessionId, channel, bot_context_id AS botContextId,
  user_id AS userId, scope_key AS scopeKey, user_message_id AS userMessageId, live_message_id AS liveMessageId,
  sent_chars AS sentChars`

export function createOpenReplies<Service extends string = ImChannel>(captureOwner: CaptureOwner) {
  type Reply = OpenReply<Service>
  return {
    async list(): Promise<readonly Reply[]> {
      const { db } = captureOwner()
      await db.exec('DELETE FROM im_replies WHERE done_at < ?', [Date.now() - KNOWN_MS])
      return db.query<Reply>(`SELECT ${COLUMNS} FROM im_replies WHERE done_at IS NULL ORDER BY created_at, rowid`)
    },
    /** Also one that has ended, for a while. */
    find: (clientId: string): Promise<Reply | undefined> =>
      captureOwner().db.queryOne<Reply>(`SELECT ${COLUMNS} FROM im_replies WHERE client_id = ?`, [clientId]),
    /** False for a message that came before: the platform repeats what it thinks nobody has received. */
    async add(reply: Reply): Promise<boolean> {
      const { clientId, sessionId, channel, botContextId, userId, scopeKey, userMessageId } = reply
      const { changes } = await captureOwner().db.exec(
        `INSERT INTO im_replies (client_id, session_id, channel, bot_context_id, user_id, scope_key, user_message_id, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (client_id) DO NOTHING`,
        [clientId, sessionId, channel, botContextId, userId, scopeKey, userMessageId, Date.now()],
      )
      return changes > 0
    },
    /**
     * An order, an answer in words or a press: it has no answer to wait for, and does nothing when it comes again. False when
     * it is known.
     */
    async noteHandled(clientId: string, place: Pick<Reply, 'channel' | 'botContextId' | 'userId'>): Promise<boolean> {
      const now = Date.now()
      const { changes } = await captureOwner().db.exec(
        `INSERT INTO im_replies (client_id, session_id, channel, bot_context_id, user_id, created_at, done_at)
         VALUES (?, '', ?, ?, ?, ?, ?) ON CONFLICT (client_id) DO NOTHING`,
        [clientId, place.channel, place.botContextId, place.userId, now, now],
      )
      return changes > 0
    },
    /** How far it has come. */
    async note({ clientId, liveMessageId, sentChars }: Reply): Promise<void> {
      await captureOwner().db.exec('UPDATE im_replies SET live_message_id = ?, sent_chars = ? WHERE client_id = ?', [
        liveMessageId,
        sentChars,
        clientId,
      ])
    },
    async end({ clientId }: Pick<Reply, 'clientId'>): Promise<void> {
      await captureOwner().db.exec('UPDATE im_replies SET done_at = ? WHERE client_id = ?', [Date.now(), clientId])
    },
  }
}

export type OpenReplies = ReturnType<typeof createOpenReplies>
