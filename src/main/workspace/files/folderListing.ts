import type { Dirent } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FileKind, FolderEntry, TreeOptions } from '@marnu/maker-shared/channels'
import { assertInsideWorkdir, type Confinement } from './confinement'
import type { createIgnoreMatchers, IgnoreMatcher } from './ignoreMatcher'

const DOCUMENT = /\.(?:md|mdx|markdown|txt|rst|adoc|rtf|pdf|docx?|pptx?|xlsx?|od[tsp]|csv|epub|html?)$/i
/** Between so many entries of a large folder others get their turn. */
const AT_ONCE = 1000

/** What a tree shows of one folder: folders first, by name. */
export function createFolderLister(
  { realPathOf }: Confinement,
  { loadIgnoreMatcher }: ReturnType<typeof createIgnoreMatchers>,
) {
  return async (workdir: string, relPath: string, options: TreeOptions): Promise<readonly FolderEntry[]> => {
    const inside = assertInsideWorkdir(workdir, relPath)
    const folder = await realPathOf(workdir, relPath)
    const { hideMetaFiles, hideIgnored: honorVcsIgnore, docMode } = options
    const matcher = await loadIgnoreMatcher(workdir, { hideMetaFiles, honorVcsIgnore })
    const entries = await fs.readdir(folder, { withFileTypes: true })
    const shown: FolderEntry[] = []
    const reads = new DirectoryReads()
    for (let start = 0; start < entries.length; start += AT_ONCE) {
      if (start) await nextTurn()
      const found = entries.slice(start, start + AT_ONCE).map((entry) => describe(entry, folder, inside))
      const part: FolderEntry[] = []
      for (const pending of found) {
        const entry = pending instanceof Promise ? await pending : pending
        if (!entry || matcher.ignores(entry.relPath, entry.type === 'directory')) continue
        if (docMode && !(await isForDocMode(entry, workdir, matcher, reads))) continue
        part.push({ relPath: entry.relPath, type: entry.type })
      }
      // Parts in order are put in order together in a fraction of the time.
      shown.push(...sortEntries(part))
    }
    return sortEntries(shown)
  }
}

interface FoundEntry extends FolderEntry {
  readonly isLink?: true
}

/** Only of a link it has to be found out what it is. */
function describe(entry: Dirent, folder: string, inside: string): FoundEntry | null | Promise<FoundEntry> {
  // Paths are told with slashes, so this one would mean another file.
  if (path.sep === '/' && entry.name.includes('\\')) return null
  const relPath = inside ? `${inside}/${entry.name}` : entry.name
  if (entry.isDirectory()) return { relPath, type: 'directory' }
  if (entry.isFile()) return { relPath, type: 'file' }
  if (!entry.isSymbolicLink()) return null
  const kindOf = (isDirectory: boolean): FileKind => (isDirectory ? 'directory' : 'file')
  return fs.stat(path.join(folder, entry.name)).then(
    (target) => ({ relPath, type: kindOf(target.isDirectory()), isLink: true }),
    () => ({ relPath, type: 'file', isLink: true }),
  )
}

const byName = new Intl.Collator(undefined, { numeric: true })
const nameOf = ({ relPath }: FolderEntry) => relPath.slice(relPath.lastIndexOf('/') + 1)

function sortEntries(entries: readonly FolderEntry[]): readonly FolderEntry[] {
  const named = entries.map((entry) => ({ entry, name: nameOf(entry) }))
  named.sort(
    (a, b) =>
      Number(b.entry.type === 'directory') - Number(a.entry.type === 'directory') || byName.compare(a.name, b.name),
  )
  return named.map(({ entry }) => entry)
}

function isForDocMode(entry: FoundEntry, workdir: string, matcher: IgnoreMatcher, reads: DirectoryReads) {
  if (entry.type === 'file') return DOCUMENT.test(entry.relPath)
  // A link may lead anywhere, so no documents are looked for behind it.
  return !entry.isLink && hasDocDescendantInner(workdir, entry.relPath, matcher, { found: false }, reads)
}

/** Whether a folder holds a document at any depth. The first one ends all branches of the search. */
export async function hasDocDescendantInner(
  workdir: string,
  relPath: string,
  matcher: IgnoreMatcher,
  search: { found: boolean },
  reads = new DirectoryReads(),
): Promise<boolean> {
  if (search.found) return true
  const folders: string[] = []
  for (const entry of await reads.read(path.join(workdir, relPath))) {
    const inside = `${relPath}/${entry.name}`
    if (entry.isSymbolicLink() || matcher.ignores(inside, entry.isDirectory())) continue
    if (entry.isDirectory()) folders.push(inside)
    else if (DOCUMENT.test(entry.name)) search.found = true
    if (search.found) return true
  }
  await Promise.all(folders.map((folder) => hasDocDescendantInner(workdir, folder, matcher, search, reads)))
  return search.found
}

/** Reads of the same folder at the same time are one. */
class DirectoryReads {
  readonly #running = new Map<string, Promise<readonly Dirent[]>>()

  read(folder: string): Promise<readonly Dirent[]> {
    const running = this.#running.get(folder)
    if (running) return running
    const started = fs
      .readdir(folder, { withFileTypes: true })
      .catch(() => []) // what can't be read shows nothing
      .finally(() => this.#running.delete(folder))
    this.#running.set(folder, started)
    return started
  }
}
