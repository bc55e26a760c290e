import { imChannels } from '@marnu/maker-shared/channels'
import { type ImChannel, type ImDefaultSettings, isImChannel } from '@marnu/maker-shared/im'
import { Listeners } from '../../foundation/listeners'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import type { SessionRecords } from '../../sessions'
import type { ChatDefaults } from '../defaults'
import type { ImConnector, SendPlace } from '../types'
import { type ChatRoute, followsDefaults, routeRecord, routeRecordOf } from './defaultRoute'

/** A conversation of a chat app: the same four lead to the same session. */
export interface Conversation {
  readonly channel: ImChannel
  readonly botContextId: string
  readonly userId: string
  /** A thread with a conversation of its own; empty for the chat. */
  readonly scopeKey: string
}

/** Stands for a bot in the sessions that the relay has begun. No bot of the user's follows them. */
export const RELAY_CONTEXT = 'relay'

export interface FoundSession {
  readonly sessionId: string
  /** The user has taken it over from the desk. */
  readonly isTakenOver: boolean
}

export interface ConversationsDeps {
  readonly captureOwner: CaptureOwner
  readonly records: Pick<SessionRecords, 'createSession'>
  readonly defaults: Pick<ChatDefaults, 'settingsFor' | 'choiceFor'>
  /** Another model, and with it another agent, for a session that exists. */
  readonly changeRoute: (sessionId: string, route: ImDefaultSettings) => Promise<void>
  readonly log: Logger
}

interface NewChat {
  /** In a chat group, where the agent always asks. */
  readonly isGroup?: boolean
  /** A project; without it the session gets a folder of its own. */
  readonly workingDir?: string
}

/** Where in the chat its messages stand. */
export const threadOf = ({ scopeKey }: Pick<Conversation, 'scopeKey'>): Pick<SendPlace, 'threadTs'> => ({
  threadTs: scopeKey || undefined,
})

/** The owner alone reads there. In a group others do, too. */
export const isPrivate = (
  connector: Pick<ImConnector, 'describe'>,
  { userId }: Pick<Conversation, 'userId'>,
): boolean => userId === connector.describe().ownerId

/** Threads share the column with the person. No id of a platform holds a line break. */
const userKeyOf = ({ userId, scopeKey }: Conversation) => (scopeKey ? `${userId}\n${scopeKey}` : userId)

/** The relay's chats count among them, too. */
export type ChatPlace = Omit<Conversation, 'channel'> & { readonly channel: string }

const placeOf = ({ channel, botContextId, userId, scopeKey }: ChatPlace) => [channel, botContextId, userId, scopeKey]

export const isSameConversation = (one: ChatPlace, other: ChatPlace): boolean =>
  placeOf(one).every((part, index) => part === placeOf(other)[index])

