import type { AgentEventData, AgentMeta } from '@marnu/maker-shared/agentEvents'
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { MessageRole } from '@marnu/maker-shared/messageRoles'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { stripInternalWebCitations } from '@marnu/maker-shared/webCitations'
import type { OwnerWork } from '../../foundation/ownerWork'
import { STREAM_STORE_MS } from '../limits'
import { SESSION_COLUMNS, type StoredSession, toSessionRow } from '../rows/storedSession'
import { SessionTranscript, type TurnEnd } from './sessionTranscript'
import { keepPicture, type StorePicture } from './storedPictures'
import { type MessageWrite, storeMessage } from './storeMessage'
import type { StreamedText } from './streamedTexts'
import type { WriteChain } from './writeChain'

export interface ContextUse {
  readonly contextTokens?: number | undefined
  readonly contextWindow?: number | undefined
}

interface OwnedTranscript {
  readonly transcript: SessionTranscript
  /** Under whom the session runs. */
  owner: OwnerWork
}

/**
 * Writes down what the turns of all sessions produce. Nothing here waits for the database: a record gets the client id of
 * its row at once, and the row follows.
 */
export class TurnPersister {
  readonly #chain: WriteChain
  readonly #storePicture: StorePicture | undefined
  readonly #sessions = new Map<string, OwnedTranscript>()
  /** Streaming texts that have grown since they were stored. */
  readonly #grown = new Map<StreamedText, string>()
  #storeTimer: NodeJS.Timeout | undefined
  /** By session, when it was. */
  readonly #unstoredEnds = new Map<string, number>()
  #isFrozen = false

  constructor(chain: WriteChain, storePicture?: StorePicture) {
    this.#chain = chain
    this.#storePicture = storePicture
  }

  transcriptOf(sessionId: string, owner: OwnerWork): SessionTranscript {
    const known = this.#sessions.get(sessionId)
    if (known?.owner.isCurrent()) return known.transcript
    const transcript = new SessionTranscript({
      textChanged: (text) => this.#textChanged(sessionId, text),
      store: (message, picture) => this.#store({ ...message, sessionId }, picture),
      patchToolMeta: (toolUseId, patch) => this.patchToolMeta(sessionId, toolUseId, patch),
      patchInputMeta: (clientId, patch) => this.patchInputMeta(sessionId, clientId, patch),
    })
    this.#sessions.set(sessionId, { transcript, owner })
    return transcript
  }

  find(sessionId: string): SessionTranscript | undefined {
    return this.#sessions.get(sessionId)?.transcript
  }

