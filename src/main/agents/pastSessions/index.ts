/*
 * Answers the windows' requests about past sessions: it scans the agents' records, offers what can
 * be imported in pages, and imports the chosen ones one after another. A scan fills `known`;
 * compared with the stored sessions, that gives the list from which the pages are cut. An import
 * sorts `known` anew against the database instead of relying on that list. Only one import runs at
 * a time, and `running` serves as its lock, its cancel handle and its latest progress. Disposing
 * ends the requests first and the reader last.
 */
import {
  type PastSession,
  type PastSessionImportRequest,
  type PastSessionImportResult,
  type PastSessionProgress,
  type PastSessionScan,
  pastSessionChannels,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireInteger, requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import { NO_MODEL, readModels } from '../../foundation/requestedModels'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import { removeUnfinished } from '../../localDb'
import { createUserEnvironment, type Environment } from '../environment'
import { findHomes } from './agentHomes'
import { type ImportTools, importSession } from './importSession'
import { createReader } from './recordReader'
import { ID_STARTS, readStoredSessions, type StoredSessions } from './storedSessions'
import type { Conversation, Reader, ScannedPart } from './types'

export { addOutsideTurns } from './continuedSession'

/** An agent stamps its last line a moment before the app stamps the end of the turn, or after. */
const NEWS_AFTER_MS = 10_000
/**
 * The least time between two progress messages to the windows.
 */
const PROGRESS_EVERY_MS = 100
/**
 * The size of a page, counted in conversations.
 */
const LISTED_AT_ONCE = 250
const MAX_KEYS = 20_000

const { onProgress } = pastSessionChannels.pastSessions

export interface PastSessionsOptions extends Pick<ImportTools, 'storePicture'> {
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  readonly userDataDir: string
  /** Where the scripts of the threads lie. */
  readonly workersDir: string
  readonly environment?: () => Promise<Environment>
  readonly reader?: Reader
  readonly logger?: Pick<Logger, 'info' | 'warn'>
}

/** The conversations that the user had with the agents outside the app. Their records are only read. */
export function createPastSessions(options: PastSessionsOptions): { dispose(): Promise<void> } {
  const { captureOwner, router, workersDir, userDataDir, storePicture } = options
  const logger = options.logger ?? createLogger('past-sessions')
  const environment = options.environment ?? createUserEnvironment({ log: logger })
  const reader = options.reader ?? createReader(workersDir)
  // Ends a scan on disposal. An import has a controller of its own, so that the user can cancel it
  // alone.
  const ended = new AbortController()
  const tools: ImportTools = { reader, storePicture, userDataDir }
  // What the reader handed out during earlier scans; it gets it back with the next one.
  let memory: Uint8Array | null = null
  let known: readonly Conversation[] = []
  // The state from which the later pages are cut, together with the owner it belongs to.
  let listed: Listed | undefined
  let scanning: Promise<void> | undefined
  let running:
    | { readonly cancel: AbortController; readonly done: Promise<unknown>; progress: PastSessionProgress }
    | undefined

  /** Who asks meanwhile gets the same answer. */
  function readFiles(): Promise<void> {
    // Cleared after a failure too, so the next request scans again instead of getting the old
    // error.
    scanning ??= scan().finally(() => {
      scanning = undefined
    })
    return scanning
  }

  async function scan(): Promise<void> {
    // Gathered apart from `known`, which is replaced only when the scan has come to its end. A
    // failed scan leaves the former list in use.
    const found: Conversation[] = []
    const note = (part: ScannedPart) => {
      found.push(...part.conversations)
      memory = part.memory ?? memory
    }
    await reader.scan({ homes: findHomes(await environment()), memory }, note, ended.signal)
    known = found
  }

  async function look(): Promise<Listed> {
    const owner = captureOwner()
    // A running import has messages in the database whose session row is still to come, so the
    // cleanup is left out meanwhile.
    if (!running) await removeUnfinished(owner.db, ID_STARTS)
    await readFiles()
    const stored = await readStoredSessions(owner.db)
    return { owner, stored, ...sortOut(known, stored) }
  }

  async function list(from: number): Promise<PastSessionScan> {
    // The first page looks afresh. Later ones keep to the same list, or their offsets would skip
    // or repeat conversations; only a change of owner forces a new look.
    if (from === 0 || !listed?.owner.isCurrent()) listed = await look()
    const { stored, offered, rejected } = listed
    const to = from + LISTED_AT_ONCE
    const candidates = offered.slice(from, to).map((conversation) => toPastSession(conversation, stored))
    // With 600 offered, `from` 0 gives `next` 250, then 500, then null, as 750 lies beyond the
    // end. Exactly 250 make a single page.
    return { candidates, rejected, next: to < offered.length ? to : null }
  }

  async function importAll(owner: OwnerWork, request: PastSessionImportRequest, cancel: AbortController) {
    const result = { inserted: 0, updated: 0, failed: [] as string[], isCancelled: false }
    const { signal } = cancel
    // An import may be asked for before any scan has found something.
    if (!known.length) await readFiles()
    await removeUnfinished(owner.db, ID_STARTS)
    const stored = await readStoredSessions(owner.db)
    const { offered } = sortOut(known, stored)
    // A key named twice is imported once, and `total` counts it once.
    const keys = new Set(request.keys)
    const chosen = new Map(offered.flatMap((one) => (keys.has(one.key) ? [[one.key, one]] : [])))
    let toldAt = 0
    const tell = (progress: PastSessionProgress) => {
      if (!running) return
      // Kept on every call, so `readProgress` knows the newest state even when the push is held
      // back. After a push at 1000, one at 1050 is only kept and one at 1100 goes out.
      running.progress = progress
      if (Date.now() - toldAt < PROGRESS_EVERY_MS) return
      toldAt = Date.now()
      owner.push(onProgress, progress)
    }
    // The index serves as the number of conversations already dealt with: 0 while the first is
    // under way.
    for (const [done, key] of [...keys].entries()) {
      if (signal.aborted) break
      const conversation = chosen.get(key)
      const model = conversation && request.models[conversation.agent]
      const session = stored.imported.get(key)
      try {
        // Thrown inside the `try`, so a key that is no longer offered lands in `failed` and the
        // others go on.
        if (!conversation) throw new Error('its record has gone')
        const { title } = conversation
        const progress = { total: keys.size, done, title }
        tell({ ...progress, part: 0 })
        await importSession(tools, owner, {
          conversation,
          stored: session,
          model: model ?? NO_MODEL,
          signal,
          onProgress: (part) => tell({ ...progress, part }),
        })
        if (session) result.updated++
        else result.inserted++
      } catch (error) {
        // The conversation that a cancel broke off counts neither as failed nor as imported. Those
        // finished before it stay in the result.
        if (signal.aborted) break
        // Nothing of this owner's can be stored any more.
        if (!owner.isCurrent()) throw error
        logger.warn('a past session was not imported', { key, error: errorText(error) })
        result.failed.push(key)
      }
    }
    return { ...result, isCancelled: signal.aborted }
  }

  // Nothing is awaited between the check and the setting of `running`, so two requests can't both
  // get past it.
  async function startImport(request: PastSessionImportRequest): Promise<PastSessionImportResult> {
    if (running) throwIpcError('PRECONDITION_FAILED', 'an import is running already')
    const owner = captureOwner()
    const cancel = new AbortController()
    const done = importAll(owner, request, cancel)
    running = { cancel, done, progress: { total: request.keys.length, done: 0, title: '', part: 0 } }
    try {
      return await done
    } finally {
      // Runs after a failure as well: the lock is freed, and the null tells the windows that no
      // import is under way.
      running = undefined
      owner.push(onProgress, null)
    }
  }

  const stop = router.serve(pastSessionChannels, {
    pastSessions: {
      scan: (_caller, from) => list(requireInteger(from, 'from', { min: 0 })),
      importSessions: (_caller, request) => startImport(readRequest(request)),
      // Only gives the signal. The outcome comes with the answer to `importSessions`, where
      // `isCancelled` is then true.
      cancelImport: () => running?.cancel.abort(),
      readProgress: () => running?.progress ?? null,
    },
  })
  return {
    async dispose() {
      // The order matters: no new requests, then the signals, then the wait for the import, which
      // may still be taking back its messages. The reader goes last because the import reads
      // through it.
      stop()
      ended.abort()
      running?.cancel.abort()
      // Its error already reaches whoever asked for the import, and mustn't keep the reader from
      // being disposed.
      await running?.done.catch(() => {})
      reader.dispose()
    },
  }
}

interface Listed extends Sorted {
  readonly owner: OwnerWork
  readonly stored: StoredSessions
}

interface Sorted extends Pick<PastSessionScan, 'rejected'> {
  readonly offered: readonly Conversation[]
}

/** What can be imported, and how much else there is. */
function sortOut(known: readonly Conversation[], { agentSessionIds, imported }: StoredSessions): Sorted {
  const rejected = { claude: 0, codex: 0, pi: 0, existing: 0 }
  const offered = known.filter(({ key, agent, id, origin }) => {
    // Conversations begun by an agent are counted under that agent, with `claude-code` as
    // `claude`.
    if (origin === 'agent') rejected[agent === 'claude-code' ? 'claude' : agent]++
    else if (!imported.has(key) && (origin === 'app' || agentSessionIds.has(id))) rejected.existing++
    else return true
    return false
  })
  return { offered, rejected }
}

function toPastSession(conversation: Conversation, { imported }: StoredSessions): PastSession {
  const { key, agent, title, isDialogue, workingDir: projectDir, updatedAt } = conversation
  // Without a session the conversation is new: `sessionId` is null and there is no news. With a
  // session time of 50,000, a record of 60,000 is no news yet, one of 60,001 is.
  const session = imported.get(key)
  return {
    key,
    agent,
    title,
    sidebarBucket: isDialogue ? 'dialogue' : 'project',
    projectDir,
    updatedAt: new Date(updatedAt).toISOString(),
    sessionId: session?.id ?? null,
    hasNews: session !== undefined && updatedAt > session.updatedAt + NEWS_AFTER_MS,
  }
}

/**
 * Checks what a window sent before anything is started. An empty list passes and imports nothing;
 * a wrong fourth key is reported as `keys.3`.
 */
function readRequest(value: unknown): PastSessionImportRequest {
  const { keys, models } = requireObject(value, 'request')
  if (!Array.isArray(keys) || keys.length > MAX_KEYS) throwIpcError('INVALID_PARAMS', 'keys must be a list')
  return { keys: keys.map((key, index) => requireString(key, `keys.${index}`)), models: readModels(models) }
}
