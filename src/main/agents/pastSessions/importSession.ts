/*
 * Brings one conversation from an agent's record into the local database. The reader hands over
 * the rows batch by batch; each batch becomes messages, is stored in a transaction of its own and
 * is then noted in a `TakenMessages`, the tally that the closing steps work from. A new session
 * gets its row last, once the messages lie there and the tally is complete. An existing one gets
 * its time raised, and its windows are told of the added messages. When a step throws, the stored
 * messages are taken back before the error goes on.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { type PastSessionModel, sessionChannels } from '@marnu/maker-shared/channels'
import { isPreviewRole } from '@marnu/maker-shared/messageRoles'
import { encodePersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import type { SessionMessage, SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { OwnerWork } from '../../foundation/ownerWork'
import { freeSessionId, removeMessages, repeatAfterLoss, runAsBackgroundDbWork } from '../../localDb'
import { tellOutsideNews } from '../../sessions'
import { updatePiCopy } from './piCopies'
import { titleOf } from './recordTexts'
import type { StoredSession } from './storedSessions'
import type { Conversation, ImportedPicture, ImportedRow, Reader } from './types'

const { messages: messageChannels, sessionsPush } = sessionChannels.localDb
/**
 * Put before the key of a row to make its client id: key `a1` becomes `import:a1`.
 */
const CLIENT_ID_PREFIX = 'import:'

export interface ImportRequest {
  readonly conversation: Conversation
  /** What an earlier import has made of it. */
  readonly stored: Pick<StoredSession, 'id'> | undefined
  /** What was said until then is known, and all that was said since was said elsewhere. */
  readonly since?: number
  /** The agent goes on without reading its record again. */
  readonly mustTell?: boolean
  readonly model: PastSessionModel
  readonly signal: AbortSignal
  readonly onProgress: (part: number) => void
}

export interface ImportTools {
  readonly userDataDir: string
  readonly reader: Pick<Reader, 'read'>
  readonly storePicture: (bytes: Uint8Array, mimeType: string) => Promise<{ readonly url: string }>
}

/**
 * Makes a session of a conversation, or adds to it what was said since. Nothing remains of one that breaks off. Answers how
 * many messages an older session has got.
 */
export async function importSession(tools: ImportTools, owner: OwnerWork, request: ImportRequest): Promise<number> {
  const { conversation, stored, since, mustTell = false, signal, onProgress } = request
  const { agent, file } = conversation
  const { db } = owner
  const sessionId = stored?.id ?? (await freeSessionId(db, conversation.key))
  // Only an update collects the messages it adds. A new session can be undone by its id alone.
  const taken = new TakenMessages(stored !== undefined)
  // The pictures are stored here, before the transaction begins, so it doesn't stay open while
  // files are written. Messages are made one after another, which keeps their order.
  const take = async (rows: readonly ImportedRow[]) => {
    const messages: StoredMessage[] = []
    for (const row of rows) messages.push(await toMessage(tools, row))
    const args = {
      sessionId,
      clientIdPrefix: CLIENT_ID_PREFIX,
      isAllForeign: since !== undefined,
      messages: messages.map((message) => ({ ...message, agentKind: toStoredAgentKind(agent) })),
    }
    // `args` is built outside the repeated call, so a second attempt carries the same ids as the
    // first. The answer names the messages that were really inserted.
    const { insertedClientIds } = await repeatAfterLoss(() => owner.db.tx('message.import', args))
    taken.note(messages, new Set(insertedClientIds))
  }
  try {
    await tools.reader.read(
      { agent, file, withoutOwn: stored !== undefined },
      async ({ rows: read, progress }) => {
        // The limit itself is excluded: with `since` 1000, a row of 1000 is dropped and one of
        // 1001 kept. Without `since`, rows that have no time above 0 fall out.
        const rows = read.filter(({ createdAt }) => createdAt > (since ?? 0))
        // A batch of which nothing is left opens no transaction, but still moves the progress on.
        if (rows.length) await runAsBackgroundDbWork(() => take(rows))
        onProgress(progress)
      },
      signal,
    )
    // A read that ended normally in spite of a cancel must not be taken for a whole one. After
    // this line the signal isn't looked at again, so a later cancel no longer stops this import.
    signal.throwIfAborted()
    // `count` covers preview roles only, so a new record with nothing but other rows fails here.
    // For an update, finding nothing is a normal outcome.
    if (!taken.count && !stored) throw new Error('the record holds no messages')
    if (stored) {
      const { added } = taken
      // Asked even when nothing was added, because for pi the question also brings the app's copy
      // up to date. With `mustTell` it isn't asked at all, and that copy stays as it is.
      const isKnown = !mustTell && (await reachesAgent(tools, owner, sessionId, conversation))
      if (added.length && !isKnown) await tellOutsideNews(tools.userDataDir, owner, sessionId, added)
      await finishUpdate(owner, sessionId, conversation, taken)
    } else {
      // The copy comes before the row: if it fails, no session has been shown yet.
      if (agent === 'pi') await updatePiCopy(file, piSessionsDir(tools), { isNew: true })
      await insertSession(owner, sessionId, request, taken)
    }
    // For a new session this is 0, however many messages it got, since `added` fills only on an
    // update.
    return taken.added.length
  } catch (error) {
    // The database may be that of another owner by now. What lies there is removed before the next import.
    await runAsBackgroundDbWork(() => (stored ? taken.remove(db, sessionId) : removeMessages(db, sessionId))).catch(
      () => {},
    )
    // The first error goes on, even when the removal failed as well.
    throw error
  }
}

