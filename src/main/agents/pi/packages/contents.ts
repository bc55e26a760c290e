import fs from 'node:fs/promises'
import path from 'node:path'
import type { PiInstallScript, PiPackageContents } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import ignore from 'ignore'
import { readExtension } from './extensions'
import type { PackageSource } from './packageSources'
import { readText } from './packageText'

const MAX_MANIFEST_BYTES = 1024 * 1024
const MAX_LOCK_BYTES = 16 * 1024 * 1024
const MAX_SHOWN = 200
const MAX_FILES = 5000
const SCRIPT = /\.(?:ts|js)$/
/** What npm runs when it installs a package, in this order. */
const INSTALL_SCRIPTS = ['preinstall', 'install', 'postinstall']
/** What makes the extensions of one that was published without them. */
const BUILD_SCRIPTS = ['build', 'prepare']

export interface InspectedPackage {
  readonly name: string
  readonly version?: string
  readonly description?: string
  readonly manifest: JsonRecord
  /** Which scripts of its own an installation runs, in this order. */
  readonly installScripts: readonly string[]
  /** The script that makes its extensions. */
  readonly buildScript?: string
  readonly contents: PiPackageContents
}

/** Reads what a package offers to pi, by pi's own rules for its folders and its manifest. Nothing of it runs. */
export async function inspectPackage(place: string, kind: PackageSource['kind']): Promise<InspectedPackage> {
  if (!(await fs.stat(place)).isDirectory()) return inspectFile(place)
  const manifest = await readManifest(place)
  const files = await listFiles(place)
  const named = isRecord(manifest.pi) ? manifest.pi : {}
  const hasNames = ['extensions', 'skills', 'prompts', 'themes'].some((kind) => Array.isArray(named[kind]))
  const entriesOf = (resource: string): readonly string[] => {
    const entries = hasNames ? named[resource] : [resource]
    return Array.isArray(entries) ? entries.flatMap((entry) => expand(files, String(entry))) : []
  }
  const find = (resource: string) => entriesOf(resource).flatMap((entry) => below(files, entry))
  const extensions = unique(entriesOf('extensions').flatMap((entry) => extensionsAt(files, entry)))
  const missing = hasNames ? entriesOf('extensions').filter((entry) => !below(files, entry).length) : []
  const buildScript =
    missing.length && kind !== 'local' ? BUILD_SCRIPTS.find((name) => hasScript(manifest, name)) : undefined
  const installScripts = kind === 'git' ? INSTALL_SCRIPTS.filter((name) => hasScript(manifest, name)) : []
  // Without anything else the folder itself is an extension.
  const isBare = !hasNames && !files.some((file) => /^(?:extensions|skills|prompts|themes)\//.test(file))
  const bare = isBare ? files.filter((file) => /^index\.(?:ts|js)$/.test(file)).slice(-1) : []
  const skills = find('skills').filter((file) => /(?:^|\/)SKILL\.md$/.test(file) || /^skills\/[^/]+\.md$/.test(file))
  const prompts = find('prompts').filter((file) => file.endsWith('.md'))
  return {
    name: textOf(manifest.name) ?? path.basename(place),
    ...(textOf(manifest.version) && { version: String(manifest.version) }),
    ...(textOf(manifest.description) && { description: String(manifest.description).slice(0, 500) }),
    manifest,
    installScripts,
    ...(buildScript && { buildScript }),
    contents: {
      extensions: await Promise.all(
        [...extensions, ...bare, ...(buildScript ? missing : [])]
          .slice(0, MAX_SHOWN)
          .map((file) => readExtension(place, file, files)),
      ),
      skills: unique(skills.map(skillName)).slice(0, MAX_SHOWN),
      prompts: unique(prompts.map((file) => path.posix.basename(file, '.md'))).slice(0, MAX_SHOWN),
      scripts: [
        ...(kind === 'local' ? [] : await listDependencyScripts(modulesFolder(place, kind))),
        ...scriptsOf(manifest, [...installScripts, ...(buildScript ? [buildScript] : [])]),
      ],
    },
  }
}

const unique = (names: readonly string[]) => [...new Set(names)]

const skillName = (file: string) =>
  path.posix.basename(file) === 'SKILL.md'
    ? path.posix.basename(path.posix.dirname(file))
    : path.posix.basename(file, '.md')

async function inspectFile(file: string): Promise<InspectedPackage> {
  const name = path.basename(file)
  const extension = await readExtension(path.dirname(file), name, [name])
  return {
    name,
    manifest: {},
    installScripts: [],
    contents: { extensions: [extension], skills: [], prompts: [], scripts: [] },
  }
}

async function readManifest(folder: string): Promise<JsonRecord> {
  const text = await readText(path.join(folder, 'package.json'), MAX_MANIFEST_BYTES)
  return parseJsonRecord(text?.replace(/^\uFEFF/, '')) ?? {}
}

/** The files of the package itself, without what it depends on. */
async function listFiles(root: string): Promise<readonly string[]> {
  const found: string[] = []
  const folders = ['']
  for (const folder of folders) {
    const entries = await fs.readdir(path.join(root, folder), { withFileTypes: true })
    for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
      const name = path.posix.join(folder, entry.name)
      if (entry.name === 'node_modules' || entry.name === '.git' || found.length + folders.length > MAX_FILES) continue
      const isFolder = entry.isSymbolicLink() ? await leadsToFolder(path.join(root, name)) : entry.isDirectory()
      if (isFolder) folders.push(name)
      else found.push(name)
    }
  }
  return found
}

