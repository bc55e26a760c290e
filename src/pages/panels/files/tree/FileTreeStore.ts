/*
 * Holds the folder listings of one working directory as an immutable snapshot and keeps them in
 * step with the disk. The first attached view starts following and reads the open folders; the
 * last one to leave stops the following and the retry timer. Change reports are gathered by
 * #onChanged, and #flush turns them into #list calls for folders already known. Every read goes
 * through #list, which allows one at a time per folder, and #read puts the outcome into the
 * snapshot, be it entries, a closed folder or a load error for the root.
 */
import type { FileAt, FolderChanges, FolderEntry, TreeOptions } from '@marnu/maker-shared/channels'
import { Store } from '../../../ui/Store'

export type TreeLoadError = 'device-too-old' | 'load-failed'

export interface TreeSnapshot {
  /** The folders that were read, by their paths; the working directory itself is "". */
  readonly entries: ReadonlyMap<string, readonly FolderEntry[]>
  readonly expanded: ReadonlySet<string>
  readonly loadingPaths: ReadonlySet<string>
  /** Folders that can't be read: closed to the user, or links that lead out of the project. */
  readonly closedPaths: ReadonlySet<string>
  readonly initialLoading: boolean
  readonly loadError: TreeLoadError | null
}

export interface TreePlace extends TreeOptions {
  readonly workdir: string
  readonly remoteHostId: string | null
  /** The linked device that has the files; null for this computer. */
  readonly deviceId: string | null
}

export interface TreeBackend {
  listDir(folder: FileAt & TreeOptions): Promise<readonly FolderEntry[]>
  /** Tells what changes below a working directory until the answer is called. */
  follow(place: TreePlace, onChanged: (folders: FolderChanges['folders']) => void): () => void
  readonly expandedFolders: {
    read(workdir: string): readonly string[]
    keep(workdir: string, folders: readonly string[]): void
  }
  isDeviceTooOld(failure: unknown): boolean
  warn(...values: readonly unknown[]): void
}

interface Listing {
  readonly done: Promise<void>
  /**
   * Set by a caller that comes while the folder is being read; cleared right before each read
   * begins.
   */
  isWantedAgain: boolean
}

/** A change on disk seldom comes alone. */
const FLUSH_MS = 150
/** Nobody tells when a working directory that was missing is back. */
const LOOK_AGAIN_MS = 3000

const empty: TreeSnapshot = {
  entries: new Map(),
  expanded: new Set(['']),
  loadingPaths: new Set(),
  closedPaths: new Set(),
  initialLoading: true,
  loadError: null,
}

/** The tree of one working directory, shared by all views of it. It is read and followed while a view is attached. */
export class FileTreeStore extends Store<TreeSnapshot> {
  readonly #place: TreePlace
  readonly #backend: TreeBackend
  /**
   * The number of the latest read per folder; #read drops an answer whose number has been
   * overtaken.
   */
  readonly #tokens = new Map<string, number>()
  readonly #running = new Map<string, Listing>()
  /**
   * Folders reported since the last flush. Once it is 'all', single folders add nothing until the
   * flush resets it.
   */
  #changed: Set<string> | 'all' = new Set()
  #flushTimer: ReturnType<typeof setTimeout> | undefined
  #lookAgainTimer: ReturnType<typeof setTimeout> | undefined
  #stopFollowing: (() => void) | undefined
  #views = 0

  constructor(place: TreePlace, backend: TreeBackend) {
    super(empty)
    this.#place = place
    this.#backend = backend
  }