/** In which the app keeps the conversations of pi. */
const piSessionsDir = ({ userDataDir }: ImportTools) => path.join(userDataDir, 'pi', 'sessions')

/** Whether the session goes on from the record that was read. It may have another agent by now, or a new conversation. */
async function reachesAgent(
  tools: ImportTools,
  { db }: OwnerWork,
  sessionId: string,
  { agent, id, file }: Conversation,
): Promise<boolean> {
  const row = await db.queryOne<{ agentKind: string; agentSessionId: string | null }>(
    'SELECT agent_kind AS agentKind, sdk_session_id AS agentSessionId FROM sessions WHERE id = ?',
    [sessionId],
  )
  // A session whose row is gone gives `undefined` here and so counts as not reached.
  if (row?.agentKind !== toStoredAgentKind(agent) || row.agentSessionId !== id) return false
  // The other agents need only the matching ids. With pi, the result of updating the copy decides.
  return agent !== 'pi' || updatePiCopy(file, piSessionsDir(tools), { isNew: false })
}

/**
 * `content` is what the table holds, for a user's message the encoded form with its pictures.
 * `text` stays plain for titles and for the windows.
 */
interface StoredMessage extends Pick<ImportedRow, 'role' | 'content' | 'createdAt'> {
  readonly id: string
  readonly clientId: string
  readonly toolUseId: string | null
  readonly agentMeta: string | null
  /** What the user typed. */
  readonly text: string
}

async function toMessage({ storePicture }: ImportTools, row: ImportedRow): Promise<StoredMessage> {
  const { key, role, content: text, createdAt, toolUseId = null, agentMeta = {}, pictures = [] } = row
  // Each picture gives a list of one or none, and `flat` closes the gaps: of three with the second
  // refused, the first and third remain, in order.
  const images = await Promise.all(pictures.map((picture) => keepPicture(storePicture, picture)))
  return {
    id: randomUUID(),
    clientId: CLIENT_ID_PREFIX + key,
    role,
    text,
    content: role === 'user' ? encodePersistedUserContent({ text, images: images.flat() }) : text,
    createdAt,
    toolUseId,
    agentMeta: Object.keys(agentMeta).length ? JSON.stringify(agentMeta) : null,
  }
}

/** One that the media store doesn't take is left out; the message keeps its text. */
async function keepPicture(storePicture: ImportTools['storePicture'], { bytes, mimeType }: ImportedPicture) {
  try {
    const { url } = await storePicture(bytes, mimeType)
    return [{ url, mimeType }]
  } catch {
    return []
  }
}

/** What has become of the messages so far. */
class TakenMessages {
  /**
   * Counts what was read with a preview role, whether or not it was stored before.
   */
  count = 0
  firstAt = 0
  lastAt = 0
  lastPromptAt: number | null = null
  preview = ''
  /** Of a session that was there before: to be told to the windows, or to be taken back. */
  readonly added: StoredMessage[] = []
  readonly #isUpdate: boolean

  constructor(isUpdate: boolean) {
    this.#isUpdate = isUpdate
  }

