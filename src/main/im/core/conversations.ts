import { imChannels } from '@marnu/maker-shared/channels'
import { type ImChannel, isImChannel } from '@marnu/maker-shared/im'
import type { SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { SessionRecords } from '../../sessions'

/** A conversation of a chat app: the same four lead to the same session. */
export interface Conversation {
  readonly channel: ImChannel
  readonly botContextId: string
  readonly userId: string
  /** A thread with a conversation of its own; empty for the chat. */
  readonly scopeKey: string
}

export interface FoundSession {
  readonly sessionId: string
  /** The user has taken it over from the desk. */
  readonly isTakenOver: boolean
}

/** With what a session begins that a chat makes. */
export type ChatDefaults = Pick<SessionCreateOptions, 'agentKind' | 'permissionMode'> &
  Partial<Pick<SessionCreateOptions, 'model' | 'providerId' | 'effort'>>

export interface ConversationsDeps {
  readonly captureOwner: CaptureOwner
  readonly records: Pick<SessionRecords, 'createSession'>
  readonly defaultsFor: (conversation: Conversation, isGroup: boolean) => Promise<ChatDefaults>
}

/** Threads share the column with the person. No id of a platform holds a line break. */
const userKeyOf = ({ userId, scopeKey }: Conversation) => (scopeKey ? `${userId}\n${scopeKey}` : userId)

/** Which session a conversation works in, and which conversation follows a session. */
export function createConversations({ captureOwner, records, defaultsFor }: ConversationsDeps) {
  async function findTakenOver({ channel, botContextId, userId, scopeKey }: Conversation): Promise<string | undefined> {
    const row = await captureOwner().db.queryOne<{ id: string }>(
      `SELECT id FROM im_bindings JOIN sessions ON id = target_session_id
       WHERE channel = ? AND bot_context_id = ? AND im_bindings.user_id = ? AND scope_key = ?
         AND status <> 'deleted' AND working_dir <> ''`,
      [channel, botContextId, userId, scopeKey],
    )
    return row?.id
  }

  /** The newest one: a chat that begins anew leaves the earlier ones in the list. */
  async function findOwn(conversation: Conversation): Promise<string | undefined> {
    const row = await captureOwner().db.queryOne<{ id: string }>(
      `SELECT id FROM sessions
       WHERE source = ? AND im_bot_context_id = ? AND im_user_id = ? AND status = 'active' AND working_dir <> ''
       ORDER BY created_at DESC, rowid DESC LIMIT 1`,
      [conversation.channel, conversation.botContextId, userKeyOf(conversation)],
    )
    return row?.id
  }

  async function find(conversation: Conversation): Promise<FoundSession | undefined> {
    const takenOver = await findTakenOver(conversation)
    if (takenOver) return { sessionId: takenOver, isTakenOver: true }
    const own = await findOwn(conversation)
    return own === undefined ? undefined : { sessionId: own, isTakenOver: false }
  }

  return {
    find,
    /** A new session for the conversation, which it works in from now on. */
    async begin(conversation: Conversation, isGroup = false): Promise<FoundSession> {
      const owner = captureOwner()
      const { effort = null, model = '', ...defaults } = await defaultsFor(conversation, isGroup)
      const sessionId = await records.createSession(
        { ...defaults, model, effort, workspaceKind: 'dialogue', workingDir: '' },
        conversation.channel,
      )
      await owner.db.exec('UPDATE sessions SET im_bot_context_id = ?, im_user_id = ? WHERE id = ?', [
        conversation.botContextId,
        userKeyOf(conversation),
        sessionId,
      ])
      return { sessionId, isTakenOver: false }
    },
    /** Nobody follows the session in a chat any more. The chat goes on with one of its own. */
    async release(sessionId: string): Promise<void> {
      const owner = captureOwner()
      await owner.db.exec('DELETE FROM im_bindings WHERE target_session_id = ?', [sessionId])
      owner.push(imChannels.binding.onChanged, { sessionId })
    },
    /** Who follows a session in a chat. */
    async of(sessionId: string): Promise<(Conversation & Pick<FoundSession, 'isTakenOver'>) | undefined> {
      const { db } = captureOwner()
      const bound = await db.queryOne<Conversation>(
        `SELECT channel, bot_context_id AS botContextId, user_id AS userId, scope_key AS scopeKey
         FROM im_bindings WHERE target_session_id = ?`,
        [sessionId],
      )
      if (bound) return { ...bound, isTakenOver: true }
      const row = await db.queryOne<{ source: string; botContextId: string; userKey: string }>(
        `SELECT source, im_bot_context_id AS botContextId, im_user_id AS userKey FROM sessions
         WHERE id = ? AND im_bot_context_id <> '' AND im_user_id <> ''`,
        [sessionId],
      )
      if (!row || !isImChannel(row.source)) return undefined
      const [userId = '', scopeKey = ''] = row.userKey.split('\n')
      const conversation = { channel: row.source, botContextId: row.botContextId, userId, scopeKey }
      // It has begun another one since, or works in one of the desk.
      const current = await find(conversation)
      return current?.sessionId === sessionId ? { ...conversation, isTakenOver: false } : undefined
    },
  }
}

export type Conversations = ReturnType<typeof createConversations>