const leadsToFolder = (link: string) =>
  fs.stat(link).then(
    (stat) => stat.isDirectory(),
    () => false,
  )

/** The files and folders that an entry of the manifest names. */
function expand(files: readonly string[], entry: string): readonly string[] {
  if (/^[!+-]/.test(entry)) return [] // It only leaves something out.
  const name = path.posix.normalize(entry.replaceAll('\\', '/')).replace(/\/$/, '')
  if (!/[*?]/.test(name)) return [name]
  const pattern = ignore().add(`/${name}`)
  return files.filter((file) => pattern.ignores(file))
}

const below = (files: readonly string[], entry: string) =>
  entry === '.' ? files : files.filter((file) => file === entry || file.startsWith(`${entry}/`))

/** A file is one. Of a folder its index is, or else each script in it and the index of each folder in it. */
function extensionsAt(files: readonly string[], entry: string): readonly string[] {
  if (files.includes(entry)) return [entry]
  const indexOf = (folder: string) =>
    ['index.ts', 'index.js'].map((name) => path.posix.join(folder, name)).filter((file) => files.includes(file))
  const [index] = indexOf(entry)
  if (index) return [index]
  const inside = below(files, entry).map((file) => path.posix.relative(entry, file).split('/'))
  const scripts = inside.filter(([name = '', ...more]) => !more.length && SCRIPT.test(name) && !name.startsWith('.'))
  const folders = unique(inside.flatMap(([name, ...more]) => (more.length && name ? name : [])))
  return [
    ...scripts.map(([name = '']) => path.posix.join(entry, name)),
    ...folders.flatMap((name) => indexOf(path.posix.join(entry, name)).slice(0, 1)),
  ]
}

/** Where npm has put what belongs to the package: below one from git, around one of its own. */
export function modulesFolder(place: string, kind: 'npm' | 'git'): string {
  if (kind === 'git') return path.join(place, 'node_modules')
  const parent = path.dirname(place)
  return path.basename(parent) === 'node_modules' ? parent : path.dirname(parent)
}

async function listDependencyScripts(modules: string): Promise<readonly PiInstallScript[]> {
  const lock = parseJsonRecord(await readText(path.join(modules, '.package-lock.json'), MAX_LOCK_BYTES))
  const installed = Object.entries(isRecord(lock?.packages) ? lock.packages : {})
  const withScripts = installed.filter(([, entry]) => isRecord(entry) && entry.hasInstallScript === true)
  const found = await Promise.all(
    withScripts.map(async ([folder]) => {
      const scripts = scriptsOf(await readManifest(path.join(path.dirname(modules), folder)), INSTALL_SCRIPTS)
      // Without a script of its own it is one that is built from its sources.
      return scripts.length ? scripts : [{ packageName: folder, command: 'node-gyp rebuild' }]
    }),
  )
  return found.flat()
}

const hasScript = ({ scripts }: JsonRecord, name: string) => isRecord(scripts) && textOf(scripts[name]) !== undefined

function scriptsOf({ name, scripts }: JsonRecord, wanted: readonly string[]): readonly PiInstallScript[] {
  const commands = isRecord(scripts) ? wanted.flatMap((script) => textOf(scripts[script]) ?? []) : []
  return commands.map((command) => ({ packageName: String(name), command }))
}