  /**
   * Expects the batches in the order of the record: `lastAt` and `preview` come from the last
   * message noted, not from the greatest time. User messages at 100 and 300 with an answer at 200
   * between them give `firstAt` 100 and `lastPromptAt` 300.
   */
  note(messages: readonly StoredMessage[], inserted: ReadonlySet<string>): void {
    for (const message of messages) {
      const { role, text, createdAt } = message
      this.firstAt ||= createdAt
      this.lastAt = createdAt
      if (role === 'user') this.lastPromptAt = createdAt
      if (isPreviewRole(role)) {
        this.count++
        // A text that yields no title leaves the earlier preview standing.
        this.preview = titleOf(text) || this.preview
      }
      // A message from an earlier import isn't in `inserted`. If it were added here, it would be
      // announced twice, and a failure would delete it.
      if (this.#isUpdate && inserted.has(message.clientId)) this.added.push(message)
    }
  }

  /**
   * Removes only what this import has added; older messages of the session stay. The ids travel as
   * one JSON text, so the statement has two parameters however many there are.
   */
  async remove(db: OwnerWork['db'], sessionId: string): Promise<void> {
    const ids = JSON.stringify(this.added.map(({ clientId }) => clientId))
    const sql = 'DELETE FROM messages WHERE session_id = ? AND client_id IN (SELECT value FROM json_each(?))'
    if (this.added.length) await db.exec(sql, [sessionId, ids])
  }
}

async function insertSession(
  owner: OwnerWork,
  sessionId: string,
  { conversation, model: chosen }: ImportRequest,
  taken: TakenMessages,
): Promise<void> {
  const { agent, id, title, workingDir, isDialogue, isArchived } = conversation
  // The table takes the times as numbers of milliseconds, the windows get them as ISO text.
  const toIso = (time: number) => new Date(time).toISOString()
  const session: SessionRow = {
    ...chosen,
    id: sessionId,
    title,
    workingDir,
    workspaceKind: isDialogue ? 'dialogue' : 'project',
    status: isArchived ? 'archived' : 'active',
    agentKind: toStoredAgentKind(agent),
    sdkSessionId: id,
    fastMode: false,
    planMode: false,
    source: 'desktop',
    contextTokens: 0,
    contextWindow: 0,
    turnStartedAt: null,
    turnEndedAt: null,
    pinnedAt: null,
    lastUserSendAt: taken.lastPromptAt === null ? null : toIso(taken.lastPromptAt),
    createdAt: toIso(taken.firstAt),
    updatedAt: toIso(taken.lastAt),
    preview: taken.preview,
    messageCount: taken.count,
  }
  // If the first attempt was stored and only its answer lost, the repeat meets the existing id and
  // does nothing.
  await repeatAfterLoss(() =>
    owner.db.exec(
      `INSERT INTO sessions (id, title, working_dir, workspace_kind, status, agent_kind, sdk_session_id, model,
         provider_id, effort, permission_mode, user_send_at, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO NOTHING`,
      [
        sessionId,
        title,
        workingDir,
        session.workspaceKind,
        session.status,
        session.agentKind,
        id,
        chosen.model,
        chosen.providerId,
        chosen.effort ?? '',
        chosen.permissionMode,
        taken.lastPromptAt,
        taken.firstAt,
        taken.lastAt,
      ],
    ),
  )
  // Told only after the row is stored, so a window that asks for the session finds it.
  owner.push(sessionsPush.onCreated, { sessionId, session })
}

async function finishUpdate(
  owner: OwnerWork,
  sessionId: string,
  { updatedAt }: Conversation,
  { added, preview }: TakenMessages,
): Promise<void> {
  // With a record time of 5000 and a last added message of 5200 this is 5200. A caller that passes
  // `updatedAt` 0 leaves it to the messages alone.
  const at = Math.max(updatedAt, added.at(-1)?.createdAt ?? 0)
  // Runs even when nothing was added. `max` keeps a session that was used later than the record
  // from moving back.
  await owner.db.exec('UPDATE sessions SET updated_at = max(updated_at, ?) WHERE id = ?', [at, sessionId])
  for (const message of added) owner.push(messageChannels.onCreated, { sessionId, message: toShown(message) })
  if (added.length) {
    owner.push(sessionsPush.onPatched, { sessionId, patch: { preview, updatedAt: new Date(at).toISOString() } })
  }
}

/**
 * The windows get the plain text as `content` and, for a user's message, the encoded form beside
 * it. Empty optional fields are left out rather than sent as null.
 */
function toShown(message: StoredMessage): SessionMessage {
  const { id, clientId, role, text, content, createdAt, toolUseId, agentMeta } = message
  return {
    id,
    clientId,
    role,
    content: text,
    createdAt: new Date(createdAt).toISOString(),
    ...(role === 'user' && { persistedContent: content }),
    ...(toolUseId && { toolUseId }),
    ...(agentMeta && { agentMeta: JSON.parse(agentMeta) }),
  }
}
