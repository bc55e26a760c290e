/*
 * Answers the app's requests to save a session as a file, look into such a file, open it, or
 * cancel. Saving and opening go through `run`, which admits one job at a time, gives it a folder
 * of its own and removes that folder before the next job may start. A look writes nothing and
 * therefore stays outside `run`. Leftovers of an earlier start are cleared once at creation, and
 * each job waits for that. Saving stages the data while the agents rest and packs it afterwards;
 * opening reads into the folder and then stores the sessions.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { type SavedSessionFile, type SessionFilePreview, sessionShareChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { fileNameFrom } from '@marnu/maker-shared/paths'
import { SESSION_FILE_ENDINGS } from '@marnu/maker-shared/sessionFiles'
import type { AppWindow, Shell } from '../../../shell/types'
import { requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import { readModels } from '../../foundation/requestedModels'
import { assertTrustedAppRendererEvent, type Router } from '../../foundation/router'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import { selectSession } from '../rows/sessionQueries'
import type { ReadBundle } from './bundle'
import type { BundleThread } from './bundleThread'
import { MAX_PATH_CHARS } from './limits'
import { findOpened, type OpenTools, removeLeftRecords, removeUnfinishedMessages, storeSessions } from './openSession'
import { collectOrcaWorkerSources, type SaveTools, writeSessions } from './saveSession'

export { createBundleThread } from './bundleThread'

const MAX_PASSWORD_CHARS = 1024
const MAX_NAME_CHARS = 80
const PROGRESS_EVERY_MS = 100
const LOOK_LIMIT_MS = 5 * 60_000
/** Ends the name of a file that names another one, which is being written. */
const UNFINISHED = '.target'

const { sessionShare } = sessionShareChannels.localDb

export interface SessionShareOptions extends Omit<SaveTools & OpenTools, 'media'> {
  /**
   * Omit and this intersection make one media store meet the demands of both saving and opening.
   */
  readonly media: SaveTools['media'] & OpenTools['media']
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  readonly shell: Pick<Shell, 'dialogs'> & { readonly paths: Pick<Shell['paths'], 'downloads'> }
  readonly thread: BundleThread
  /** For what is being saved or opened. Nothing stays there. */
  readonly folder: string
  /** Runs the work while no input goes to the session's agent. False without having run it when the agent works. */
  readonly whileResting: (sessionId: string, work: () => Promise<readonly string[]>) => Promise<boolean>
  /** Resolves when all that agents have said until now is stored. */
  readonly whenStored: () => Promise<void>
  readonly logger?: Pick<Logger, 'warn'>
}