/** Which session a conversation works in, and which conversation follows a session. */
export function createConversations({ captureOwner, records, defaults, changeRoute, log }: ConversationsDeps) {
  const listeners = new Listeners<[string]>('chat of a session', log)

  function tellChanged(...sessionIds: readonly (string | undefined)[]): void {
    const owner = captureOwner()
    for (const sessionId of new Set(sessionIds)) {
      if (sessionId === undefined) continue
      owner.push(imChannels.binding.onChanged, { sessionId })
      listeners.call(sessionId)
    }
  }

  async function findTakenOver(conversation: Conversation): Promise<string | undefined> {
    const row = await captureOwner().db.queryOne<{ id: string }>(
      `SELECT id FROM im_bindings JOIN sessions ON id = target_session_id
       WHERE channel = ? AND bot_context_id = ? AND im_bindings.user_id = ? AND scope_key = ?
         AND status <> 'deleted' AND working_dir <> ''`,
      placeOf(conversation),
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

  /** Who follows a session in a chat. */
  async function of(sessionId: string): Promise<(Conversation & Pick<FoundSession, 'isTakenOver'>) | undefined> {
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
    if (!row || !isImChannel(row.source) || row.botContextId === RELAY_CONTEXT) return undefined
    const [userId = '', scopeKey = ''] = row.userKey.split('\n')
    const conversation = { channel: row.source, botContextId: row.botContextId, userId, scopeKey }
    // It has begun another one since, or works in one of the desk.
    const current = await find(conversation)
    return current?.sessionId === sessionId ? { ...conversation, isTakenOver: false } : undefined
  }

  /** It works in its own session again. Answers the one that it has left. */
  async function leave(conversation: Conversation): Promise<string | undefined> {
    const { db } = captureOwner()
    const left = await findTakenOver(conversation)
    const { channel, botContextId, userId, scopeKey } = conversation
    await db.tx('im.deleteBindings', { identities: [{ channel, botContextId, userId, scopeKey }] })
    if (left !== undefined) tellChanged(left, await findOwn(conversation))
    return left
  }

  /** The next message begins a new session. */
  async function startAnew(conversation: Conversation): Promise<void> {
    const { db } = captureOwner()
    const before = await find(conversation)
    await leave(conversation)
    await db.exec("UPDATE sessions SET im_user_id = '' WHERE source = ? AND im_bot_context_id = ? AND im_user_id = ?", [
      conversation.channel,
      conversation.botContextId,
      userKeyOf(conversation),
    ])
    tellChanged(before?.sessionId)
  }

  return {
    find,
    of,
    leave,
    startAnew,
    /** Told of sessions that another chat follows now, or none. */
    onChanged: (listener: (sessionId: string) => void) => listeners.add(listener),
    /** A new session for the conversation, which it works in from now on. */
    async begin(conversation: Conversation, { isGroup = false, workingDir = '' }: NewChat = {}): Promise<FoundSession> {
      const owner = captureOwner()
      const { channel, botContextId } = conversation
      const settings = await defaults.settingsFor(channel)
      const workspaceKind = workingDir ? ('project' as const) : ('dialogue' as const)
      const sessionId = await records.createSession(
        { ...settings, ...(isGroup && { permissionMode: 'ask' }), workspaceKind, workingDir },
        channel,
      )
      const record = routeRecord(defaults.choiceFor(channel), settings)
      await owner.db.exec(
        'UPDATE sessions SET im_bot_context_id = ?, im_user_id = ?, im_default_route = ? WHERE id = ?',
        [botContextId, userKeyOf(conversation), record, sessionId],
      )
      tellChanged(sessionId)
      return { sessionId, isTakenOver: false }
    },
    /** A chat that has kept what the settings gave it goes on with what they say now. */
    async followDefaults({ channel }: Conversation, sessionId: string): Promise<void> {
      const owner = captureOwner()
      const row = await owner.db.queryOne<ChatRoute & { readonly record: string | null }>(
        `SELECT agent_kind AS agentKind, model, provider_id AS providerId, effort, im_default_route AS record
         FROM sessions WHERE id = ?`,
        [sessionId],
      )
      const choice = defaults.choiceFor(channel)
      const record = routeRecordOf(row?.record)
      if (!row || !record || !followsDefaults(record, row, choice)) return
      const settings = await defaults.settingsFor(channel)
      if (settings.model) await changeRoute(sessionId, settings)
      await owner.db.exec('UPDATE sessions SET im_default_route = ? WHERE id = ?', [
        routeRecord(choice, settings),
        sessionId,
      ])
    },
    /** The conversation works in this session from now on, and no other one follows it. Answers which one did, if one did. */
    async takeOver(
      conversation: Conversation,
      sessionId: string,
      cardMessageId: string | null,
    ): Promise<Conversation | undefined> {
      const { db } = captureOwner()
      const [before, follower] = await Promise.all([find(conversation), of(sessionId)])
      const { channel, botContextId, userId, scopeKey } = conversation
      // The chat in which it began gets a new one with its next message, and reads nothing of what is said from now on.
      await db.exec(
        `UPDATE sessions SET im_user_id = ''
         WHERE id = ? AND NOT (source = ? AND im_bot_context_id = ? AND im_user_id = ?)`,
        [sessionId, channel, botContextId, userKeyOf(conversation)],
      )
      await db.tx('im.replaceBinding', {
        ...{ channel, botContextId, userId, scopeKey, targetSessionId: sessionId },
        ...{ attachedAt: Date.now(), attachedViaCardMessageId: cardMessageId },
      })
      tellChanged(before?.sessionId, sessionId)
      return follower && !isSameConversation(follower, conversation) ? follower : undefined
    },
    /** Nobody follows the session in a chat any more. The chat goes on with one of its own. Answers which chat that was. */
    async release(sessionId: string): Promise<Conversation | undefined> {
      const conversation = await of(sessionId)
      if (conversation?.isTakenOver) await leave(conversation)
      else if (conversation) await startAnew(conversation)
      return conversation
    },
    /** All chats of a bot begin anew. What they have worked in stays at the desk. */
    async releaseAll(bot: Pick<Conversation, 'channel' | 'botContextId'>): Promise<void> {
      const { db } = captureOwner()
      const of = [bot.channel, bot.botContextId]
      const left = await db.query<{ id: string }>(
        `SELECT target_session_id AS id FROM im_bindings WHERE channel = ? AND bot_context_id = ?
         UNION SELECT id FROM sessions WHERE source = ? AND im_bot_context_id = ? AND im_user_id <> ''`,
        [...of, ...of],
      )
      await db.exec('DELETE FROM im_bindings WHERE channel = ? AND bot_context_id = ?', of)
      await db.exec("UPDATE sessions SET im_user_id = '' WHERE source = ? AND im_bot_context_id = ?", of)
      tellChanged(...left.map(({ id }) => id))
    },
    /** The user has confirmed there that the session may do everything. It holds as long as the session has that mode. */
    async confirmFullAccess(conversation: Conversation, sessionId: string): Promise<void> {
      await captureOwner().db.exec(
        `INSERT OR REPLACE INTO im_full_access (channel, bot_context_id, user_id, scope_key, session_id)
         VALUES (?, ?, ?, ?, ?)`,
        [...placeOf(conversation), sessionId],
      )
    },
    async isFullAccessConfirmed(conversation: Conversation, sessionId: string): Promise<boolean> {
      const row = await captureOwner().db.queryOne(
        `SELECT 1 FROM im_full_access
         WHERE channel = ? AND bot_context_id = ? AND user_id = ? AND scope_key = ? AND session_id = ?`,
        [...placeOf(conversation), sessionId],
      )
      return row !== undefined
    },
  }
}

export type Conversations = ReturnType<typeof createConversations>
