import {
  type DeleteMessageResult,
  historyChannels,
  type MessageAddress,
  type RefusedHistoryChange,
  type RewindPreview,
  type RewindResult,
  sessionChannels,
} from '@marnu/maker-shared/channels'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { requireBoolean, requireObject, requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'
import { selectMessages } from '../rows/messageQueries'
import { selectSession } from '../rows/sessionQueries'
import { toSessionMessage } from '../rows/storedMessage'
import { leaveRecord, renameMessages } from './agentRecord'
import { copyRecord, discardCopy } from './copyRecord'
import { forkSession } from './forkSession'
import { type HistoryRow, readConversation, readRows } from './historyRows'
import { findMessage, findNextTurn, findTurnStart } from './places'
import { listChanges, takeBack } from './turnFiles'
import type { HistoryOptions } from './types'

export type { HistoryOptions } from './types'

const BUSY: RefusedHistoryChange = { kind: 'refused', reason: 'busy', files: [] }

/** Lets the user go back in a conversation, or on from an earlier place in another session. */
export function createHistory(options: HistoryOptions): { dispose(): void } {
  const { captureOwner, router, host, whileResting, whenStored, turnChanges } = options
  const deps = { host, logger: options.logger ?? createLogger('history') }

  async function previewRewind({ sessionId, clientId }: MessageAddress): Promise<RewindPreview> {
    const rows = await readRows(captureOwner(), sessionId)
    const gone = userMessages(rows.slice(findTurnStart(rows, findMessage(rows, clientId))))
    const changes = await listChanges(turnChanges, sessionId, new Set(gone))
    const pathsOf = (isReversible: boolean) => [
      ...new Set(changes.filter((one) => one.isReversible === isReversible).flatMap(({ files }) => files)),
    ]
    const files = new Set(pathsOf(true).map(({ path }) => path))
    const stayingFiles = new Set(pathsOf(false).map(({ path }) => path))
    return { messageCount: gone.length, files: [...files], stayingFiles: [...stayingFiles] }
  }

  /** The agent's process has ended, and all that it said is stored: the rows and its record stand still. */
  async function changeAtRest<T extends { readonly kind: string }>(
    sessionId: string,
    change: (owner: OwnerWork) => Promise<{ readonly result: T; readonly gone: readonly string[] }>,
  ): Promise<T | RefusedHistoryChange> {
    const owner = captureOwner()
    if (host.getSession(sessionId)?.hasBackgroundTask()) return BUSY
    let result: T | undefined
    await whileResting(sessionId, async () => {
      await host.closeSession(sessionId)
      await whenStored()
      const changed = await change(owner)
      result = changed.result
      return changed.gone
    })
    return result ?? BUSY
  }

  function rewind({ sessionId, clientId, takesFilesBack }: MessageAddress & { takesFilesBack: boolean }) {
    return changeAtRest<RewindResult>(sessionId, async (owner) => {
      const conversation = await readConversation(owner, sessionId)
      const rows = await readRows(owner, sessionId)
      const target = findMessage(rows, clientId)
      const place = findTurnStart(rows, target)
      const first = rows[place]
      if (!first) return { result: BUSY, gone: [] }
      const messages = await readMessages(owner, sessionId, rows.slice(place, target + 1))
      const turns = new Set(userMessages(rows.slice(place)))
      const changes = takesFilesBack ? await listChanges(turnChanges, sessionId, turns) : []
      const files = await takeBack(
        turnChanges,
        changes.filter(({ isReversible }) => isReversible),
      )
      if (files.refusal) return { result: files.refusal, gone: [] }
      const copy = await copyRecord(deps, conversation, rows, place)
      try {
        const record = await leaveRecord(owner, sessionId, conversation, first.createdAt - 1)
        await hideFrom(owner, sessionId, first).catch(async (error) => {
          await record.goOnWith(conversation.sdkSessionId)
          throw error
        })
        if (copy) await record.goOnWith(copy.sdkSessionId)
        if (copy?.sdkSessionId) await renameMessages(owner, sessionId, copy)
        const gone = rows.slice(place).map((row) => row.clientId)
        await tellGone(owner, sessionId, clientId, gone)
        return { result: { kind: 'done', messages }, gone }
      } catch (error) {
        await discardCopy(copy, deps.logger)
        await files.undo()
        throw error
      }
    })
  }

  function deleteMessage({ sessionId, clientId }: MessageAddress): Promise<DeleteMessageResult> {
    return changeAtRest<DeleteMessageResult>(sessionId, async (owner) => {
      const conversation = await readConversation(owner, sessionId)
      const rows = await readRows(owner, sessionId)
      const place = findMessage(rows, clientId)
      const isUser = rows[place]?.role === 'user'
      const clientIds = rows.slice(place, isUser ? findNextTurn(rows, place) : place + 1).map((row) => row.clientId)
      const record = await leaveRecord(owner, sessionId, conversation, rows.at(-1)?.createdAt ?? 0)
      await hideMessages(owner, sessionId, clientIds).catch(async (error) => {
        await record.goOnWith(conversation.sdkSessionId)
        throw error
      })
      await tellGone(owner, sessionId, clientId, clientIds)
      return { result: { kind: 'done', clientIds }, gone: clientIds }
    })
  }

  const stopServing = router.serve(historyChannels.history, {
    previewRewind: (_, message) => previewRewind(parseAddress(message)),
    rewind: (_, message) =>
      rewind({
        ...parseAddress(message),
        takesFilesBack: requireBoolean(requireObject(message, 'message').takesFilesBack, 'takesFilesBack'),
      }),
    deleteMessage: (_, message) => deleteMessage(parseAddress(message)),
    async fork(_, message) {
      const { sessionId, clientId } = parseAddress(message)
      const owner = captureOwner()
      await whenStored()
      const rows = await readRows(owner, sessionId)
      const target = findMessage(rows, clientId)
      const isUser = rows[target]?.role === 'user'
      const place = isUser ? findTurnStart(rows, target) : findNextTurn(rows, target)
      const messages = isUser ? await readMessages(owner, sessionId, rows.slice(place, target + 1)) : []
      return { sessionId: await forkSession(deps, owner, { sessionId, rows, place }), messages }
    },
  })
  return { dispose: stopServing }
}

function parseAddress(value: unknown): MessageAddress {
  const { sessionId, clientId } = requireObject(value, 'message')
  return { sessionId: requireString(sessionId, 'sessionId'), clientId: requireString(clientId, 'clientId') }
}

const userMessages = (rows: readonly HistoryRow[]) =>
  rows.filter(({ role }) => role === 'user').map(({ clientId }) => clientId)

/** What the user wrote in these rows. */
async function readMessages(
  { db }: OwnerWork,
  sessionId: string,
  rows: readonly HistoryRow[],
): Promise<readonly SessionMessage[]> {
  const own = rows.filter(({ agentMeta }) => agentMeta.autoResume !== true)
  return (await selectMessages(db, sessionId, userMessages(own))).map(toSessionMessage)
}

async function hideFrom({ db }: OwnerWork, sessionId: string, { clientId }: HistoryRow): Promise<void> {
  const target = { sessionId, targetClientId: clientId, rewoundAt: Date.now() }
  await repeatAfterLoss(() => db.tx('message.rewind', target))
}

async function hideMessages({ db }: OwnerWork, sessionId: string, clientIds: readonly string[]): Promise<void> {
  await repeatAfterLoss(() =>
    db.exec(
      `UPDATE messages SET rewind_at = ?
       WHERE session_id = ? AND rewind_at IS NULL AND client_id IN (SELECT value FROM json_each(?))`,
      [Date.now(), sessionId, JSON.stringify(clientIds)],
    ),
  )
  // Both are worked out again when a list asks for them.
  await db.exec(
    'UPDATE sessions SET list_preview = NULL, list_preview_role = NULL, list_message_count = NULL WHERE id = ?',
    [sessionId],
  )
}

async function tellGone(owner: OwnerWork, sessionId: string, clientId: string, clientIds: readonly string[]) {
  const { localDb } = sessionChannels
  owner.push(localDb.messages.onDeleted, { sessionId, clientId, clientIds })
  const session = await selectSession(owner.db, sessionId)
  if (!session) return
  const { sdkSessionId, preview, messageCount, updatedAt } = session
  owner.push(localDb.sessionsPush.onPatched, { sessionId, patch: { sdkSessionId, preview, messageCount, updatedAt } })
}