  readonly attach = (): (() => void) => {
    if (this.#views++ === 0) this.#start()
    let isAttached = true
    return () => {
      // Calling the same detach twice must not count twice, or #views would reach zero while
      // another view is still attached.
      if (!isAttached) return
      isAttached = false
      if (--this.#views === 0) this.#stop()
    }
  }

  readonly toggleFolder = (relPath: string): void => {
    const expanded = new Set(this.getSnapshot().expanded)
    // Set.delete answers whether the path was there, so an open folder closes here and a closed
    // one is added. Only a folder without entries is read below; one read before shows what is
    // known.
    if (!expanded.delete(relPath)) expanded.add(relPath)
    this.#keepExpanded(expanded)
    if (expanded.has(relPath) && !this.getSnapshot().entries.has(relPath)) void this.#list(relPath)
  }

  readonly collapseAll = (): void => this.#keepExpanded(new Set(['']))

  readonly refresh = async (): Promise<void> => {
    // The root is named explicitly because entries lacks it when its first read failed; a refresh
    // must still try it.
    await Promise.all([...new Set(['', ...this.getSnapshot().entries.keys()])].map((relPath) => this.#list(relPath)))
  }

  /** Opens the folders above an entry, so that its row is there. */
  readonly expandToPath = async (relPath: string): Promise<void> => {
    const parts = relPath.split('/')
    if (parts.length < 2) return
    // For "src/app/main.c" the parts are src, app and main.c, which gives the ancestors "src" and
    // "src/app". An entry directly in the root has none, hence the early return.
    const ancestors = parts.slice(1).map((_, index) => parts.slice(0, index + 1).join('/'))
    this.#keepExpanded(new Set([...this.getSnapshot().expanded, ...ancestors]))
    await Promise.all(ancestors.filter((folder) => !this.getSnapshot().entries.has(folder)).map((f) => this.#list(f)))
  }

  #start() {
    const { workdir } = this.#place
    const expanded = new Set(['', ...this.#backend.expandedFolders.read(workdir)])
    this.#change({ expanded, initialLoading: true })
    // Following begins before the first reads, so a change that arrives during them is not lost:
    // #flush also looks at the folders still being read.
    this.#stopFollowing = this.#backend.follow(this.#place, this.#onChanged)
    void Promise.all([...expanded].map((relPath) => this.#list(relPath))).then(() =>
      this.#change({ initialLoading: false }),
    )
  }

  #stop() {
    clearTimeout(this.#lookAgainTimer)
    this.#stopFollowing?.()
    this.#stopFollowing = undefined
  }

  #keepExpanded(expanded: ReadonlySet<string>) {
    // The root is always open, so its "" is left out of what is kept; #start adds it again.
    this.#backend.expandedFolders.keep(this.#place.workdir, [...expanded].filter(Boolean))
    this.#change({ expanded })
  }

  readonly #onChanged = (folders: FolderChanges['folders']) => {
    if (!folders) this.#changed = 'all'
    else if (this.#changed !== 'all') for (const folder of folders) this.#changed.add(folder)
    // The first report starts the timer and later ones don't push it back, so a steady stream of
    // changes can't delay the flush beyond FLUSH_MS.
    this.#flushTimer ??= setTimeout(this.#flush, FLUSH_MS)
  }

  readonly #flush = () => {
    this.#flushTimer = undefined
    const changed = this.#changed
    this.#changed = new Set()
    if (!this.#views) return
    // A folder in its first read has no entries yet, so the running ones are added; otherwise a
    // change during that read would go unnoticed. Folders that nobody has opened are skipped.
    for (const folder of new Set([...this.getSnapshot().entries.keys(), ...this.#running.keys()])) {
      if (changed === 'all' || changed.has(folder) || (this.#place.docMode && showsOneOf(folder, changed))) {
        void this.#list(folder)
      }
    }
  }

  /** One listing of a folder at a time; who asks meanwhile gets one more after it. */
  #list(relPath: string): Promise<void> {
    const running = this.#running.get(relPath)
    if (running) {
      running.isWantedAgain = true
      return running.done
    }
    const run = async () => {
      const listing = () => this.#running.get(relPath)
      do {
        const current = listing()
        // Cleared before the read, as whoever asked up to now is served by it. Whoever asks during
        // the read sets it again and causes another round, and done resolves only after the last
        // round.
        if (current) current.isWantedAgain = false
        await this.#read(relPath)
      } while (listing()?.isWantedAgain)
      this.#running.delete(relPath)
      this.#change({ loadingPaths: without(this.getSnapshot().loadingPaths, relPath) })
    }
    this.#change({ loadingPaths: new Set([...this.getSnapshot().loadingPaths, relPath]) })
    // Starting one microtask later lets #running hold the folder before run looks it up, and calls
    // made in the same turn share this first read.
    const done = Promise.resolve().then(run)
    this.#running.set(relPath, { done, isWantedAgain: false })
    return done
  }

  async #read(relPath: string): Promise<void> {
    const { deviceId: _, ...place } = this.#place
    const token = (this.#tokens.get(relPath) ?? 0) + 1
    this.#tokens.set(relPath, token)
    try {
      const listing = await this.#backend.listDir({ ...place, relPath })
      if (this.#tokens.get(relPath) !== token) return
      const { entries, closedPaths, loadError } = this.getSnapshot()
      const isSame = isSameListing(entries.get(relPath), listing)
      // An unchanged listing leaves entries as the same Map, so those who compare by identity see
      // no change. With an error or a closed mark to clear it has to go on.
      if (isSame && !loadError && !closedPaths.has(relPath)) return
      if (!relPath && loadError) this.#onBack()
      this.#change({
        loadError: null,
        closedPaths: without(closedPaths, relPath),
        entries: isSame ? entries : new Map([...entries, [relPath, listing]]),
      })
    } catch (failure) {
      if (this.#tokens.get(relPath) !== token) return
      // A missing root is retried every few seconds; only the first failure in a row is logged.
      const isKnown = !relPath && this.getSnapshot().loadError !== null
      if (!isKnown) this.#backend.warn(`listDir failed for ${relPath}`, failure)
      if (!relPath) {
        // The root's old entries stay in the snapshot beside the error, unlike those of a
        // subfolder, which are dropped below.
        this.#change({ loadError: this.#backend.isDeviceTooOld(failure) ? 'device-too-old' : 'load-failed' })
        this.#lookAgainLater()
        return
      }
      // Without entries the folder is no longer read by refresh or #flush, but opening it again
      // tries anew, and a success takes it off closedPaths.
      const { entries, closedPaths } = this.getSnapshot()
      this.#change({
        entries: new Map([...entries].filter(([folder]) => folder !== relPath)),
        closedPaths: new Set([...closedPaths, relPath]),
      })
    }
  }

  /** Another computer is only asked again when the user wants it. */
  #lookAgainLater() {
    const { remoteHostId, deviceId } = this.#place
    // Each failure replaces the pending timer, so at most one retry waits. A retry that fails
    // comes back here and arms the next.
    clearTimeout(this.#lookAgainTimer)
    if (!this.#views || remoteHostId !== null || deviceId !== null) return
    this.#lookAgainTimer = setTimeout(() => void this.#list(''), LOOK_AGAIN_MS)
  }

  /** What was followed is gone with the folder that was there before. */
  #onBack() {
    if (!this.#views) return
    this.#stopFollowing?.()
    this.#stopFollowing = this.#backend.follow(this.#place, this.#onChanged)
    // The root has just been read. The other open folders may have failed while it was gone, so
    // they are read again.
    for (const folder of this.getSnapshot().expanded) if (folder) void this.#list(folder)
  }

  #change(change: Partial<TreeSnapshot>) {
    this.replace({ ...this.getSnapshot(), ...change })
  }
}

const without = (paths: ReadonlySet<string>, relPath: string): ReadonlySet<string> =>
  paths.has(relPath) ? new Set([...paths].filter((other) => other !== relPath)) : paths

/** Whether a folder of documents comes and goes with what has changed below it. */
const showsOneOf = (folder: string, changed: ReadonlySet<string>) =>
  [...changed].some((other) => !folder || other.startsWith(`${folder}/`))

function isSameListing(known: readonly FolderEntry[] | undefined, listing: readonly FolderEntry[]): boolean {
  // Order counts: the same entries in another order are a new listing. A folder that was never
  // read has no length to match and so is never the same.
  return (
    known?.length === listing.length &&
    known.every(({ relPath, type }, index) => relPath === listing[index]?.relPath && type === listing[index]?.type)
  )
}
