import fs from 'node:fs'
import path from 'node:path'
import type { CustomizationProblem } from '@marnu/maker-shared/channels'
import { textOf } from '@marnu/maker-shared/records'
import { parse as parseToml } from 'smol-toml'
import { errorText } from '../../foundation/errorCode'
import { type FrontMatter, parseFrontmatter } from '../../foundation/frontMatter'
import { listFolder, problemOf, readHead, realPathWithin } from './customizationFiles'
import type { CustomizationItem, CustomizationItems, CustomizationSource, SkillFile } from './types'

const MAX_ITEMS = 1000
const MAX_DEPTH = 6
const MAX_FILES = 200
/** Its fields stand in no particular order. */
const MAX_TOML_BYTES = 1024 * 1024
const SKILL_FILES = ['SKILL.md', 'skill.md']

/** What lies in these folders. Whatever can't be read is on the list of errors, and stops nothing. */
export function scanCustomizationSources(sources: readonly CustomizationSource[]): CustomizationItems {
  const scans = sources.map((source) => new SourceScan(source).run())
  return { items: scans.flatMap(({ items }) => items), errors: scans.flatMap(({ errors }) => errors) }
}

class SourceScan {
  readonly #source: CustomizationSource
  readonly #items: CustomizationItem[] = []
  readonly #errors: CustomizationProblem[] = []
  readonly #seen = new Set<string>()

  constructor(source: CustomizationSource) {
    this.#source = source
  }

  run(): CustomizationItems {
    const { dir, agentKind } = this.#source
    this.#look(dir, 0)
    if (this.#isFull) {
      this.#errors.push({ agentKind, reason: 'too-many', path: dir, message: `only the first ${MAX_ITEMS} are listed` })
    }
    return { items: this.#items.slice(0, MAX_ITEMS), errors: this.#errors }
  }

  get #isFull(): boolean {
    return this.#items.length > MAX_ITEMS
  }

  #look(folder: string, depth: number): void {
    this.#attempt(folder, () => {
      const real = realPathWithin(folder, this.#source.containWithin)
      // A link can lead back to where it came from.
      if (this.#seen.has(real)) return
      this.#seen.add(real)
      for (const entry of listFolder(real)) {
        if (this.#isFull) return
        if (!entry.name.startsWith('.')) this.#take(path.join(folder, entry.name), entry, depth)
      }
    })
  }

  #take(place: string, entry: fs.Dirent, depth: number): void {
    this.#attempt(place, () => {
      const { kind, agentKind, containWithin } = this.#source
      const isLink = entry.isSymbolicLink()
      const stats = isLink ? fs.statSync(realPathWithin(place, containWithin)) : entry
      if (stats.isDirectory()) {
        const skill = kind === 'skill' && SKILL_FILES.map((name) => path.join(place, name)).find(isFile)
        if (skill) this.#items.push(readFolderSkill(this.#source, place, skill))
        // Claude Code takes skills from the first level only.
        else if (depth < MAX_DEPTH && !(kind === 'skill' && agentKind === 'claude-code')) this.#look(place, depth + 1)
      } else if (kind !== 'skill' && stats.isFile() && isDefinition(this.#source, place)) {
        this.#items.push(readFileCustomization(this.#source, place))
      }
    })
  }

  #attempt(place: string, step: () => void): void {
    try {
      step()
    } catch (error) {
      const problem = problemOf(this.#source.agentKind, place, error)
      if (problem && this.#errors.length < MAX_ITEMS) this.#errors.push(problem)
    }
  }
}

const isFile = (file: string) => fs.statSync(file, { throwIfNoEntry: false })?.isFile() === true

const isDefinition = ({ agentKind }: CustomizationSource, file: string) =>
  path.extname(file).toLowerCase() === (agentKind === 'codex' ? '.toml' : '.md')

function readFolderSkill(source: CustomizationSource, folder: string, mdPath: string): CustomizationItem {
  return {
    ...describe(source, mdPath),
    name: path.basename(folder),
    absolutePath: folder,
    mdPath,
    files: listFiles(folder),
  }
}

function readFileCustomization(source: CustomizationSource, file: string): CustomizationItem {
  return {
    ...describe(source, file),
    name: nameOf(source, file),
    absolutePath: file,
    mdPath: file,
    files: [],
  }
}

/** Claude Code calls a command by its way through the folders: "team:deploy". */
function nameOf({ agentKind, kind, dir }: CustomizationSource, file: string): string {
  const { dir: folder, name } = path.parse(path.relative(dir, file))
  const isCommand = agentKind === 'claude-code' && kind === 'command'
  return isCommand && folder ? [...folder.split(path.sep), name].join(':') : name
}

function describe(
  { agentKind, kind, scope, workingDir, runtimeStatus, containWithin }: CustomizationSource,
  file: string,
) {
  const { frontmatter, parseError } = readFields(file, containWithin)
  const description = textOf(frontmatter?.description)?.trim()
  return {
    agentKind,
    kind,
    scope,
    ...(description && { description }),
    ...(frontmatter && { frontmatter }),
    ...(parseError && { parseError }),
    ...(workingDir && { workingDir }),
    ...(runtimeStatus && { runtimeStatus }),
  }
}

function readFields(file: string, root: string | undefined): FrontMatter {
  try {
    if (path.extname(file).toLowerCase() !== '.toml') return parseFrontmatter(readHead(file, { root }))
    return { frontmatter: parseToml(readHead(file, { root, maxBytes: MAX_TOML_BYTES })) }
  } catch (error) {
    return { parseError: errorText(error) }
  }
}

/** SKILL.md comes first, folders before files. */
function listFiles(folder: string): readonly SkillFile[] {
  try {
    const entries = listFolder(folder).map((entry): SkillFile => {
      const isFolder = entry.isSymbolicLink()
        ? fs.statSync(path.join(folder, entry.name), { throwIfNoEntry: false })?.isDirectory()
        : entry.isDirectory()
      return { name: entry.name, kind: isFolder ? 'dir' : 'file' }
    })
    const rank = ({ name, kind }: SkillFile) => (name === 'SKILL.md' ? 0 : kind === 'dir' ? 1 : 2)
    return entries.sort((a, b) => rank(a) - rank(b)).slice(0, MAX_FILES)
  } catch {
    return [] // The skill itself could be read.
  }
}
