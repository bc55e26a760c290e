/*
 * Runs one site for each enabled plug-in and answers the requests that arrive there. When the
 * installed plug-ins change, sites are closed, forgotten and opened to match, and `open` keeps the
 * current one by plug-in key. A request goes through the registered prefix handlers in the order
 * of their registration, and then to the files of the package. Clicks on media and on links to
 * elsewhere share one time limit per plug-in before they reach the callbacks of the app. The
 * built-in handlers are registered before the first sites open, so that no early request misses
 * them.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import {
  GHOST_GALLERY_PATH,
  GHOST_LINK_PATH,
  GHOST_LOGIC_PATH,
  GHOST_SCRIPT_PATH,
  GHOST_VALUES_PATH,
} from '@marnu/maker-shared/ghosts/pageMessages'
import { type Blob, blobUrl, MEDIA_TYPES, parseBlobUrl, SERVED_MEDIA_PREFIX } from '@marnu/maker-shared/mediaAddress'
import { parseJson } from '@marnu/maker-shared/records'
import { decodePath } from '../../../shell/answers'
import type { PageFileAnswer, Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import type { MediaStore } from '../../media'
import type {
  FindGhostMedia,
  GhostPageMedia,
  GhostSiteHandler,
  GhostSiteRequest,
  GhostSites,
  InstalledGhost,
  InstalledGhosts,
} from '../types'
import { CLICK_EVERY_MS, MAX_VALUES_BYTES } from './limits'
import { createGhostMedia } from './media'
import { servePackageFile } from './packageFiles'
import { createGhostValues, type GhostValues, GhostValuesError, parseGhostValues } from './values'

export type { GhostValues } from './values'

const PREVIEW_PREFIX = '/preview/'

export interface GhostSitesOptions {
  readonly shell: Pick<Shell, 'sites' | 'paths'>
  readonly installed: Pick<InstalledGhosts, 'list' | 'find' | 'onChanged'>
  readonly owner: Pick<OwnerWork, 'db'>
  /** The folder of what belongs to the owner. */
  readonly ownerDir: string
  readonly media: Pick<MediaStore, 'serve'> & { readonly files: Pick<MediaStore['files'], 'pathOf'> }
  /** The user has clicked a picture or film that he wants to see large. */
  readonly showMedia: (media: GhostPageMedia) => void
  /** The user has clicked a link to another site. Nothing has asked him yet whether he trusts it. */
  readonly openLink: (ghost: InstalledGhost, url: string) => void
  readonly log: Logger
  readonly now?: () => number
}

export interface ManagedGhostSites extends GhostSites {
  readonly values: GhostValues
  dispose(): void
}

interface OpenSite {
  readonly ghost: InstalledGhost
  readonly name: string
  readonly origin: string
}

