/*
 * Lets sessions go on on another computer and keeps a book, one for each owner's folder, of where
 * each move stands. The book is at hand without loading anything, because every message may have
 * to ask it whether its session is elsewhere. The moves themselves load on a request, when a moved
 * session comes back, or once the app is ready if the owner's folder exists. They are put together
 * from the packing of sessions, the carrying of folders and the link to the other device.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { sessionMoveChannels } from '@marnu/maker-shared/channels'
import type { SessionStatus } from '@marnu/maker-shared/sessionRecords'
import { MoveBook } from '../deviceLink/moves/moveBook'
import type { Core } from './core'
import type { Data } from './data'
import type { LinkedDevices } from './deviceLink'
import { createOnDemand } from './onDemand'
import { restSession } from './restSession'
import type { Sessions } from './sessions'

const FOLDER = 'session-moves'
const MAX_PROJECTS = 200

/** Sessions that go on on another computer. Who has none there needs nothing of it but a look whether there is a book. */
export function connectSessionMoves(core: Core, data: Data, sessions: Sessions, { link, ask }: LinkedDevices): void {
  const { shell, router, accounts, readySteps, log } = core
  const { records, coordinator, sessionHost } = sessions
  const folderOfOwner = () => accounts.ownerScopedUserDataPath(FOLDER)
  let open: { readonly folder: string; readonly book: MoveBook } | undefined
  /** It must be there before the first message of a session may go out. */
  const bookOfOwner = (): MoveBook => {
    const folder = folderOfOwner()
    // The book is kept as long as the folder stays the same. After a change of owner the folder
    // differs, and the next call opens that owner's book, so no move is looked up in the wrong
    // one.
    if (open?.folder !== folder) open = { folder, book: new MoveBook(path.join(folder, 'moves.json')) }
    return open.book
  }
  const load = createOnDemand(core)(
    'session moves',
    sessionMoveChannels,
    async () => {
      const [{ createSessionMoves }, { createMovedSessions }, { createBundleThread }, { createCarriedFolders }] =
        await Promise.all([
          import('../deviceLink/moves'),
          import('../sessions/share/movedSessions'),
          import('../sessions/share'),
          import('../workspace/carriedFolders'),
        ])
      const { newSessionDefaults } = await import('../sessions/newSessionDefaults')
      const owner = data.captureOwner()
      const moved = createMovedSessions({
        thread: createBundleThread(shell.paths.workers),
        host: sessionHost,
        media: data.media.files,
        // Read at each use, so a later change of the folder is seen.
        dialogueRoot: () => data.dialogueRoot,
        appVersion: shell.facts.version,
      })
      return createSessionMoves({
        router,
        owner,
        book: bookOfOwner(),
        folder: folderOfOwner(),
        sessions: {
          ...moved,
          rest: restSession(sessions),
          // Stands after the spread and so replaces the plain pack. It waits for the records
          // first, or the bundle could miss what is still being written.
          async pack(...session) {
            await records.whenStored()
            await moved.pack(...session)
          },
          setStatus: (sessionId: string, status: SessionStatus) => records.changeStatus(sessionId, status),
          // The permission mode takes no part in the search for a model. It is put back at the
          // end, whether or not one was found.
          async chooseModel({ db }, agentKind, { permissionMode, ...wanted }) {
            const { providerId: _, effort } = wanted
            const found = await newSessionDefaults(
              db,
              { agentKind, providerId: null, effort },
              records.modelsOnOffer.call(),
              wanted,
            )
            // The user chooses one before the agent goes on.
            return { ...(found ?? { model: '', providerId: null, effort: null }), permissionMode }
          },
        },
        folders: createCarriedFolders({
          workersDir: shell.paths.workers,
          async listProjects() {
            // Only the 200 projects used last are offered, the newest first.
            const sql = `SELECT path FROM recent_workdirs ORDER BY last_used_at DESC LIMIT ${MAX_PROJECTS}`
            return (await owner.db.query<{ path: string }>(sql)).map((project) => project.path)
          },
          makeWorktree: records.makeWorktree.call,
        }),
        askDevice: async (...request) => (await link()).invoke(...request),
        async nameOf(deviceId) {
          const { listDevices } = await import('../deviceLink/controller/directory')
          // It can be reached, whether or not its name can be read just now.
          const devices = await listDevices((path, options = {}) => ask(path, options), []).catch(() => [])
          // The short id stands in both for a device that is not in the list and for one without a
          // name: "a1b2c3d4e5f6" becomes "a1b2c3d4".
          return devices.find((device) => device.deviceId === deviceId)?.name ?? deviceId.slice(0, 8)
        },
      })
    },
    { ofOwner: true },
  )
  // Set at once and outside the load, so a message can be held back before the moves are loaded.
  coordinator.hooks.isElsewhere.set((sessionId) => bookOfOwner().isElsewhere(sessionId))
  records.onStatusChanged(({ id, status }) => {
    // Only a completed move is forgotten, and only when its session takes a status other than
    // archived. Archiving is checked first and leaves the entry as it is; sessions that never
    // moved end here too, without a load.
    if (status === 'archived' || bookOfOwner().find(id)?.stage !== 'complete') return
    load()
      .then((moves) => moves.forget(id))
      .catch((error) => log.warn('a session that came back counts as moved', { sessionId: id, error }))
  })
  // It finishes what the last run was in the middle of.
  accounts.onOwnerOpened(() =>
    readySteps.add('session moves', async () => {
      // No folder means that this owner has nothing to take up again, so nothing is loaded.
      if (existsSync(folderOfOwner())) await load()
    }),
  )
}