/** Sessions as files: from here to another computer, and from there to here. */
export function createSessionShare(options: SessionShareOptions): { dispose(): Promise<void> } {
  const { captureOwner, router, shell, thread, folder, whileResting, whenStored } = options
  const logger = options.logger ?? createLogger('session-share')
  let running: { readonly cancel: AbortController; readonly done: Promise<unknown> } | undefined
  // Starts at once and never rejects, because a failure is only logged; `run` and `dispose` can
  // await it without handling errors.
  const cleaned = removeLeftovers().catch((error) => {
    logger.warn('an earlier session file has left something', { error: errorText(error) })
  })

  async function removeLeftovers(): Promise<void> {
    // There is none before the first file.
    for (const name of await readdir(folder).catch(() => [])) {
      const left = path.join(folder, name)
      // An entry with this ending is a note whose content is the path of a half-written file
      // elsewhere. Any other entry is a job's folder, whose records go first.
      if (name.endsWith(UNFINISHED)) await rm(await readFile(left, 'utf8'), { force: true })
      else await removeLeftRecords(options, left)
      // Removed only after what it leads to, so that a start cut off in between finds it again.
      await rm(left, { recursive: true, force: true })
    }
    await removeUnfinishedMessages(captureOwner())
    await rm(folder, { recursive: true, force: true })
  }

  /** One at a time, in a folder of its own that is gone afterwards. */
  async function run<Result>(
    work: (job: { folder: string; signal: AbortSignal; tell: (part: number) => void }) => Promise<Result>,
  ): Promise<Result> {
    // No await lies between this check and the assignment of `running`, so two requests can't both
    // get past it.
    if (running) throwIpcError('PRECONDITION_FAILED', 'another session file is being saved or opened')
    const owner = captureOwner()
    const cancel = new AbortController()
    const own = path.join(folder, randomUUID())
    let toldAt = 0
    const tell = (part: number) => {
      // With 100 ms between reports, one at 1000 ms goes out and one at 1050 ms is dropped. The
      // last value may be dropped too, so the end of a job shows in its answer, not in its
      // progress.
      if (Date.now() - toldAt < PROGRESS_EVERY_MS) return
      toldAt = Date.now()
      owner.push(sessionShare.onProgress, part)
    }
    const act = async () => {
      // The clearing removes the whole parent folder, so a folder made before it is finished would
      // vanish under the job.
      await cleaned
      await mkdir(own, { recursive: true, mode: 0o700 })
      return work({ folder: own, signal: cancel.signal, tell })
    }
    // Removing the folder is part of `done`, so neither the next job nor `dispose` gets ahead of
    // it. The retries help where a file is still held open for a moment, as happens on Windows.
    const done = act().finally(() => rm(own, { recursive: true, force: true, maxRetries: 5 }))
    running = { cancel, done }
    try {
      return await done
    } catch (error) {
      // After a cancel, whatever error the work ended with is reported as the cancel. Work that
      // finished in spite of it still returns its result.
      throw cancel.signal.aborted ? throwIpcError('MUTATION_CANCELLED', 'cancelled') : error
    } finally {
      running = undefined
    }
  }

  // Nests one whileResting call in the next: for A and B, the work runs inside B's, which runs
  // inside A's, so both rest at the same time. If one refuses, the work is not run and the answer
  // is false.
  async function whileAllRest(sessionIds: readonly string[], work: () => Promise<void>): Promise<boolean> {
    const [first, ...others] = sessionIds
    if (first === undefined) {
      await work()
      return true
    }
    let isDone = false
    await whileResting(first, async () => {
      isDone = await whileAllRest(others, work)
      return []
    })
    return isDone
  }

  async function save(window: AppWindow, sessionId: string, password: string | null): Promise<SavedSessionFile> {
    const owner = captureOwner()
    const { title } =
      (await selectSession(owner.db, sessionId)) ?? throwIpcError('NOT_FOUND', 'there is no such session')
    const workers = await collectOrcaWorkerSources(owner, sessionId)
    const members = [sessionId, ...(workers ?? []).map((worker) => worker.sessionId)]
    // Nobody should name a file that can't be written now.
    if (!(await whileAllRest(members, async () => {}))) return { kind: 'busy' }
    // A missing title, or one of which no usable name remains, becomes 'session'.
    const name = (fileNameFrom(title ?? '', MAX_NAME_CHARS) || 'session') + SESSION_FILE_ENDINGS[0]
    const target = await shell.dialogs.saveFile({ defaultPath: path.join(shell.paths.downloads, name), parent: window })
    if (!target) return { kind: 'cancelled' }
    return run(async ({ folder: own, signal, tell }) => {
      let media: Awaited<ReturnType<typeof writeSessions>> = []
      const isWritten = await whileAllRest(members, async () => {
        // Must come after the agents rest and before the copying, or their last messages could be
        // missing from the file.
        await whenStored()
        media = await writeSessions(options, owner, { sessionId, workers }, own, signal)
      })
      if (!isWritten) return { kind: 'busy' }
      // In the target's own folder, because a rename replaces a file in one step only within one
      // file system.
      const unfinished = path.join(path.dirname(target), `.${randomUUID()}.tmp`)
      // It lies among the user's files: the next start finds it after a crash.
      await writeFile(`${own}${UNFINISHED}`, unfinished, { mode: 0o600, flush: true })
      try {
        // The agents are free again by now; packing works from what was staged and holds up no
        // conversation.
        await thread.pack({ folder: own, media, target, unfinished, password }, { signal, tell })
      } finally {
        // The file goes before the note, or a crash between the two would leave a file that
        // nothing names. After success it has already been renamed, which `force` tolerates.
        await rm(unfinished, { force: true })
        await rm(`${own}${UNFINISHED}`, { force: true })
      }
      return { kind: 'saved', path: target }
    })
  }

  async function describe(owner: OwnerWork, { manifest, ...bundle }: ReadBundle): Promise<SessionFilePreview> {
    const { title, agentKind, workspaceKind, originalWorkingDir, exportedAt, appVersion } = manifest
    return {
      ...{ title, agentKind, workspaceKind, originalWorkingDir, exportedAt, appVersion },
      fileId: bundle.fileId,
      fidelity: manifest.exportFidelity,
      messageCount: bundle.messageCount,
      mediaCount: bundle.media.length,
      orcaWorkerCount: bundle.sessions.length - 1,
      sessionId: await findOpened(owner, manifest),
    }
  }

  const stop = router.serve(sessionShare, {
    save(caller, value) {
      assertTrustedAppRendererEvent(caller)
      const { sessionId, password } = requireObject(value, 'session')
      return save(caller.window, requireString(sessionId, 'sessionId'), readPassword(password))
    },
    async look(_caller, value) {
      const file = readFileRequest(requireObject(value, 'file'))
      const owner = captureOwner()
      // A null folder keeps the read from writing anything. No cancel reaches a look, so a limit
      // of five minutes ends it.
      return describe(owner, await thread.read({ ...file, folder: null }, { signal: timeLimit(LOOK_LIMIT_MS) }))
    },
    open(_caller, value) {
      const given = requireObject(value, 'file')
      const file = readFileRequest(given)
      const models = readModels(given.models)
      const workingDir = requireString(given.workingDir, 'workingDir', { allowEmpty: true, maxLength: MAX_PATH_CHARS })
      const owner = captureOwner()
      return run(async ({ folder: own, signal, tell }) => {
        // Reading fills the first half of the progress and storing the second: 0.4 is shown as 0.2
        // here and as 0.7 below.
        const bundle = await thread.read({ ...file, folder: own }, { signal, tell: (part) => tell(part / 2) })
        // The id is a hash of the file's bytes, so what is opened is exactly what the preview
        // described.
        if (bundle.fileId !== given.fileId) throwIpcError('SHARE_CONFLICT', 'the file has changed since the look')
        const known = await findOpened(owner, bundle.manifest)
        // A file that was opened before leads to its existing session, and nothing is stored
        // twice.
        if (known) return { sessionId: known }
        const opening = {
          bundle,
          folder: own,
          models,
          workingDir,
          signal,
          tell: (part: number) => tell((1 + part) / 2),
        }
        return { sessionId: await storeSessions(options, owner, opening) }
      })
    },
    cancel: () => running?.cancel.abort(),
  })
  return {
    async dispose() {
      // Requests stop first, so no new job can start while the running one is aborted and its
      // folder removed.
      stop()
      running?.cancel.abort()
      await running?.done.catch(() => {})
      await cleaned
    },
  }
}

/**
 * Null means a file without a password; anything else must be a string.
 */
const readPassword = (value: unknown) =>
  value === null ? null : requireString(value, 'password', { maxLength: MAX_PASSWORD_CHARS })

function readFileRequest({ path: file, password }: Record<string, unknown>) {
  const absolute = requireString(file, 'path', { maxLength: MAX_PATH_CHARS })
  // A relative path would depend on the folder the process happens to run in.
  if (!path.isAbsolute(absolute)) throwIpcError('INVALID_PARAMS', 'path must be absolute')
  return { file: absolute, password: readPassword(password) }
}