  /** The agent went on by itself. Turns of the user's inputs begin with the input's row. */
  markTurnStarted(sessionId: string, owner: OwnerWork): void {
    const transcript = this.transcriptOf(sessionId, owner)
    const startedAt = transcript.now()
    transcript.beginTurn(startedAt)
    this.#chain.enqueueWrite(
      `turn-start:${sessionId}`,
      async ({ db, push }) => {
        await db.exec(
          'UPDATE sessions SET active_turn_started_at = max(?, coalesce(last_turn_ended_at, 0) + 1) WHERE id = ?',
          [startedAt, sessionId],
        )
        push(sessionChannels.localDb.sessionsPush.onPatched, {
          sessionId,
          patch: { turnStartedAt: new Date(startedAt).toISOString() },
        })
      },
      owner,
    )
  }

  /** Closes the turn's records and stamps its end, unless the app is quitting: then the next start reports the turn. */
  markTurnEnded(
    sessionId: string,
    owner: OwnerWork,
    { use = {}, ...end }: TurnEnd & { readonly use?: ContextUse | undefined },
  ): void {
    this.transcriptOf(sessionId, owner).endTurn(end)
    if (this.#isFrozen) return
    const endedAt = Date.now()
    this.#unstoredEnds.set(sessionId, endedAt)
    this.#chain.enqueueWrite(
      `turn-end:${sessionId}`,
      async ({ db, push }) => {
        const stored = await db.queryOne<StoredSession>(
          `UPDATE sessions SET
             last_turn_ended_at = max(?, coalesce(last_turn_ended_at, 0), coalesce(active_turn_started_at, 0)),
             updated_at = max(?, updated_at),
             context_tokens = coalesce(?, context_tokens), context_window = coalesce(?, context_window)
           WHERE id = ? RETURNING ${SESSION_COLUMNS}`,
          [endedAt, endedAt, use.contextTokens ?? null, use.contextWindow ?? null, sessionId],
        )
        if (this.#unstoredEnds.get(sessionId) === endedAt) this.#unstoredEnds.delete(sessionId)
        if (!stored) return
        push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch: afterTurn(toSessionRow(stored)) })
      },
      owner,
    )
  }

  leavePlanMode(sessionId: string, owner: OwnerWork): void {
    this.#chain.enqueueWrite(
      `plan-mode:${sessionId}`,
      async ({ db, push }) => {
        await db.exec('UPDATE sessions SET plan_mode_enabled = 0 WHERE id = ?', [sessionId])
        push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch: { planMode: false } })
      },
      owner,
    )
  }

  freezeTurnMarkers(): void {
    this.#isFrozen = true
  }

  /** Merges the patch into the metadata of the latest call of this id and tells the windows. */
  patchToolMeta(sessionId: string, toolUseId: string, agentMeta: AgentMeta): void {
    this.#rewrite(sessionId, { column: 'tool_use_id', id: toolUseId, role: 'tool_use' }, (row) => ({
      ...row,
      agentMeta,
    }))
  }

  patchInputMeta(sessionId: string, clientId: string, agentMeta: AgentMeta): void {
    this.#rewrite(sessionId, { column: 'client_id', id: clientId, role: 'user' }, (row) => ({ ...row, agentMeta }))
  }

  /** Gives a row the content that follows from what it says when its turn comes. */
  updateContent(sessionId: string, clientId: string, role: MessageRole, change: (content: string) => string): void {
    this.#rewrite(sessionId, { column: 'client_id', id: clientId, role }, (row) => ({
      ...row,
      content: change(row.content),
    }))
  }

  #rewrite(
    sessionId: string,
    { column, id, role }: { column: 'client_id' | 'tool_use_id'; id: string; role: MessageRole },
    change: (row: MessageWrite) => MessageWrite,
  ): void {
    this.#chain.enqueueWrite(
      `message-update:${sessionId}:${id}`,
      async (owner) => {
        const row = await owner.db.queryOne<MessageWrite & { toolUseId: string | null }>(
          `SELECT session_id AS sessionId, client_id AS clientId, role, content, tool_use_id AS toolUseId,
             created_at AS createdAt
           FROM messages WHERE session_id = ? AND ${column} = ? AND role = ? AND rewind_at IS NULL
           ORDER BY created_at DESC, rowid DESC LIMIT 1`,
          [sessionId, id, role],
        )
        if (row) await storeMessage(owner, change({ ...row, toolUseId: row.toolUseId ?? undefined }))
      },
      this.#ownerOf(sessionId),
    )
  }

  /** A session without a live agent needs no memory, unless its next turn begins already. */
  forget(sessionId: string): void {
    const transcript = this.find(sessionId)
    if (!transcript || transcript.turnStartedAt !== null) return
    transcript.texts.close()
    this.#sessions.delete(sessionId)
  }

  whenStoredOrBlocked(owner: OwnerWork): Promise<void> {
    return this.#chain.whenStoredOrBlocked(owner)
  }

  /** Who has heard that a turn is over finds its end in the row, too. */
  async whenEndStored(sessionId: string, owner: OwnerWork): Promise<void> {
    if (this.#unstoredEnds.has(sessionId)) await this.whenStoredOrBlocked(owner)
  }

  /** Everything that was said until now is stored when this resolves, unless the disk takes nothing. */
  async storeAll(owner: OwnerWork): Promise<void> {
    this.#storeGrown()
    await this.#chain.whenStoredOrBlocked(owner)
  }

  /** The same for the end of the app. */
  async close(): Promise<void> {
    this.#storeGrown()
    await this.#chain.close()
  }

  #ownerOf(sessionId: string): OwnerWork | undefined {
    return this.#sessions.get(sessionId)?.owner
  }

  #store(message: MessageWrite, picture?: AgentEventData['image']): void {
    const label = `${message.role}:${message.sessionId}:${message.clientId}`
    const transcript = this.find(message.sessionId)
    const readsBefore = transcript?.historyReads
    // Results can be long. Who heard the event has all of it; who reads the history meanwhile still gets the row.
    const isKnown = () => message.role === 'tool_result' && transcript?.historyReads === readsBefore
    const write = async (owner: OwnerWork) => {
      const kept = picture && { content: JSON.stringify(await keepPicture(picture, this.#storePicture)) }
      await storeMessage(owner, { ...message, ...kept }, { silent: isKnown() })
    }
    this.#chain.enqueueWrite(label, write, this.#ownerOf(message.sessionId))
  }

  #textChanged(sessionId: string, text: StreamedText): void {
    const isFirst = text.storedRevision < 0
    if (isFirst || !text.isOpen) {
      this.#storeText(sessionId, text)
    } else {
      this.#grown.set(text, sessionId)
      this.#storeTimer ??= setTimeout(() => this.#storeGrown(), STREAM_STORE_MS)
    }
  }

  #storeGrown(): void {
    clearTimeout(this.#storeTimer)
    this.#storeTimer = undefined
    for (const [text, sessionId] of this.#grown) this.#storeText(sessionId, text)
    this.#grown.clear()
  }

  /** One write per text waits in the chain; it takes what the text has become by then. */
  #storeText(sessionId: string, text: StreamedText): void {
    if (text.isWriteQueued) return
    text.isWriteQueued = true
    const { clientId, role, createdAt, scope } = text
    this.#chain.enqueueWrite(
      `${role}:${sessionId}:${clientId}`,
      async (owner) => {
        text.isWriteQueued = false
        const { revision, isOpen, meta: agentMeta } = text
        const content = stripInternalWebCitations(text.text)
        if (revision === text.storedRevision || !content.trim()) return
        const isPreview = !isOpen && role === 'assistant' && !scope
        await storeMessage(
          owner,
          { sessionId, clientId, role, content, agentMeta, createdAt, isPreview },
          { silent: isOpen },
        )
        text.storedRevision = revision
      },
      this.#ownerOf(sessionId),
    )
  }
}

function afterTurn({ turnStartedAt, turnEndedAt, updatedAt, contextTokens, contextWindow, messageCount }: SessionRow) {
  return { turnStartedAt, turnEndedAt, updatedAt, contextTokens, contextWindow, messageCount }
}
