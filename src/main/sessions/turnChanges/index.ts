/*
 * Follows each session's turn from its start to a stored record of the files it changed, and
 * reverts or reapplies such records on request. A turn's capture sits in a map by session while
 * events feed it; ending the turn takes it out and turns its patch into one or more change sets on
 * disk. Listing, details and restoring read those sets, but first wait for the recovery of
 * interrupted file swaps and for a turn still being written down. Maps by session tie these steps
 * together, and since most steps await something, they check again afterwards whether their
 * session's state still holds.
 */
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import type { AgentTaskUpdate } from '@marnu/maker-shared/agentEvents'
import {
  type IncompleteReason,
  type TurnChangeActionResult,
  type TurnChangeSetSummary,
  turnChangeChannels,
  type WorkspaceState,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { managedWorktreePlace, projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { isRunningTask, parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import { createId } from '@paralleldrive/cuid2'
import { requireObject, requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import { createOwnerCapture, type OwnerWork } from '../../foundation/ownerWork'
import type { DbClient } from '../../localDb'
import { ChangeSetFiles } from './changeSetFiles'
import { diffsOf, type TurnChangeSetRecord, toSummary } from './changeSetRecords'
import { FileSwaps } from './fileSwap'
import { MAX_DETAIL_IDS, MAX_UNCLEAR_FILES } from './limits'
import { applyRecordedPatch, TurnChangeSetActionError } from './restoreFiles'
import { TurnCapture } from './turnCapture'
import type { TurnChanges, TurnChangesOptions } from './types'
import { Workspaces } from './workspaces'

export type { TurnChanges, TurnChangesOptions } from './types'

/** Records what each turn changes, and takes it back or brings it back when the user wants it. */
export function createTurnChanges(options: TurnChangesOptions): TurnChanges {
  const logger = options.logger ?? createLogger('turn-changes')
  const captureOwner = createOwnerCapture(options)
  const folder = path.join(options.userDataDir, 'turn-changes')
  const files = new ChangeSetFiles(path.join(folder, 'sessions'), logger)
  // The stored change set itself tells whether a swap was completed: its workspace state is set
  // after the last file, and recovery leaves the files alone when it already has the wanted state.
  const swaps = new FileSwaps(path.join(folder, 'unfinished'), logger, {
    has: async ({ sessionId, changeSetId, workspaceState }) =>
      (await files.list(sessionId)).some((one) => one.id === changeSetId && one.workspaceState === workspaceState),
    set: ({ sessionId, changeSetId, workspaceState }) => files.setState(sessionId, changeSetId, workspaceState),
  })
  const workspaces = new Workspaces()
  // By session: the capture of the turn at work, one at most. Events for a session that has none
  // here are not recorded.
  const running = new Map<string, TurnCapture>()
  /** By session: what its last turn has changed is being written down. */
  const storing = new Map<string, Promise<void>>()
  // By session: a count that goes up with each clearing, so that a begin still waiting can tell
  // that it was overtaken.
  const epochs = new Map<string, number>()
  /** By session: the calls whose subagents work, each with the message in whose turn they began to. */
  const subagents = new Map<string, Map<string, string | undefined>>()
  let recovery: Promise<void> | undefined
  const recover = () => {
    // One promise serves all callers, so recovery runs once for this instance. Its failure is
    // logged and swallowed here, which means that later callers go on and do not try again.
    recovery ??= swaps.recover().catch((error) => logger.error('an interrupted revert could not be ended', { error }))
    return recovery
  }

  // Gives up a capture without storing anything of it. With no capture running it does nothing, so
  // it can be called at any point.
  function drop(sessionId: string): void {
    const capture = running.get(sessionId)
    capture?.stop()
    if (capture) workspaces.leave(capture)
    running.delete(sessionId)
  }

  function noteSubagent(sessionId: string, update: AgentTaskUpdate): void {
    const { parentToolUseId: call } = update
    if (!call) return
    const working = subagents.get(sessionId) ?? new Map<string, string | undefined>()
    // The first running update decides to which message a call belongs; later ones must not move
    // it to a newer turn. A call first seen between turns is kept with undefined, which matches no
    // turn's message.
    if (!isRunningTask(update)) working.delete(call)
    else if (!working.has(call)) working.set(call, running.get(sessionId)?.start.anchorClientId)
    if (working.size > 0) subagents.set(sessionId, working)
    else subagents.delete(sessionId)
  }

  async function begin(
    sessionId: string,
    { clientId, createOpts }: Parameters<TurnChanges['begin']>[1],
  ): Promise<void> {
    const owner = captureOwner()
    const earlier = running.get(sessionId)?.start.anchorClientId
    // A second begin for the same message keeps the capture that already runs, with all that it
    // has noted.
    if (earlier === clientId) return
    if (earlier !== undefined) {
      const anchors = { earlier, next: clientId }
      logger.warn('replacing unfinished turn change-set at dispatch boundary', { sessionId, ...anchors })
      drop(sessionId)
    }
    // Everything up to the comparison below may take a while. If the session is cleared meanwhile,
    // the count goes from 0 to 1, say, and this begin ends without a capture.
    const epoch = epochs.get(sessionId) ?? 0
    await loadLocalSessionWorkspace(owner.db, sessionId)
    // Recovery may write files. It has to be over before the capture starts, or its work would
    // look like the turn's.
    await recover()
    await workspaces.whenQuiet(createOpts.workingDir)
    if ((epochs.get(sessionId) ?? 0) !== epoch) return
    // Another begin may have put its capture here during the waits above. It has to be stopped and
    // leave its workspace before it is replaced.
    drop(sessionId)
    const { agentKind, workingDir: cwd } = createOpts
    const start = { sessionId, anchorClientId: clientId, agentKind, cwd, owner }
    const capture = new TurnCapture(start, options.detectSensitivePath, options.readTurnFiles)
    running.set(sessionId, capture)
    workspaces.enter(capture)
  }

  async function store(capture: TurnCapture): Promise<void> {
    const { owner, agentKind: provider, ...start } = capture.start
    try {
      const { cwd, text, unclear } = await capture.buildPatch()
      const add = async (unifiedDiff: string, reasons: readonly IncompleteReason[], isUnclear = false) => {
        const id = createId()
        // Only the path, status and counts go into the record's file list. The full diffs are
        // derived again from the unified diff when details are asked for.
        const changed = diffsOf({ id, unifiedDiff }).map(({ path, status, additions, deletions }) => ({
          path,
          status,
          additions,
          deletions,
        }))
        // A turn that changed nothing has nothing to tell, whoever else was at work.
        if (changed.length === 0 && reasons.every((reason) => reason === 'concurrent-workspace')) return
        // The folder that the built patch reports comes after the spread start values and so
        // replaces the one the turn began with.
        const record: TurnChangeSetRecord = {
          version: 1,
          id,
          ...start,
          provider,
          cwd,
          providerTurnId: capture.providerTurnId,
          state: reasons.length > 0 ? 'incomplete' : 'complete',
          incompleteReasons: [...reasons],
          createdAt: capture.createdAt,
          completedAt: Date.now(),
          ...(isUnclear && { isUnclear }),
          unifiedDiff,
          reversibleFormat: 'exact-text-v1',
          files: changed,
        }
        await files.add(record)
        tell(owner, toSummary(record))
      }
      const reasons = [...capture.reasons]
      // Unclear patches carry only the reason of a shared workspace. Others, such as a failed
      // read, belong to the turn's main set.
      const shared = reasons.filter((reason) => reason === 'concurrent-workspace')
      // Each unclear patch gets its own change set up to the limit, and the rest share one. Two
      // patches beyond the limit become a single set of both; with none beyond it the text is
      // empty and nothing is added for it.
      const others = unclear.slice(MAX_UNCLEAR_FILES).join('')
      for (const patch of [...unclear.slice(0, MAX_UNCLEAR_FILES), others]) await add(patch, shared, true)
      // An empty patch is still recorded when a reason other than the shared workspace is present,
      // so a set can exist without files.
      await add(text, reasons)
    } catch (error) {
      // Nothing is thrown on, so whoever waits for the storing, such as a listing, goes on even
      // when the record was lost.
      logger.warn('turn change-set persist failed', { sessionId: start.sessionId, error })
    }
  }

  function tell(owner: OwnerWork, summary: TurnChangeSetSummary): void {
    owner.push(turnChangeChannels.turnChanges.onUpdated, { sessionId: summary.sessionId, summary })
  }

  async function list(sessionId: string): Promise<readonly TurnChangeSetSummary[]> {
    const { db } = captureOwner()
    await recover()
    // Who goes back right after a turn means its files, too.
    await storing.get(sessionId)
    const listed = await files.list(sessionId)
    // Sets whose message was rewound stay on disk but are left out here, and thereby also from
    // details and restoring, which both go through this list.
    const anchors = listed.length > 0 ? await validAnchorIds(db, sessionId, listed) : new Set()
    return listed.filter(({ anchorClientId }) => anchors.has(anchorClientId))
  }

  async function details(sessionId: string, ids: readonly string[]) {
    if (ids.length > MAX_DETAIL_IDS) throwIpcError('INVALID_PARAMS', 'Too many turn change sets requested')
    const listed = ids.length > 0 ? await list(sessionId) : []
    // The answer keeps the order of the ids. Unknown ones and those without a readable record are
    // left out, so it can be shorter than the request.
    const found = await Promise.all(
      ids.map(async (id) => {
        const summary = listed.find((one) => one.id === id)
        const record = summary && (await files.readRecord(summary))
        return record ? [{ ...summary, diffs: diffsOf(record) }] : []
      }),
    )
    return found.flat()
  }

  async function restore(value: unknown, target: WorkspaceState): Promise<TurnChangeActionResult> {
    const of = requireObject(value, 'change set')
    const sessionId = requireString(of.sessionId, 'sessionId')
    const id = requireString(of.id, 'id')
    const owner = captureOwner()
    try {
      const workspace = await loadLocalSessionWorkspace(owner.db, sessionId)
      const action = workspaces.enqueueAction(workspace, async () => {
        // Looked up inside the queued action, so that the state compared below is the one that
        // earlier actions have left.
        const summary = (await list(sessionId)).find((one) => one.id === id)
        const record = summary && (await files.readRecord(summary))
        if (!record) throw new TurnChangeSetActionError('not-found', 'The recorded changes were not found.')
        // A set already in the wanted state touches no file, yet its summary is sent and returned
        // as for a real change.
        if (summary.workspaceState !== target) {
          await applyRecordedPatch({ ...record, cwd: placeNow(record.cwd, workspace) }, target, swaps)
        }
        const changed = { ...summary, workspaceState: target }
        tell(owner, changed)
        return changed
      })
      if (!action) throw new TurnChangeSetActionError('busy', 'The workspace is still producing file changes.')
      return { kind: 'done', summary: await action }
    } catch (error) {
      // Expected refusals become a result with a reason; anything else is a real failure and goes
      // to the caller.
      if (!(error instanceof TurnChangeSetActionError)) throw error
      const { code, message, files: changed, cause } = error
      logger.info('turn change-set action refused', { sessionId, id, code, ...(cause !== undefined && { cause }) })
      return { kind: 'refused', reason: code, message, files: changed }
    }
  }

  const stopServing = options.router.serve(turnChangeChannels.turnChanges, {
    list: (_, sessionId) => list(requireString(sessionId, 'sessionId')),
    details(_, value) {
      const { sessionId, ids } = requireObject(value, 'change sets')
      if (!Array.isArray(ids)) throwIpcError('INVALID_PARAMS', 'ids must be a list')
      return details(
        requireString(sessionId, 'sessionId'),
        ids.map((id) => requireString(id, 'id')),
      )
    },
    revert: (_, of) => restore(of, 'reverted'),
    reapply: (_, of) => restore(of, 'applied'),
  })

  return {
    list,
    restore,
    recover,
    begin: (sessionId, input) =>
      begin(sessionId, input).catch((error) => {
        // The user's message matters more than the record of its changes.
        drop(sessionId)
        if (!(error instanceof TurnChangeSetActionError)) logger.warn('turn change-set not begun', { sessionId, error })
      }),
    clear(sessionId) {
      epochs.set(sessionId, (epochs.get(sessionId) ?? 0) + 1)
      drop(sessionId)
    },
    noteEvent(sessionId, event) {
      // Noted before looking for a capture, because subagents can start and end while no turn is
      // running.
      if (event.type === 'agent_task_update') noteSubagent(sessionId, event.data)
      const capture = running.get(sessionId)
      if (!capture) return
      // Comes before the background check below, so the end of a background tool reaches the
      // capture as well.
      if (event.type === 'tool_result' && !event.data.runOn) {
        for (const id of event.data.toolUseIds) capture.noteToolEnd(id)
      }
      const call = parentToolUseIdOf(event.agentMeta ?? {})
      if (event.turnScope === 'background') {
        // Subagents that an earlier turn has left at work are no part of this one.
        const begunBy = call && subagents.get(sessionId)?.get(call)
        // Of background events only tool uses count, and only from subagents begun under this
        // turn's message. A call begun under message A is ignored while B's turn runs, and so is
        // an event without a parent call.
        if (event.type !== 'tool_use' || begunBy !== capture.start.anchorClientId) return
      }
      try {
        if (event.type === 'turn_diff') capture.noteNativeDiff(event.data)
        else if (event.type === 'tool_use' && event.data.runtimeActivity !== 'snapshot') {
          capture.noteTool(event.data, call !== undefined)
        } else return
        if (capture.hasWritten) workspaces.noteWriting(capture)
      } catch (error) {
        // The turn goes on, but its change set will be marked incomplete.
        capture.reasons.add('read-failed')
        logger.warn('a change of a turn could not be noted', { sessionId, error })
      }
    },
    noteAllowed: (sessionId, toolUseId) => running.get(sessionId)?.noteAllowed(toolUseId),
    async finish(sessionId) {
      const capture = running.get(sessionId)
      if (!capture) return
      // Taken out before the first wait: later events no longer reach this capture, and a next
      // turn can begin while this one is written down.
      running.delete(sessionId)
      capture.stop()
      const stored = store(capture)
      storing.set(sessionId, stored)
      workspaces.leave(capture, stored)
      await stored
      // A later turn may have finished meanwhile and put its own promise here, which listings
      // still need.
      if (storing.get(sessionId) === stored) storing.delete(sessionId)
    },
    async readLatest(sessionId) {
      const changing = (await list(sessionId)).filter(({ fileCount, isUnclear }) => fileCount > 0 && !isUnclear)
      const latest = changing.toSorted((a, b) => b.createdAt - a.createdAt)[0]
      // Details list the session anew, so the set can be gone by now; the answer is then empty.
      return latest ? ((await details(sessionId, [latest.id]))[0]?.diffs ?? []) : []
    },
    async removeSession(sessionId) {
      drop(sessionId)
      subagents.delete(sessionId)
      // The files stay when the session is also somebody else's; without that option they are
      // removed.
      if (!(await options.isOfOther?.(sessionId))) await files.removeSession(sessionId)
    },
    async dispose() {
      // Requests are cut off first, so that no new ones arrive over the router while the
      // workspaces settle.
      stopServing()
      await workspaces.whenSettled()
    },
  }
}

/** A session that has left its worktree for the main folder took its files along. */
function placeNow(cwd: string, workspace: string): string {
  const worktree = managedWorktreePlace(cwd)
  // True only when the record was made in a managed worktree, the session now works outside of
  // any, and its folder lies within that worktree's base repository. In all other cases the
  // recorded folder stands.
  const hasLeft = worktree && !managedWorktreePlace(workspace) && isWithin(worktree.baseRepo, workspace)
  return hasLeft ? projectFolderOf(cwd) : cwd
}

async function loadLocalSessionWorkspace(db: DbClient, sessionId: string): Promise<string> {
  const session = await db.queryOne<{ workingDir: string | null; isRemote: number }>(
    'SELECT working_dir AS workingDir, remote_host_id IS NOT NULL AS isRemote FROM sessions WHERE id = ?',
    [sessionId],
  )
  // A missing session, a null folder and an empty one are all refused alike, before the remote
  // check.
  if (!session?.workingDir) throw new TurnChangeSetActionError('not-found', 'The owning task was not found.')
  if (session.isRemote) {
    throw new TurnChangeSetActionError('unsupported', 'Remote workspace restore is not available.')
  }
  return session.workingDir
}

/** Of these change sets, the messages that are still part of the conversation. */
async function validAnchorIds(
  db: DbClient,
  sessionId: string,
  changeSets: readonly TurnChangeSetSummary[],
): Promise<ReadonlySet<unknown>> {
  // The ids travel as one JSON parameter, so the statement stays the same for any number of them.
  const rows = await db.query<{ clientId: string }>(
    `SELECT client_id AS clientId FROM messages WHERE session_id = ? AND role = 'user' AND rewind_at IS NULL
       AND client_id IN (SELECT value FROM json_each(?))`,
    [sessionId, JSON.stringify(changeSets.map(({ anchorClientId }) => anchorClientId))],
  )
  return new Set(rows.map(({ clientId }) => clientId))
}