/** Opens a site for each plug-in that is enabled, as long as it is. */
export function createGhostSites(options: GhostSitesOptions): ManagedGhostSites {
  const { shell, installed, owner, ownerDir, media: store, showMedia, openLink, log, now = Date.now } = options
  const values = createGhostValues(ownerDir)
  const media = createGhostMedia(owner, store.files)
  const script = path.join(shell.paths.app, 'dist/bridge/ghostPage.js')
  const handlers = new Map<string, GhostSiteHandler>()
  // Only prefixes whose addresses can stand for stored media have one. `mediaAt` reads these,
  // while requests go by `handlers`.
  const finders = new Map<string, FindGhostMedia>()
  /** By the keys of their plug-ins. */
  const open = new Map<string, OpenSite>()
  // When a click last led out of the page, by plug-in key. Pictures and links count together, and
  // a new revision doesn't reset it.
  const ledAt = new Map<string, number>()
  const namesFile = path.join(ownerDir, 'ghost-sites.json')

  // A new revision gives a new name, and so a new site. The form, `ghost-` and 40 hex digits, has
  // to stay in step with the check in `forgetAllBut`, or old names would be skipped there.
  const nameOf = ({ key, revision }: InstalledGhost) =>
    `ghost-${createHash('sha256')
      .update(JSON.stringify([ownerDir, key, revision]))
      .digest('hex')
      .slice(0, 40)}`

  // After an update the old name is missing from `enabled`, so its site closes and the key is free
  // for the new one. A plug-in that is merely disabled is still in `names`: its site closes but
  // isn't forgotten.
  function followInstalled(): void {
    const ghosts = installed.list()
    const names = new Set(ghosts.map(nameOf))
    const enabled = new Map(ghosts.filter((ghost) => ghost.enabled).map((ghost) => [nameOf(ghost), ghost]))
    for (const [key, { name }] of open) {
      if (enabled.has(name)) continue
      shell.sites.close(name)
      open.delete(key)
    }
    // Comes before the new sites open, so that their names are on disk by then and a later start
    // can forget them even after a crash.
    forgetAllBut(names)
    for (const [name, ghost] of enabled) {
      // A site that is already open keeps its origin. Its entry is set anew all the same, so that
      // handlers get the current record of the plug-in.
      const origin =
        open.get(ghost.key)?.origin ?? shell.sites.open(name, (request) => answer(ghost.key, name, request))
      open.set(ghost.key, { ghost, name, origin })
    }
  }

  /** Also what an earlier start of the app has left. */
  function forgetAllBut(names: ReadonlySet<string>): void {
    const text = readAtomicFileSync(namesFile) ?? '[]'
    const known = parseJson(text)
    const isName = (name: unknown): name is string => typeof name === 'string' && /^ghost-[\da-f]{40}$/.test(name)
    // Forgetting comes before the list is replaced: if it fails halfway, the old list still has
    // the names and the next run tries them again.
    for (const name of Array.isArray(known) ? known.filter(isName) : []) if (!names.has(name)) shell.sites.forget(name)
    const next = JSON.stringify([...names])
    if (next !== text) atomicWriteFileSync(namesFile, next)
  }

  async function answer(key: string, name: string, request: GhostSiteRequest): Promise<PageFileAnswer | null> {
    const site = open.get(key)
    // A request may still come in for a site that an update has replaced. The key alone would lead
    // it to the files of the new version.
    if (site?.name !== name) return null
    try {
      for (const [prefix, handler] of handlers) {
        if (!request.path.startsWith(prefix)) continue
        // The handler sees only what follows its prefix: `/media/x.png` below `/media/` becomes
        // `x.png`. Null passes the request on, so a package can have files of its own below the
        // same prefix.
        const found = await handler(site.ghost, { ...request, path: request.path.slice(prefix.length) })
        if (found) return found
      }
      return request.method === 'GET' || request.method === 'HEAD'
        ? await servePackageFile(site.ghost.dir, request.path)
        : answerJson({ ok: false, errorCode: 'NOT_FOUND', message: 'nothing here takes this request' }, 405)
    } catch (error) {
      log.warn('a request of a plug-in failed', { ghost: key, error: errorText(error) })
      return answerJson({ ok: false, errorCode: 'INTERNAL', message: 'the request failed' }, 500)
    }
  }

  function serve(prefix: string, handler: GhostSiteHandler, find?: FindGhostMedia): void {
    if (handlers.has(prefix)) throw new Error(`two handlers for ${prefix}`)
    handlers.set(prefix, handler)
    if (find) finders.set(prefix, find)
  }
  /** One path, and nothing below it. */
  const serveExactly = (place: string, handler: GhostSiteHandler) =>
    serve(place, async (ghost, request) => (request.path ? null : handler(ghost, request)))

  // Undefined for a name that doesn't parse, for anything but images and films, for media that the
  // plug-in may not show, and for a file that is gone.
  async function findMedia(ghost: InstalledGhost, blob: Blob | undefined): Promise<GhostPageMedia | undefined> {
    const mimeType = blob && MEDIA_TYPES[blob.ext]
    const [kind] = mimeType?.split('/') ?? []
    if (!blob || !mimeType || (kind !== 'image' && kind !== 'video')) return undefined
    if (!(await media.mayShow(ghost.key, blob.hash))) return undefined
    const size = await media.sizeOf(blob)
    if (size === undefined) return undefined
    const name = `${ghost.manifest.id}-${blob.hash.slice(0, 8)}${blob.ext}`
    const facts = { ...{ name, mimeType, size, kind }, ext: blob.ext, path: store.files.pathOf(blob) } as const
    return { ghostKey: ghost.key, url: blobUrl(blob), ...facts }
  }

  serveExactly(GHOST_SCRIPT_PATH, async () => file(await readFile(script), 'text/javascript; charset=utf-8'))
  serveExactly(GHOST_LOGIC_PATH, async () =>
    file(Buffer.from(`<!doctype html><script src="${GHOST_SCRIPT_PATH}"></script>`), 'text/html; charset=utf-8'),
  )
  serveExactly(GHOST_VALUES_PATH, async (ghost, { method, body }) => {
    if (method === 'GET') return answerJson(await values.read(ghost.key))
    try {
      // A body over the limit comes as null, which the parser turns into `TOO_LARGE` and so into
      // 413. Content that isn't an object is noticed when `write` serializes it, and ends as 400.
      const given = parseGhostValues(await body(MAX_VALUES_BYTES))
      // It may have been removed while it was still speaking.
      if (open.get(ghost.key)?.ghost.revision !== ghost.revision) return null
      await values.write(ghost.key, given)
      return answerJson({ ok: true })
    } catch (error) {
      // Anything else, such as a failed write to the disk, goes on to `answer` and becomes a 500.
      if (!(error instanceof GhostValuesError)) throw error
      const status = error.code === 'TOO_LARGE' ? 413 : 400
      return answerJson({ ok: false, errorCode: error.code, message: error.message }, status)
    }
  })
  serveExactly(GHOST_GALLERY_PATH, async ({ key }) => {
    const entries = await media.gallery(key).catch((error) => {
      log.warn('ghost gallery list unavailable', { ghost: key, error: errorText(error) })
      return []
    })
    const origin = open.get(key)?.origin ?? ''
    return answerJson(
      entries.map(({ hash, ext, label }) => ({ src: `${origin}${SERVED_MEDIA_PREFIX}${hash}${ext}`, caption: label })),
    )
  })
  const findStored: FindGhostMedia = (ghost, name) =>
    findMedia(ghost, parseBlobUrl(`marnu-media://blobs/${name}`) ?? undefined)
  const serveStored: GhostSiteHandler = async ({ key }, request) => {
    const blob = parseBlobUrl(`marnu-media://blobs/${request.path}`)
    // Media of another plug-in gets the same null as an unknown name, so the page can't tell the
    // two apart.
    if (!blob || !(await media.mayShow(key, blob.hash))) return null
    return store.serve({ ...request, path: `blobs/${request.path}`, query: new URLSearchParams() })
  }
  serve(SERVED_MEDIA_PREFIX, serveStored, findStored)
  /** For what a click leads to outside of the page: the page can repeat the click as long as it counts. */
  function isTooSoon({ key }: InstalledGhost): boolean {
    // With nothing noted yet the difference is infinite, so a first click passes. After one at
    // 5000, a click at 5999 is too soon and one at 6000 counts.
    return now() - (ledAt.get(key) ?? Number.NEGATIVE_INFINITY) < CLICK_EVERY_MS
  }
  const showLarge: GhostSiteHandler = async (ghost, { path: name, isClick }) => {
    const blob = parseBlobUrl(`marnu-media://blobs/${name}`)
    if (!blob) return null
    const isRepeated = isTooSoon(ghost)
    // The time is noted only when something is shown, so a rejected click doesn't use up the
    // interval.
    const found = isClick && !isRepeated ? await findMedia(ghost, blob) : undefined
    if (found) {
      ledAt.set(ghost.key, now())
      showMedia(found)
    } else {
      const reason = !isClick ? 'not-focused' : isRepeated ? 'rate-limited' : 'not-owned'
      log.debug('ghost preview rejected', { ghost: ghost.key, reason })
    }
    return STAY
  }
  serve(PREVIEW_PREFIX, showLarge, findStored)
  serveExactly(GHOST_LINK_PATH, async (ghost, { query, isClick }) => {
    // `URL.parse` gives null for a malformed address instead of throwing. Only http and https pass
    // below, so that schemes such as `file:` don't reach `openLink`.
    const url = URL.parse(query.get('url') ?? '')
    if (isClick && !isTooSoon(ghost) && url && /^https?:$/.test(url.protocol)) {
      ledAt.set(ghost.key, now())
      openLink(ghost, url.href)
    }
    return STAY
  })

  const stopFollowing = installed.onChanged(followInstalled)
  followInstalled()

  return {
    values,
    serve,
    originOf: (key) => open.get(key)?.origin,
    // Leads an address on an open site back to the file behind it. One with a query or a fragment
    // finds nothing, and the rest of the path goes to the first finder whose prefix fits.
    async mediaAt(address) {
      const url = URL.parse(address)
      const site = [...open.values()].find(({ origin }) => origin === url?.origin)
      if (!site || !url || url.search || url.hash) return undefined
      const place = decodePath(url.pathname)
      const found = [...finders].find(([prefix]) => place?.startsWith(prefix))
      return place && found ? found[1](site.ghost, place.slice(found[0].length)) : undefined
    },
    dispose() {
      // Unsubscribes first, so that no change opens a site again. The sites are closed but not
      // forgotten, since their names have to stay valid for the next start.
      stopFollowing()
      for (const { name } of open.values()) shell.sites.close(name)
      open.clear()
    },
  }
}

/** The page that the click has left stays where it is. */
const STAY: PageFileAnswer = { status: 204, headers: {}, body: new Uint8Array() }

/**
 * `no-cache` lets the browser keep a copy but makes it ask again before it uses it.
 */
const file = (body: Uint8Array, type: string): PageFileAnswer => ({
  ...{ headers: { 'content-type': type, 'cache-control': 'no-cache' }, body },
})

const answerJson = (value: unknown, status = 200): PageFileAnswer => ({
  ...file(Buffer.from(JSON.stringify(value)), 'application/json; charset=utf-8'),
  status,
})
