/*
 * Shows what going back to a message would take away, and does it. Both start from the beginning
 * of the turn the message belongs to, so one that was sent while the agent worked takes its whole
 * turn along. A rewind reverts the files, copies the agent's record, leaves the old one, hides the
 * rows in a transaction and then moves the session to the copy; when the transaction fails, the
 * steps before it are undone.
 */
import {
  lacksFiles,
  type MessageAddress,
  type RewindPreview,
  type RewindResult,
  type TurnChangeSetSummary,
} from '@marnu/maker-shared/channels'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'
import { leaveRecord, renameMessages } from './agentRecord'
import { copyRecord, discardCopy } from './copyRecord'
import { readUserMessages, tellGone, userMessages } from './historyMessages'
import { findMessage, findTurnStart } from './historyPlaces'
import { type HistoryRow, readConversation, readRows } from './historyRows'
import { listChanges, takeBack } from './turnFiles'
import type { HistoryChange, HistoryDeps } from './types'

export async function previewRewind(
  { turnChanges }: HistoryDeps,
  owner: OwnerWork,
  { sessionId, clientId }: MessageAddress,
): Promise<RewindPreview> {
  const rows = await readRows(owner, sessionId)
  const target = findMessage(rows, clientId)
  const place = findTurnStart(rows, target)
  const leaving = rows.slice(place)
  const gone = userMessages(leaving)
  const changes = await listChanges(turnChanges, sessionId, gone)
  // A path is listed once on each side, but it can be on both when one turn's change goes back and
  // another's does not.
  const pathsOf = (isReversible: boolean) => {
    const files = changes.filter((one) => goesBack(one) === isReversible).flatMap((one) => one.files)
    return [...new Set(files.map(({ path }) => path))]
  }
  // The count covers all messages of the user that would leave, while the list ends at the target:
  // for b in b, two, c, three the count is 2 and the list holds b alone.
  return {
    messageCount: leaving.filter(({ role, agentMeta }) => role === 'user' && agentMeta.autoResume !== true).length,
    messages: await readUserMessages(owner, sessionId, rows.slice(place, target + 1)),
    files: pathsOf(true),
    stayingFiles: pathsOf(false),
    lacksFiles: changes.some(({ incompleteReasons }) => lacksFiles(incompleteReasons)),
    mayLackFiles: changes.some(({ incompleteReasons }) => incompleteReasons.includes('no-savepoint')),
    wasCutOff: leaving.some((row, index) => row.isAppExit && lacksRecord(leaving.slice(0, index), changes)),
  }
}

/** What the user may have changed stays as it is. */
const goesBack = ({ isReversible, isUnclear }: TurnChangeSetSummary) => isReversible && !isUnclear

/** Whether the agent had used tools in the last of these turns, and nothing was written down of what they changed. */
function lacksRecord(rows: readonly HistoryRow[], changes: readonly TurnChangeSetSummary[]): boolean {
  const begin = rows.findLastIndex(({ role }) => role === 'user')
  const hasWorked = rows.slice(begin + 1).some(({ role }) => role === 'tool_use')
  return hasWorked && !changes.some(({ anchorClientId }) => anchorClientId === rows[begin]?.clientId)
}

/** Files first: they can be refused, and brought back when the conversation can't follow. */
export async function rewind(
  deps: HistoryDeps,
  owner: OwnerWork,
  { sessionId, clientId }: MessageAddress,
  takesFilesBack: boolean,
): Promise<HistoryChange<RewindResult>> {
  const { logger, turnChanges } = deps
  const conversation = await readConversation(owner, sessionId)
  const rows = await readRows(owner, sessionId)
  const place = findTurnStart(rows, findMessage(rows, clientId))
  const leaving = rows.slice(place)
  const [first] = leaving
  if (!first) return { result: { kind: 'done' }, gone: [] }
  const changes = takesFilesBack ? await listChanges(turnChanges, sessionId, userMessages(leaving)) : []
  const reversible = changes.filter(goesBack)
  const files = await takeBack(turnChanges, reversible)
  if (files.refusal) return { result: files.refusal, gone: [] }
  const copy = await copyRecord(deps, conversation, rows, place)
  try {
    // The time passed on lies just before the first row that leaves: for a row at 1000 it is 999.
    const record = await leaveRecord(owner, sessionId, conversation, first.createdAt - 1)
    const hidden = { sessionId, targetClientId: first.clientId, rewoundAt: Date.now() }
    // The inner catch points the session back at its old record first; the outer one then discards
    // the copy and brings the files back.
    await repeatAfterLoss(() => owner.db.tx('message.rewind', hidden)).catch(async (error) => {
      await record.goOnWith(conversation.sdkSessionId)
      throw error
    })
    // The conversation is back. An agent that can't go on with its copy is told what stands there.
    if (copy) {
      // The rows are hidden by now, so a failure is only logged: in the outer catch it would bring
      // back files of turns that are gone. The ids are renamed after the move, once the session
      // names the record they belong to.
      await record
        .goOnWith(copy.sdkSessionId)
        .then(() => renameMessages(owner, sessionId, copy))
        .catch((error) => logger.warn("the copy of the agent's record is not used", { sessionId, error }))
    } else await record.showSuccessor(leaving.map((row) => row.clientId))
  } catch (error) {
    await discardCopy(copy, logger)
    await files.undo()
    throw error
  }
  const gone = leaving.map((row) => row.clientId)
  // The message asked for can lie later than the first id in the list, which begins with its turn.
  await tellGone(owner, sessionId, clientId, gone)
  return { result: { kind: 'done' }, gone }
}
