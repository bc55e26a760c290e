/*
 * Writes a lead session and its workers into a folder, one numbered subfolder for each, and
 * describes them in a manifest. The list from collectOrcaWorkerSources, or its null, goes into
 * writeSessions, which takes the sessions one after another. They share one set of media names:
 * writeMessages fills it and findMedia turns it into paths afterwards. The manifest comes last,
 * because its counts and fidelity are known only then. Media files are not copied here; the caller
 * gets their names and paths.
 */
import { randomUUID } from 'node:crypto'
import { appendFile, mkdir, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { fromStoredAgentKind, type StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import { isPreviewRole } from '@marnu/maker-shared/messageRoles'
import type { SessionHost } from '../../engine'
import type { OwnerWork } from '../../foundation/ownerWork'
import { runAsBackgroundDbWork } from '../../localDb'
import type { MediaFiles } from '../../media/types'
import { AGENT_FOLDER, MANIFEST, MEDIA_FOLDER, MESSAGES, type PackOrder, SESSION, sessionFolder } from './bundle'
import { ROWS_AT_ONCE } from './limits'
import { MANIFEST_VERSION, type ShareManifest } from './manifest'
import { SHARED_ROLES, type SharedMessage } from './sharedMessage'

export interface SaveTools {
  readonly host: Pick<SessionHost, 'requireAgent'>
  readonly media: Pick<MediaFiles, 'pathOf'>
  readonly appVersion: string
}

/**
 * The columns that the code here names. The query in readSessionRow fetches more, such as model
 * and effort, and they reach the session file through the rest spread in buildSessionSnapshot.
 */
interface SessionColumns {
  readonly title: string
  readonly status: string
  readonly agentKind: StoredAgentKind
  readonly workingDir: string | null
  readonly workspaceKind: 'project' | 'dialogue'
  readonly sdkSessionId: string | null
  readonly remoteHostId: string | null
  readonly clearedAt: number | null
  readonly createdAt: number
}

/**
 * The session id serves only to find the rows on this computer; the manifest takes over the label,
 * the role and the focus.
 */
export interface OrcaWorkerSource {
  readonly sessionId: string
  readonly label: string
  readonly role: string
  readonly focused: boolean
}

/** The team of the session, in the order in which it came together. Null for one that leads none. */
export async function collectOrcaWorkerSources(
  { db }: OwnerWork,
  leadSessionId: string,
): Promise<readonly OrcaWorkerSource[] | null> {
  // If several teams of this lead are active, the one that was updated last counts.
  const team =
    "SELECT id FROM orca_teams WHERE lead_session_id = ? AND status = 'active' ORDER BY updated_at DESC LIMIT 1"
  const active = await db.queryOne<{ id: string }>(team, [leadSessionId])
  if (!active) return null
  // The id breaks ties between workers created at the same moment. The order matters because it
  // becomes the numbering of the folders.
  const workers = await db.query<Omit<OrcaWorkerSource, 'focused'> & { readonly focused: number }>(
    `SELECT session_id AS sessionId, coalesce(label, '') AS label, coalesce(role, '') AS role, focused
     FROM orca_workers JOIN sessions ON sessions.id = session_id
     WHERE team_id = ? AND sessions.status = 'active' AND execution_device_id IS NULL
     ORDER BY orca_workers.created_at, orca_workers.id`,
    [active.id],
  )
  return workers.map((worker) => ({ ...worker, focused: worker.focused === 1 }))
}

/** Writes down what a file holds of these sessions, the lead first. Answers the files of the media store that belong to it. */
export async function writeSessions(
  tools: SaveTools,
  owner: OwnerWork,
  { sessionId, workers }: { readonly sessionId: string; readonly workers: readonly OrcaWorkerSource[] | null },
  folder: string,
  signal: AbortSignal,
): Promise<PackOrder['media']> {
  // A set, so that a picture named in several messages or sessions is listed once.
  const media = new Set<string>()
  let messages = 0
  let isComplete = true
  // The lead gets folder 0 and the workers follow: with two of them, workers[0] of the manifest
  // lies in folder 1 and workers[1] in folder 2. storeSessions pairs them by index + 1, so both
  // orders must stay the same.
  const sessions = [sessionId, ...(workers ?? []).map((worker) => worker.sessionId)]
  for (const [index, id] of sessions.entries()) {
    const own = path.join(folder, sessionFolder(index))
    const agentFolder = path.join(own, AGENT_FOLDER)
    // Being recursive, this also makes the session's own folder, which the next writes need.
    await mkdir(agentFolder, { recursive: true, mode: 0o700 })
    const session = await readSessionRow(owner, id)
    await writeFile(path.join(own, SESSION), JSON.stringify(buildSessionSnapshot(session), null, 2), { mode: 0o600 })
    messages += await writeMessages(owner, id, session.clearedAt, path.join(own, MESSAGES), media, signal)
    const { sdkSessionId, remoteHostId } = session
    const agent = tools.host.requireAgent(fromStoredAgentKind(session.agentKind))
    // A session on a remote host is not packed, nor one without a conversation or whose agent
    // can't pack. Its messages are in the file all the same.
    const isPacked = sdkSessionId && !remoteHostId && (await agent.packConversation?.(sdkSessionId, agentFolder))
    // One session without its conversation lowers the whole file to 'messages'. Packing happens in
    // the line before, so the later sessions are still packed.
    isComplete &&= Boolean(isPacked)
    signal.throwIfAborted()
  }
  const files = await findMedia(tools, media)
  // Read again: if the lead was deleted during the loop, this throws NOT_FOUND and no manifest is
  // written.
  const lead = await readSessionRow(owner, sessionId)
  const manifest: ShareManifest = {
    version: MANIFEST_VERSION,
    shareId: randomUUID(),
    title: lead.title,
    agentKind: fromStoredAgentKind(lead.agentKind),
    workspaceKind: lead.workspaceKind,
    originalWorkingDir: lead.workingDir ?? '',
    exportedAt: Date.now(),
    appVersion: tools.appVersion,
    exportFidelity: isComplete ? 'full' : 'messages',
    counts: { messages, media: files.length },
    ...(workers && { orca: { workers: workers.map(({ label, role, focused }) => ({ label, role, focused })) } }),
  }
  await writeFile(path.join(folder, MANIFEST), JSON.stringify(manifest, null, 2), { mode: 0o600 })
  return files
}

/** Without those that are gone. */
async function findMedia({ media }: SaveTools, names: ReadonlySet<string>): Promise<PackOrder['media']> {
  // A name that doesn't parse, a failing stat and something that is no plain file all give an
  // empty list, which flat() drops.
  const found = [...names].map(async (name) => {
    const blob = parseBlobUrl(`marnu-media://blobs/${name}`)
    const file = blob && media.pathOf(blob)
    const isThere = file && (await stat(file).catch(() => null))?.isFile()
    return isThere ? [{ name: `${MEDIA_FOLDER}/${name}`, path: file }] : []
  })
  return (await Promise.all(found)).flat()
}

async function readSessionRow({ db }: OwnerWork, sessionId: string): Promise<SessionColumns> {
  const row = await db.queryOne<SessionColumns>(
    `SELECT title, status, agent_kind AS agentKind, working_dir AS workingDir, workspace_kind AS workspaceKind, model, effort,
       permission_mode AS permissionMode, sdk_session_id AS sdkSessionId, remote_host_id AS remoteHostId,
       total_token_usage AS totalTokenUsage, total_cost_usd AS totalCostUsd, context_tokens AS contextTokens,
       context_window AS contextWindow, fast_mode AS fastMode, plan_mode_enabled AS planModeEnabled,
       cleared_at AS clearedAt, user_send_at AS userSendAt, created_at AS createdAt, updated_at AS updatedAt
     FROM sessions WHERE id = ? AND status <> 'deleted'`,
    [sessionId],
  )
  // A deleted session counts as one that doesn't exist.
  return row ?? throwIpcError('NOT_FOUND', `session ${sessionId} does not exist`)
}

/** How the session stands, for whoever goes on with it. Where it lies is the affair of this computer. */
function buildSessionSnapshot({ workingDir: _, remoteHostId: __, agentKind, ...session }: SessionColumns) {
  return { ...session, agentKind: fromStoredAgentKind(agentKind) }
}

/** Answers how many messages a reader counts. */
async function writeMessages(
  { db }: OwnerWork,
  sessionId: string,
  clearedAt: number | null,
  file: string,
  media: Set<string>,
  signal: AbortSignal,
): Promise<number> {
  let count = 0
  // The position after which the next page begins. With clearedAt 500 and the highest rowid,
  // messages from 500 itself are skipped and 501 is the first taken; without it, -1 lets those at
  // time 0 through.
  let last = { createdAt: clearedAt ?? -1, rowid: Number.MAX_SAFE_INTEGER }
  // The flag wx fails if the file is there already, so no lines are added to older ones.
  await writeFile(file, '', { flag: 'wx', mode: 0o600 })
  for (;;) {
    signal.throwIfAborted()
    // Pages go on from the last time and rowid instead of an offset. If a page ends between two
    // messages of the same time, the rowid lets the next one start with the second.
    const rows = await runAsBackgroundDbWork(() =>
      db.query<SharedMessage & { readonly rowid: number }>(
        `SELECT messages.rowid, id, client_id AS clientId, role, content, tool_use_id AS toolUseId, agent_meta AS agentMeta,
           agent_kind AS agentKind, created_at AS createdAt, rewind_at AS rewindAt
         FROM messages
         WHERE session_id = ? AND (created_at, messages.rowid) > (?, ?) AND rewind_at IS NULL
           AND role IN (SELECT value FROM json_each(?))
         ORDER BY created_at, messages.rowid LIMIT ${ROWS_AT_ONCE}`,
        [sessionId, last.createdAt, last.rowid, JSON.stringify(SHARED_ROLES)],
      ),
    )
    // The rowid is only for paging and is taken off. JSON escapes line breaks, so one message
    // stays one line.
    const lines = rows.map(({ rowid: _, ...message }) => {
      for (const [, name = ''] of message.content.matchAll(MEDIA)) media.add(name)
      // Other roles are written too, so the count can be lower than the number of lines.
      if (isPreviewRole(message.role)) count++
      return `${JSON.stringify(message)}\n`
    })
    await appendFile(file, lines.join(''))
    const end = rows.at(-1)
    // A short page is the last. If the messages end exactly with a full page, one more query finds
    // nothing and ends the loop.
    if (rows.length < ROWS_AT_ONCE || !end) return count
    last = end
  }
}

/**
 * matchAll throws without the g flag. The name it captures is 64 lowercase hex digits and a short
 * ending, with no slash in it.
 */
const MEDIA = /marnu-media:\/\/blobs\/([\da-f]{64}\.[a-z\d]{1,8})/g
