/*
 * Checks a request for a new session, settles its working folder, stores the row and announces it.
 * The checks that need neither disk nor grants come first, so a refused request leaves nothing
 * behind. Then the folder is found or made, grants for writable folders are consumed, and the row
 * is inserted; a failed insert returns the grants. Only a stored session reaches the list of
 * recent folders, the push and the onCreated callback. The helpers for folders are exported, and
 * the removal of a deleted session's files relies on the layout that the dialogue folders have
 * here.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, rmdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { AGENT_KINDS, fromStoredAgentKind, toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { sessionChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { AGENTS_ON_HOSTS } from '@marnu/maker-shared/remoteHosts/agents'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { SessionSource } from '@marnu/maker-shared/sessionSources'
import { requireBoolean, requireEnum, requireObject, requireString } from '../../foundation/arguments'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Caller } from '../../foundation/router'
import { MAX_PATH_CHARS, MAX_TITLE_CHARS } from '../limits'
import { selectSession } from '../rows/sessionQueries'
import type { WritableDirectoryGrants } from './writableDirectoryGrants'

/**
 * Without dots and slashes an id can't lead out of the folder that it is joined to.
 */
const SESSION_ID = /^[A-Za-z0-9_-]{1,64}$/

export interface CreateSessionDeps {
  readonly grants: WritableDirectoryGrants
  readonly dialogueRoot: () => string
  readonly onCreated: (session: SessionRow) => void
}

/** What only the app itself can say of a new session. */
export interface SessionOrigin {
  /**
   * Comes from the calling code. A request that brings a source of its own is refused while it is
   * parsed.
   */
  readonly source: SessionSource
  /** No list shows it until somebody reveals it. */
  readonly isHidden?: boolean
}

/** Stores a new session. Its agent starts with the first input. */
export async function createStoredSession(
  { grants, dialogueRoot, onCreated }: CreateSessionDeps,
  owner: OwnerWork,
  /** Null: the app itself. */
  caller: Caller | null,
  value: unknown,
  { source, isHidden = false }: SessionOrigin = { source: 'desktop' },
): Promise<{ sessionId: string }> {
  const request = parseRequest(value)
  const { id, writableDirs, workspaceKind } = request
  if (await selectSession(owner.db, id)) {
    // Another computer asks again when it has not heard the answer.
    if (caller?.kind === 'device') return { sessionId: id }
    throwIpcError('ALREADY_EXISTS', `session ${id} exists already`)
  }
  // The app itself, with a null caller, and a window pass here. Other kinds of caller may still
  // create a session, but without writable folders.
  if (writableDirs.length && caller && caller.kind !== 'window') {
    throwIpcError('PERMISSION_DENIED', 'folders are picked on the computer itself')
  }
  const { remoteHostId } = request
  if ((request.agentDeviceId || remoteHostId) && caller && caller.kind !== 'window') {
    throwIpcError('PERMISSION_DENIED', 'where an agent works is chosen on the computer itself')
  }
  // A dialogue folder would be made on this computer, and so would writable folders be looked for
  // here; neither fits an agent that works on a host.
  if (remoteHostId && (workspaceKind !== 'project' || request.agentDeviceId || writableDirs.length)) {
    throwIpcError('INVALID_PARAMS', 'on a host a session has one folder, and its agent works there')
  }
  if (remoteHostId && !AGENTS_ON_HOSTS.includes(fromStoredAgentKind(request.agentKind))) {
    throwIpcError('INVALID_PARAMS', `${request.agentKind} works on no host`)
  }
  // One time for the folder's day, the row and the recent folders, so a creation around midnight
  // can't be filed under two days.
  const now = Date.now()
  // A host's folder can't be looked up on this disk, so just its form is checked. A dialogue
  // without a folder gets a new one, while one that names a folder must name an existing one. A
  // project without a folder fails, as an empty path isn't absolute.
  const workingDir = remoteHostId
    ? requireHostFolder(request.workingDir)
    : workspaceKind === 'dialogue' && !request.workingDir
      ? await makeDialogueDir(dialogueRoot(), id, now)
      : await requireDirectory(request.workingDir)
  // Only now: a grant serves one session, and one that can't be made must not use it up.
  const giveBack = caller?.kind === 'window' ? await grants.consume(caller.window.id, id, writableDirs) : () => {}
  // For callers other than a window nothing was consumed, and giving back does nothing.
  try {
    await insertSession(owner, { ...request, workingDir, now, source, isHidden })
  } catch (error) {
    giveBack()
    throw error
  }
  // Hidden sessions stay out, as the folder would give them away in a list. Dialogue folders serve
  // one session, and a host's path means nothing on this disk.
  if (workspaceKind === 'project' && !isHidden && !remoteHostId)
    await rememberWorkdir(owner, projectFolderOf(workingDir), now)
  // Read back so that listeners get the row as it is stored. If it is gone by now, nobody is told,
  // but the caller still gets the id.
  const session = await selectSession(owner.db, id)
  if (session) {
    owner.push(sessionChannels.localDb.sessionsPush.onCreated, { sessionId: id, session })
    onCreated(session)
  }
  return { sessionId: id }
}

