/*
 * Carries a session with its workers from one computer to another by way of a session file without
 * a password. The sending side calls `read` to learn whether the session can go and what belongs
 * to it, then `pack`. The receiving side calls `store`, which keeps the session's id, and `reveal`
 * once it is to go on; `removeUnfinished` clears up after a `store` that a crash has cut off.
 * Whether the session's row exists decides in both of these if there is anything to do.
 */
import { mkdir } from 'node:fs/promises'
import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { type PastSessionModel, sessionChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import type { OwnerWork } from '../../foundation/ownerWork'
import { removeMessages, removeUnfinished } from '../../localDb'
import { makeDialogueDir, rememberWorkdir } from '../requests/createSession'
import { selectSession } from '../rows/sessionQueries'
import type { BundleThread } from './bundleThread'
import { type OpenTools, removeLeftRecords, storeSessions } from './openSession'
import { collectOrcaWorkerSources, type SaveTools, writeSessions } from './saveSession'

export interface MovedSessionsOptions extends Omit<SaveTools & OpenTools, 'media'> {
  readonly media: SaveTools['media'] & OpenTools['media']
  readonly thread: BundleThread
}

/** Sessions that change the computer. One that arrives rests, and no list shows it, until it is told to go on. */
export function createMovedSessions(options: MovedSessionsOptions) {
  const { thread } = options

  // The lead comes first and its workers follow; `read` relies on this when it leaves out the
  // first id.
  const membersOf = async (owner: OwnerWork, sessionId: string) => {
    const workers = await collectOrcaWorkerSources(owner, sessionId)
    return [sessionId, ...(workers ?? []).map((worker) => worker.sessionId)]
  }

  return {
    async read(owner: OwnerWork, sessionId: string) {
      const session = (await selectSession(owner.db, sessionId)) ?? throwIpcError('NOT_FOUND', 'no such session')
      // Fetches what `selectSession` is not asked for here: whether the session belongs to a
      // remote host, is itself a worker, or leads an active team with an active worker on another
      // device.
      const known = await owner.db.queryOne<{
        remoteHostId: string | null
        orcaRole: string | null
        isLeadingElsewhere: 0 | 1
      }>(
        `SELECT remote_host_id AS remoteHostId, orca_role AS orcaRole, EXISTS (SELECT 1 FROM orca_workers w
           JOIN orca_teams t ON t.id = team_id JOIN sessions s ON s.id = session_id WHERE execution_device_id IS NOT NULL
             AND lead_session_id = sessions.id AND t.status = 'active' AND s.status = 'active') AS isLeadingElsewhere
         FROM sessions WHERE id = ?`,
        [sessionId],
      )
      // Workers on other computers know their lead by where it is.
      const isBound = known?.remoteHostId || known?.orcaRole === 'worker' || known?.isLeadingElsewhere
      // A hidden session is refused too, so one that has arrived but is not yet revealed can't be
      // sent on.
      const canGo = session.status === 'active' && !session.hiddenAt && !isBound
      if (!canGo) throwIpcError('UNSUPPORTED_CAPABILITY', 'this session can not be moved')
      const sessionIds = await membersOf(owner, sessionId)
      // Looks only at the workers, since the lead's folder is returned separately. json_each takes
      // the ids as one parameter, however many there are; an empty list gives no rows.
      const folders = await owner.db.query<{ folder: string | null }>(
        'SELECT DISTINCT working_dir AS folder FROM sessions WHERE id IN (SELECT value FROM json_each(?))',
        [JSON.stringify(sessionIds.slice(1))],
      )
      return {
        sessionIds,
        workingDir: session.workingDir,
        otherFolders: folders.flatMap(({ folder }) => (folder && folder !== session.workingDir ? folder : [])),
        workspaceKind: session.workspaceKind,
        agentKind: fromStoredAgentKind(session.agentKind),
        model: {
          model: session.model,
          providerId: session.providerId,
          effort: session.effort,
          fastMode: session.fastMode,
          permissionMode: session.permissionMode,
        },
        hasMemory: session.sdkSessionId !== null,
        messageCount: session.messageCount,
      }
    },
    // False for a session that does not exist as well.
    isActive: async (owner: OwnerWork, sessionId: string) =>
      (await selectSession(owner.db, sessionId))?.status === 'active',

    /** Its messages and what its agents remember, as one file. `folder` is there for this alone. */
    async pack(
      owner: OwnerWork,
      sessionId: string,
      folder: string,
      target: string,
      signal: AbortSignal,
    ): Promise<void> {
      const workers = await collectOrcaWorkerSources(owner, sessionId)
      await mkdir(folder, { recursive: true, mode: 0o700 })
      const media = await writeSessions(options, owner, { sessionId, workers }, folder, signal)
      // Without a password the archive follows a plain header, which is why `store` passes null
      // when it reads. The temporary name beside the target lets the finished file take its place
      // by a rename.
      await thread.pack({ folder, media, target, unfinished: `${target}.tmp`, password: null }, { signal })
    },

    /** The folder for a session that works in none of the user's. */
    dialogueDir: (sessionId: string) => makeDialogueDir(options.dialogueRoot(), sessionId, Date.now()),

    /** May be called again after it was cut off. */
    async store(
      owner: OwnerWork,
      session: {
        readonly sessionId: string
        readonly file: string
        readonly folder: string
        readonly workingDir: string
        readonly workspaceKind: 'project' | 'dialogue'
        readonly model: PastSessionModel
      },
      signal: AbortSignal,
    ): Promise<void> {
      const { sessionId, file, folder, workingDir, workspaceKind, model } = session
      // A session that is there was stored by an earlier call, so a repeated call ends here
      // without touching it.
      if (await selectSession(owner.db, sessionId)) return
      await mkdir(folder, { recursive: true, mode: 0o700 })
      // Reading creates its files with 'wx', so the folder must hold none of the same names from
      // an earlier try.
      const bundle = await thread.read({ file, password: null, folder }, { signal })
      // Each of a team's agents goes on with a model of its own, which the user chooses where it is not that of the lead.
      const models = { [bundle.manifest.agentKind]: model }
      // Hands over the id the session had on the other computer, so that later calls here find it
      // under the same one.
      const moved = { sessionId, workspaceKind }
      await storeSessions(options, owner, { bundle, folder, models, workingDir, signal, tell: () => {}, moved })
    },

    /** What a crash has left of one that was being stored. */
    async removeUnfinished(owner: OwnerWork, sessionId: string, folder: string): Promise<void> {
      // Once the session exists, the storing got through, and removing its messages would destroy
      // a conversation in use.
      if (await selectSession(owner.db, sessionId)) return
      await removeLeftRecords(options, folder)
      await removeMessages(owner.db, sessionId)
      // This is the imported function, not the method around it, which could only be reached
      // through its object. For a session 'abc' it is given 'abc-'.
      await removeUnfinished(owner.db, [`${sessionId}-`])
    },

    /** From now on it is like any other session. */
    async reveal(owner: OwnerWork, sessionId: string): Promise<void> {
      const now = Date.now()
      const ids = await membersOf(owner, sessionId)
      // The test for hidden rows leaves sessions that are already visible alone, so a second call
      // does not move their time of change.
      await owner.db.exec(
        'UPDATE sessions SET hidden_at = NULL, updated_at = ? WHERE hidden_at IS NOT NULL AND id IN (SELECT value FROM json_each(?))',
        [now, JSON.stringify(ids)],
      )
      for (const id of ids) {
        // Read again after the update, so that what is pushed to the lists is the visible state.
        const session = await selectSession(owner.db, id)
        if (!session) continue
        owner.push(sessionChannels.localDb.sessionsPush.onCreated, { sessionId: id, session })
        // Only the lead's folder is remembered, and only for a project; the folders of workers and
        // dialogues are not.
        if (id === sessionId && session.workspaceKind === 'project') {
          await rememberWorkdir(owner, projectFolderOf(session.workingDir), now)
        }
      }
    },
  }
}
