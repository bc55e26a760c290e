import fs from 'node:fs/promises'
import path from 'node:path'
import { isFolder, isWithin } from '@marnu/host-files/places'
import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { isEndless, namedResources, RESOURCE_KINDS, type ResourceKind, readManifest } from './packageManifest'
import type { PackageSource } from './packageSources'
import { UnfitTreeError } from './packageTree'

const MAX_ENTRIES = 20_000
const SCRIPT = /\.(?:ts|js)$/
/** What a folder is loaded by, the first that is there. */
const INDEXES = ['js', 'mjs', 'cjs', 'ts', 'tsx'].map((ending) => `index.${ending}`)

/** What pi takes from a package, as whole paths. */
export interface PackageResources {
  readonly extensions: readonly string[]
  /** Named as extensions, and not there. */
  readonly missing: readonly string[]
  readonly skills: readonly string[]
  readonly prompts: readonly string[]
  /** The folder itself is the only extension. */
  readonly isBare: boolean
}

/** Finds them by pi's own rules for folders and manifests. A package can name what lies in others that came with it. */
export async function findResources(place: string, kind: PackageSource['kind']): Promise<PackageResources> {
  const manifest = await readManifest(place)
  const named = namedResources(manifest)
  if (named && Object.values(named).flat().some(isEndless)) throw new UnfitTreeError('a pattern would take too long')
  const tree = new PackageFolders(kind === 'npm' ? path.dirname(modulesFolder(place, kind)) : place)
  const startsOf = async (kind: ResourceKind) =>
    named ? collect(named[kind] ?? [], (entry) => tree.expand(place, entry)) : [path.join(place, kind)]

  const starts = await startsOf('extensions')
  const found = await Promise.all(starts.map((start) => tree.extensionsAt(start)))
  const isBare = !named && !(await existing(RESOURCE_KINDS.map((kind) => path.join(place, kind)))).length
  const extensions = isBare ? await indexOf(place, manifest) : found.flat()
  return {
    extensions: unique(extensions).filter((file) => tree.holds(file)),
    missing: named ? starts.filter((_, index) => !found[index]?.length) : [],
    skills: unique(await collect(await startsOf('skills'), (start) => tree.skillsAt(start))),
    prompts: unique(await collect(await startsOf('prompts'), (start) => tree.promptsAt(start))),
    isBare,
  }
}

/** Where npm has put what belongs to the package: below one from git, around one of its own. */
export function modulesFolder(place: string, kind: 'npm' | 'git'): string {
  if (kind === 'git') return path.join(place, 'node_modules')
  const parent = path.dirname(place)
  return path.basename(parent) === 'node_modules' ? parent : path.dirname(parent)
}

interface Entry {
  readonly file: string
  readonly isFolder: boolean
}

/** Looks into the folders of one package, and not into endlessly many. */
class PackageFolders {
  readonly #root: string
  #count = 0

  constructor(root: string) {
    this.#root = root
  }

  /** What leads out of it is none of the package, and what git keeps for itself is compared by nobody. */
  holds(file: string): boolean {
    return isWithin(this.#root, file) && !path.relative(this.#root, file).split(path.sep).includes('.git')
  }

  /** Hidden files and what npm has put there are no part of a folder. */
  async #look(folder: string): Promise<readonly Entry[]> {
    const entries = await fs.readdir(folder, { withFileTypes: true }).catch(() => [])
    this.#count += entries.length
    if (this.#count > MAX_ENTRIES) throw new UnfitTreeError('the package has too many files')
    const visible = entries.filter(({ name }) => !name.startsWith('.') && name !== 'node_modules')
    const inOrder = visible.sort((a, b) => (a.name < b.name ? -1 : 1))
    return collect(inOrder, async (entry) => {
      const file = path.join(folder, entry.name)
      return [{ file, isFolder: entry.isSymbolicLink() ? await isFolder(file) : entry.isDirectory() }]
    })
  }

  async #allBelow(folder: string): Promise<readonly Entry[]> {
    const entries = await this.#look(folder)
    return collect(entries, async (entry) => [entry, ...(entry.isFolder ? await this.#allBelow(entry.file) : [])])
  }

  /** The places that an entry of the manifest names. */
  async expand(place: string, entry: string): Promise<readonly string[]> {
    if (/^[!+-]/.test(entry)) return [] // It only leaves something out.
    if (!/[*?]/.test(entry)) return [path.resolve(place, entry)].filter((file) => this.holds(file))
    const pattern = path.posix.normalize(entry)
    const [fixed = ''] = /^(?:[^*?{[(/]*\/)*/.exec(pattern) ?? []
    const start = path.resolve(place, fixed)
    const below = this.holds(start) ? await this.#allBelow(start) : []
    return below.map(({ file }) => file).filter((file) => path.matchesGlob(path.relative(place, file), pattern))
  }

  /** A file is one. A folder is one, or holds some: scripts, and folders that are one. */
  async extensionsAt(start: string): Promise<readonly string[]> {
    if (!(await isFolder(start))) return existing([start])
    const own = await extensionOf(start)
    if (own.length) return own
    return collect(await this.#look(start), async ({ file, isFolder }) =>
      isFolder ? extensionOf(file) : SCRIPT.test(file) ? [file] : [],
    )
  }

  async skillsAt(start: string, isInside = false): Promise<readonly string[]> {
    if (!(await isFolder(start))) return existing([start])
    const entries = await this.#look(start)
    const skill = entries.find(({ file }) => path.basename(file) === 'SKILL.md')
    if (skill) return [skill.file]
    return collect(entries, async ({ file, isFolder }) =>
      isFolder ? this.skillsAt(file, true) : !isInside && file.endsWith('.md') ? [file] : [],
    )
  }

  async promptsAt(start: string): Promise<readonly string[]> {
    if (!(await isFolder(start))) return existing([start])
    return (await this.#allBelow(start)).map(({ file }) => file).filter((file) => file.endsWith('.md'))
  }
}

/** A folder that is one extension names its scripts itself, or has an index. */
async function extensionOf(folder: string): Promise<readonly string[]> {
  const { extensions = [] } = namedResources(await readManifest(folder)) ?? {}
  const named = await existing(extensions.map((name) => path.resolve(folder, name)))
  if (!named.length)
    return (await existing(['index.ts', 'index.js'].map((name) => path.join(folder, name)))).slice(0, 1)
  return collect(named, async (file) => ((await isFolder(file)) ? indexOf(file, await readManifest(file)) : [file]))
}

async function indexOf(folder: string, { main }: JsonRecord): Promise<readonly string[]> {
  const names = [...INDEXES, ...(textOf(main) ? [String(main), `${main}.js`] : [])]
  const found = await existing(names.map((name) => path.resolve(folder, name)))
  return found.slice(0, 1)
}

/** A pattern can name a folder and what lies in it. */
const unique = (files: readonly string[]) => [...new Set(files)]

const collect = async <From, To>(from: readonly From[], find: (one: From) => Promise<readonly To[]>) =>
  (await Promise.all(from.map(find))).flat()

const existing = (places: readonly string[]) =>
  collect(places, (place) =>
    fs.stat(place).then(
      () => [place],
      () => [],
    ),
  )