async function insertSession(
  { db }: OwnerWork,
  {
    id,
    workingDir,
    writableDirs,
    now,
    ...session
  }: ReturnType<typeof parseRequest> & {
    readonly now: number
    readonly source: SessionSource
    readonly isHidden: boolean
  },
): Promise<void> {
  // The values follow the order of the columns. The empty preview and the count of 0 stand in the
  // SQL itself, between hidden_at and the two times, so a new column needs its place in all three
  // lists.
  await db.exec(
    `INSERT INTO sessions (id, title, working_dir, workspace_kind, extra_dirs, writable_dirs, agent_kind, model, effort,
       fast_mode, permission_mode, plan_mode_enabled, provider_id, agent_device_id, remote_host_id, source, hidden_at,
       list_preview, list_message_count, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, '', 0, ?, ?)`,
    [
      id,
      session.title,
      workingDir,
      session.workspaceKind,
      JSON.stringify(session.extraDirs),
      JSON.stringify(writableDirs),
      session.agentKind,
      session.model,
      session.effort,
      Number(session.fastMode),
      session.permissionMode,
      Number(session.planMode),
      session.providerId,
      session.agentDeviceId,
      session.remoteHostId,
      session.source,
      session.isHidden ? now : null,
      now,
      now,
    ],
  )
}

/**
 * Builds the request from unknown input field by field and throws at the first one that doesn't
 * fit. Its return type is also the parameter type of insertSession, so a field added here reaches
 * the insert but is stored only when it is named there.
 */
function parseRequest(value: unknown) {
  const given = requireObject(value, 'options')
  if (given.source !== undefined) {
    throwIpcError('UNSUPPORTED_CAPABILITY', 'Bot task creation is only available through the Bot lifecycle service')
  }
  const id = given.id === undefined ? randomUUID() : requireString(given.id, 'id')
  // The id becomes the name of folders.
  if (!SESSION_ID.test(id)) throwIpcError('INVALID_PARAMS', 'id must be made of letters, digits, "-" and "_"')
  // A missing or null field becomes an empty string, which the three ids below turn into null.
  const text = (name: string) => requireString(given[name] ?? '', name, { allowEmpty: true, maxLength: 512 })
  // A missing flag is false; one that is present has to be a boolean.
  const flag = (name: string) => given[name] !== undefined && requireBoolean(given[name], name)
  return {
    id,
    agentKind: toStoredAgentKind(requireEnum(given.agentKind, AGENT_KINDS, 'agentKind')),
    workspaceKind: requireEnum(given.workspaceKind, ['project', 'dialogue'], 'workspaceKind'),
    workingDir: requireString(given.workingDir ?? '', 'workingDir', { allowEmpty: true, maxLength: MAX_PATH_CHARS }),
    title: text('title').trim().slice(0, MAX_TITLE_CHARS),
    model: text('model'),
    effort: text('effort'),
    permissionMode: requireString(given.permissionMode, 'permissionMode', { maxLength: 64 }),
    providerId: text('providerId') || null,
    agentDeviceId: text('agentDeviceId') || null,
    remoteHostId: text('remoteHostId') || null,
    fastMode: flag('fastMode'),
    planMode: flag('planMode'),
    extraDirs: readDirectories(given.extraDirs, 'extraDirs'),
    writableDirs: readDirectories(given.writableDirs, 'writableDirs'),
  }
}

