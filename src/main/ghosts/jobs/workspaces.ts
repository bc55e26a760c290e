/*
 * Answers the workspace requests of plug-ins: one action lets the user pick a folder, any other
 * finds or creates a session in a folder. The two are linked by the record of picked folders,
 * which the second consults when it decides whether a path is allowed. Both are limited per
 * plug-in, and the second checks again after its waits that the data owner is still the same.
 */
import { realPath } from '@marnu/host-files/places'
import type { Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { IS_LISTED } from '../../sessions'
import { refusal } from '../runtime/slots'
import { answerTask, PluginTaskError, readChoice } from '../tasks'
import type { TaskCause } from '../tasks/causes'
import { resolveTaskFolder } from '../tasks/folders'
import type { TaskSessions } from '../tasks/sessions'
import type { GhostSlotRequest, GhostSlots } from '../types'
import { createAllowance } from './allowance'
import { MAX_NAME_CHARS, MAX_PATH_CHARS, QUESTIONS, WORKSPACES } from './limits'
import type { PickedFolders } from './pickedFolders'
import { wordsOf } from './words'

export interface WorkspaceOptions {
  readonly slots: GhostSlots
  readonly owner: OwnerWork
  readonly sessions: Pick<TaskSessions, 'create'>
  readonly picked: PickedFolders
  readonly readCause: (request: GhostSlotRequest) => Promise<TaskCause | null>
  readonly workingDirOf: (sessionId: string) => Promise<string | undefined>
  readonly pickFolder: Shell['dialogs']['openDirectory']
  readonly showSession: (sessionId: string) => void
  readonly log: Logger
}

/**
 * A function, so that each throw has an error with its own stack.
 */
const STALE = () => new PluginTaskError('CANCELLED', 'The data owner has changed.')

/** Opens sessions in folders for plug-ins: the one that works there already, else a new one. */
export function createWorkspaces(options: WorkspaceOptions) {
  const { slots, owner, sessions, picked, readCause, workingDirOf, pickFolder, showSession, log } = options
  const asking = createAllowance(QUESTIONS)
  const opening = createAllowance(WORKSPACES)
  // Shared by all plug-ins: while one has a dialog open, the others are refused too.
  let isPicking = false

  /** The user chooses it: nothing else of the disk is told to the plug-in. */
  async function pick({ ghost }: GhostSlotRequest): Promise<unknown> {
    // Comes before the allowance, so a request refused for an open dialog costs the plug-in
    // nothing.
    if (isPicking) return refusal('RATE_LIMITED', 'A dialog is open already.')
    if (!asking.take(ghost.key)) return refusal('RATE_LIMITED', 'Too many dialogs.')
    isPicking = true
    try {
      const folder = await pickFolder({ title: ghost.manifest.name })
      if (folder === null) return { ok: false, errorCode: 'CANCELLED', message: 'The user has picked no folder.' }
      // This is what later lets the same plug-in name the folder in an ensure request.
      picked.add(ghost.key, folder)
      log.info('ghost picked dir recorded', { ghostId: ghost.key })
      return { ok: true, dir: realPath(folder) }
    } finally {
      // Also after a dialog that failed; otherwise no plug-in could open another one.
      isPicking = false
    }
  }

  async function ensure(request: GhostSlotRequest): Promise<unknown> {
    const { ghost, message } = request
    const { dir } = message
    // A title of blanks becomes empty and gives way to the plug-in's name. With title ' ' and no
    // name, a plug-in called Notes gets 'Notes' for both.
    const title = wordsOf(message.title, MAX_NAME_CHARS) || ghost.manifest.name
    const name = wordsOf(message.name, MAX_NAME_CHARS) || title
    if (typeof dir !== 'string' || dir.length > MAX_PATH_CHARS)
      return refusal('INVALID_REQUEST', 'dir must be a full path')
    // Taken after the check of dir, so a malformed request uses up nothing, but before the first
    // wait.
    if (!opening.take(ghost.key)) return refusal('RATE_LIMITED', 'Too many sessions.')
    const cause = await readCause(request)
    // The folder of the session that caused the request, if there is one, is given to the folder
    // check as a further basis.
    const lead = cause ? await workingDirOf(cause.sessionId) : undefined
    const folder = await resolveTaskFolder(dir, lead, (place) => picked.has(ghost.key, place))
    // The owner can change during any wait. Without these checks a session could be looked up,
    // created or shown for an owner who is gone.
    if (!owner.isCurrent()) throw STALE()
    // Searches for the path as given and as resolved, since a session may be stored under either.
    // Of several, the one updated last is taken.
    const known = await owner.db.queryOne<{ readonly id: string }>(
      `SELECT id FROM sessions WHERE working_dir IN (?, ?) AND status = 'active' AND remote_host_id IS NULL AND ${IS_LISTED}
       ORDER BY updated_at DESC LIMIT 1`,
      [dir, folder],
    )
    if (!owner.isCurrent()) throw STALE()
    const choice = readChoice(message)
    const sessionId = known?.id ?? (await sessions.create(ghost, { title, cause, choice, folder, isHidden: false }))
    if (!owner.isCurrent()) throw STALE()
    // Only a real true counts: 1 or 'true' leaves the window as it is.
    if (message.focus === true) showSession(sessionId)
    log.info(`ghost workspace ensured (${known ? 'reused' : 'created'})`, { ghostId: ghost.key, sessionId })
    return { ok: true, sessionId, created: !known, name }
  }

  slots.add('workspace-request', async (request) => {
    const { ghost, message } = request
    if (!ghost.manifest.workspace) {
      return refusal('PERMISSION_DENIED', 'The manifest of this plug-in does not declare "workspace".')
    }
    try {
      return await answerTask(() => (message.action === 'pick_folder' ? pick(request) : ensure(request)))
    } catch (error) {
      // The details go to the log alone; the plug-in gets a general message.
      log.warn('ghost workspace ensure failed', { ghostId: ghost.key, error: errorText(error) })
      return refusal('INTERNAL', '会话创建失败,请稍后再试')
    }
  })
}
