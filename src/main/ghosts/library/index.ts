/*
 * Gives each plug-in that declares the `library` capability a folder of its own for files and
 * databases, and answers what its pages and logic ask of it. Requests come in as slot messages or
 * over the plug-in's site, and both go through `attempt`, which checks the right to a Library,
 * opens a session on first use and turns what is thrown into an answer. Open sessions sit in one
 * map by plug-in key; a change among the installed plug-ins ends those that no longer fit. The app
 * and its agents can look files up as well, each lookup resting on the same key and folder.
 */
import path from 'node:path'
import { readOpenedFile } from '@marnu/host-files/rootFiles'
import { GHOST_LIBRARY_FILES, GHOST_LIBRARY_PATH } from '@marnu/maker-shared/ghosts/pageMessages'
import { type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import type { PageFileAnswer, Shell } from '../../../shell/types'
import { contentTypeOf } from '../../foundation/contentTypes'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { answerPart, type MediaStore } from '../../media'
import type {
  GhostPageMedia,
  GhostSiteHandler,
  GhostSiteRequest,
  GhostSites,
  GhostSlots,
  InstalledGhost,
  InstalledGhosts,
} from '../types'
import { findLibraryAssets, libraryNativeReadContext } from './agentAccess'
import { failureOf, type LibraryAnswer, LibraryError, type LibraryFailure } from './answers'
import { MAX_REQUEST_BYTES, MAX_UPLOAD_BYTES } from './limits'
import { readLibraryMeta, writeLibraryMeta } from './meta'
import { createLibrarySession, type LibrarySession } from './session'
import { createUserActions } from './userActions'

export interface GhostLibraryOptions {
  readonly shell: Pick<Shell, 'startHelper' | 'opener' | 'dialogs' | 'clipboard'>
  readonly installed: Pick<InstalledGhosts, 'find' | 'onChanged'>
  readonly slots: GhostSlots
  readonly sites: Pick<GhostSites, 'serve'>
  /** The folder of what belongs to the owner. */
  readonly ownerDir: string
  readonly media: { readonly files: Pick<MediaStore['files'], 'keep'> }
  /** Lets the agent of a session read a folder, as long as the session is open. False where that can't be. */
  readonly letAgentRead: (sessionId: string, folder: string) => Promise<boolean>
  readonly log: Logger
}

export interface GhostLibrary {
  /** Where a file of a plug-in's Library lies; null for one that isn't there or isn't a file. */
  findFile(key: string, path: string): Promise<string | null>
  /**
   * What an agent has to read beside this text of a plug-in to find the pictures and films that it names. Empty where it
   * names none.
   */
  describeForAgent(text: string, of: { readonly ghostKey: string; readonly sessionId: string }): Promise<string>
  /** Closes its databases. The next request opens them again. */
  close(key: string): void
  dispose(): void
}

const libraryRootOf = (ownerDir: string, key: string) => path.join(ownerDir, 'libraries', key)

/** A plug-in goes and the files of its Library stay, until it is installed again. */
export async function leaveLibraryBehind(ownerDir: string, key: string, log: Logger): Promise<void> {
  const root = libraryRootOf(ownerDir, key)
  try {
    const meta = await readLibraryMeta(root)
    // Without meta nothing is written, so removing a plug-in that never had a Library leaves no
    // new folder. One that is already marked isn't written again.
    if (meta && !meta.orphaned) await writeLibraryMeta(root, { ...meta, orphaned: true })
  } catch (error) {
    // That keeps nobody from removing a plug-in.
    log.warn('a Library is not marked as left behind', { ghostId: key, error: errorText(error) })
  }
}

interface OpenLibrary extends LibrarySession {
  /**
   * The revision of the plug-in for which the session was opened. Once another one is installed,
   * the session is ended.
   */
  readonly revision: string
}

/** Files and databases that plug-ins keep, each in a folder of its own that outlasts its plug-in. */
export function createGhostLibrary(options: GhostLibraryOptions): GhostLibrary {
  const { shell, installed, slots, sites, ownerDir, media, letAgentRead, log } = options
  const userActions = createUserActions(shell)
  // At most one session for each plug-in key. Being in here is what makes a session valid:
  // `requireCurrent` compares against it.
  const open = new Map<string, OpenLibrary>()
  const uploads = createKeyedQueue()
  const rootOf = (key: string) => libraryRootOf(ownerDir, key)

  // Looks the plug-in up anew, because the object given may be older than an update or a removal.
  // A request that still holds an earlier revision is refused, even if the new one declares a
  // Library too.
  const mayUse = (ghost: InstalledGhost) => {
    const now = installed.find(ghost.key)
    return now?.enabled === true && now.revision === ghost.revision && now.manifest.library === true
  }
  // With a session given, it has to be the very one in the map. After `end`, or after another was
  // opened under the same key, the caller gets CANCELLED.
  function requireCurrent(ghost: InstalledGhost, session?: OpenLibrary): void {
    if (!mayUse(ghost)) throw new LibraryError('NOT_DECLARED', '插件未装入、已停用或未声明 "library" 能力')
    if (session && open.get(ghost.key) !== session) throw new LibraryError('CANCELLED', 'Library 会话已结束')
  }

  // Nothing is awaited between the look into the map and `open.set`, so two requests at once can't
  // open two sessions on one folder.
  function sessionOf(ghost: InstalledGhost): OpenLibrary {
    requireCurrent(ghost)
    const known = open.get(ghost.key)
    if (known) return known
    const { key, revision } = ghost
    const session = createLibrarySession({
      ...{ root: rootOf(key), stagingRoot: path.join(ownerDir, 'library-staging', key), ghostKey: key },
      ...{ log, userActions, startHelper: shell.startHelper },
    })
    // The spread takes over own properties only, so the methods of a session must not sit on a
    // prototype. This new object, not `session`, is the one that `requireCurrent` compares by
    // identity.
    const opened = { ...session, revision }
    open.set(key, opened)
    return opened
  }

  function end(key: string): void {
    open.get(key)?.dispose()
    open.delete(key)
  }

  /** Never fails. */
  async function attempt<T extends object>(
    ghost: InstalledGhost,
    place: unknown,
    work: (session: OpenLibrary) => Promise<T>,
  ): Promise<LibraryAnswer<T>> {
    // `sessionOf` runs inside the `try` too, so a missing right becomes an answer just like a
    // failure of the work.
    try {
      return { ok: true, ...(await work(sessionOf(ghost))) }
    } catch (error) {
      // `place` comes from the request as it is: anything but a string counts as empty, and a long
      // one is cut to 500 characters.
      const failure = failureOf(error, typeof place === 'string' ? place.slice(0, 500) : '')
      if (failure) return failure
      log.warn('ghost library-request unexpected failure', { ghostId: ghost.key, error: errorText(error) })
      // The text of an unexpected error goes to the log, and the plug-in gets this general message
      // instead.
      return { ok: false, errorCode: 'INTERNAL', message: 'Library 操作失败(主机内部错误)' }
    }
  }

  const answer = (ghost: InstalledGhost, request: JsonRecord) =>
    attempt(ghost, request.path, async (session) => {
      const found = await session.answer(request)
      // The plug-in may have been disabled, or its session closed, while the work was awaited. Its
      // result is then withheld.
      requireCurrent(ghost, session)
      return found
    })

  async function show(ghost: InstalledGhost, { path: place, range }: GhostSiteRequest): Promise<PageFileAnswer> {
    const found = await attempt(ghost, place, async ({ vault }) => ({ opened: await vault.openFile(place) }))
    if (!found.ok) return json(found, STATUS[found.errorCode] ?? 500)
    const { handle, stat } = found.opened
    const answer = answerPart(handle, Number(stat.size), typeOf(place), range)
    // With bytes as the body, nothing reads from the handle any more. Any other body still needs
    // it open, so it isn't closed here.
    if (answer.body instanceof Uint8Array) await handle.close()
    // Comes after the other headers and so wins over them. A browser may keep a copy but has to
    // ask again before using it, since a plug-in can overwrite its files.
    return { ...answer, headers: { ...answer.headers, 'cache-control': 'no-cache' } }
  }

  /** As the app knows media: a copy in its own store. */
  async function findMedia(ghost: InstalledGhost, place: string): Promise<GhostPageMedia | undefined> {
    const mimeType = typeOf(place)
    // Judged by the file name: `image/png` gives `image`. Other kinds end here, before a file is
    // opened.
    const [kind] = mimeType.split('/')
    if (kind !== 'image' && kind !== 'video') return undefined
    const found = await attempt(ghost, place, async ({ vault }) => {
      const opened = await vault.openFile(place)
      // Closes the handle also when the read fails.
      const read = readOpenedFile({ opened, maxBytes: MAX_UPLOAD_BYTES }).finally(() => opened.handle.close())
      const { buffer } = await read
      return { ...(await media.files.keep(buffer, mimeType)), size: buffer.length }
    })
    if (!found.ok) return undefined
    const { url, path: file, size } = found
    const facts = { name: path.basename(place), ext: path.extname(file), mimeType, size }
    return { ghostKey: ghost.key, url, kind, path: file, ...facts }
  }

  async function findFile(key: string, place: string): Promise<string | null> {
    const ghost = installed.find(key)
    const found = ghost && (await attempt(ghost, place, async ({ vault }) => ({ opened: await vault.openFile(place) })))
    if (!found?.ok) return null
    // Opening was just the vault's check that a file is there; the caller gets the path, so the
    // handle must not stay open.
    await found.opened.handle.close()
    return found.opened.realPath
  }

  async function take(ghost: InstalledGhost, { path: place, body }: GhostSiteRequest): Promise<PageFileAnswer> {
    const written = await attempt(ghost, place, ({ vault, upload }) => {
      // A bad path is refused before the upload waits for its turn and before its body is asked
      // for.
      vault.checkPath(place)
      // Each is in memory as a whole.
      return uploads(ghost.key, async () => {
        const bytes = await body(MAX_UPLOAD_BYTES)
        if (!bytes) throw new LibraryError('TOO_LARGE', `内容超限(上限 ${MAX_UPLOAD_BYTES} 字节)`)
        return upload(place, bytes)
      })
    })
    return json(written, written.ok ? 200 : (STATUS[written.errorCode] ?? 500))
  }

  slots.add('library-request', ({ ghost, message }) => answer(ghost, message))
  // The same for its other pages, and files as they are.
  sites.serve(GHOST_LIBRARY_PATH, async (ghost, { path: rest, method, body }) => {
    if (rest || method !== 'POST') return null
    // A body over the limit becomes an empty text, which is no JSON object, so both cases end in
    // the same INVALID_REQUEST.
    const request = parseJsonRecord(Buffer.from((await body(MAX_REQUEST_BYTES)) ?? []).toString('utf8'))
    // The status is 200 for a refusal too: callers of this endpoint have to look at `ok`, unlike
    // those of the file addresses.
    return json(
      request
        ? await answer(ghost, request)
        : failureOf(new LibraryError('INVALID_REQUEST', '请求不是 JSON 对象或过大')),
    )
  })
  const serveFile: GhostSiteHandler = async (ghost, request) => {
    if (request.method === 'PUT') return take(ghost, request)
    return request.method === 'GET' || request.method === 'HEAD' ? show(ghost, request) : null
  }
  sites.serve(GHOST_LIBRARY_FILES, serveFile, findMedia)
  const stopFollowing = installed.onChanged(() => {
    for (const [key, { revision }] of open) {
      // A `Map` allows entries to be deleted while it is walked, so `end` may be called right
      // here.
      const ghost = installed.find(key)
      if (!ghost || ghost.revision !== revision || !mayUse(ghost)) end(key)
    }
  })

  return {
    findFile,
    async describeForAgent(text, { ghostKey, sessionId }) {
      const assets = findLibraryAssets(text)
      // Checked before `letAgentRead`, so a text without such names grants the agent nothing.
      if (!assets.length || installed.find(ghostKey)?.manifest.library !== true) return ''
      const root = rootOf(ghostKey)
      // Nothing beside the pictures: databases and notes are the plug-in's own.
      const isAllowed = await letAgentRead(sessionId, path.join(root, 'assets'))
      // Without the grant the root is withheld, and the text for the agent doesn't name the
      // folder.
      return libraryNativeReadContext(isAllowed ? root : null, assets)
    },
    close: end,
    dispose() {
      stopFollowing()
      for (const key of [...open.keys()]) end(key)
    },
  }
}

/**
 * Codes that aren't listed, such as LIBRARY_UNAVAILABLE, become 500 at the callers.
 */
const STATUS: Readonly<Partial<Record<LibraryFailure['errorCode'], number>>> = {
  ...{ NOT_FOUND: 404, PATH_INVALID: 400, TOO_LARGE: 413, NOT_DECLARED: 403, ALREADY_EXISTS: 409, DISK_FULL: 507 },
}

const json = (value: unknown, status = 200): PageFileAnswer => ({
  ...{ status, headers: { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' } },
  body: Buffer.from(JSON.stringify(value)),
})

/**
 * Tests the end of the name in either case: `a.PNG` passes, `a.png.html` doesn't.
 */
const SHOWN = /\.(?:png|jpe?g|gif|webp|svg|mp4|webm|mov|mp3|wav|ogg|m4a|pdf|json|txt)$/i

/** What others have written there never becomes a page or a script of the plug-in. */
const typeOf = (file: string) => (SHOWN.test(file) ? contentTypeOf(file) : 'application/octet-stream')