export function readDirectories(value: unknown, name: string): string[] {
  if (value === undefined) return []
  // 32 folders pass, 33 don't. Null is refused too, as only a missing value means an empty list.
  if (!Array.isArray(value) || value.length > 32) throwIpcError('INVALID_PARAMS', `${name} must be a short list`)
  return value.map((directory: unknown) =>
    requireAbsolute(requireString(directory, name, { maxLength: MAX_PATH_CHARS })),
  )
}

function requireAbsolute(directory: string): string {
  // Resolving also tidies the path: /work/a/../b becomes /work/b, so one folder isn't stored under
  // several spellings of that kind.
  return path.isAbsolute(directory)
    ? path.resolve(directory)
    : throwIpcError('INVALID_PARAMS', 'a folder needs its full path')
}

/** Whether it is there, the host says when the agent starts. */
const requireHostFolder = (folder: string): string =>
  folder.startsWith('/')
    ? path.posix.normalize(folder)
    : throwIpcError('INVALID_PARAMS', 'a folder needs its full path')

export async function requireDirectory(directory: string): Promise<string> {
  const absolute = requireAbsolute(directory)
  // Any failure to look, such as a missing folder or a denied one, counts as not found. A file
  // fails the check after it.
  const found = await stat(absolute).catch(() => null)
  return found?.isDirectory() ? absolute : throwIpcError('NOT_FOUND', `there is no folder ${absolute}`)
}

/** A dialogue works in a folder of its own, filed by day. */
export async function makeDialogueDir(root: string, sessionId: string, time: number): Promise<string> {
  const day = new Date(time)
  // Months count from 0, hence the 1. Padding turns month 3 and day 7 into 03 and 07, so the names
  // of the days sort by time. The day is that of the computer's own time zone.
  const dayKey = [day.getFullYear(), day.getMonth() + 1, day.getDate()].map((part) => String(part).padStart(2, '0'))
  // Exactly two levels below the root: day, then session. removeLeftovers recognizes a dialogue's
  // own folder by this depth, so both have to change together.
  const directory = path.join(root, dayKey.join('-'), sessionId)
  // With "recursive" the day folder is made when needed, and a folder that exists already is no
  // error.
  await mkdir(directory, { recursive: true })
  return directory
}

/** Unless something lies there: folders that hold something refuse to go. */
export async function removeDialogueDir(directory: string): Promise<void> {
  // The day folder is tried only after the session's folder has gone, and stays while another
  // session has a folder in it. Both refusals are swallowed, as they are the expected way to keep
  // files.
  await rmdir(directory)
    .then(() => rmdir(path.dirname(directory)))
    .catch(() => {})
}

export async function rememberWorkdir({ db }: OwnerWork, directory: string, now: number): Promise<void> {
  // One row for each path: using a folder again just moves its time forward to the new value,
  // which "excluded" stands for.
  await db.exec(
    `INSERT INTO recent_workdirs (path, last_used_at) VALUES (?, ?)
     ON CONFLICT (path) DO UPDATE SET last_used_at = excluded.last_used_at`,
    [directory, now],
  )
}
