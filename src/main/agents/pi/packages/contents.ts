import fs from 'node:fs/promises'
import path from 'node:path'
import type { PiInstallScript, PiInstructions, PiPackageContents } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { readFrontMatter } from '../../../foundation/frontMatter'
import { readExtension } from './extensions'
import { readManifest } from './packageManifest'
import { isPackageName, type PackageSource } from './packageSources'
import { readText } from './packageText'
import { findResources, modulesFolder } from './resources'

const MAX_LOCK_BYTES = 16 * 1024 * 1024
const MAX_INSTRUCTIONS_BYTES = 256 * 1024
const MAX_DESCRIPTION = 300
const MAX_VERSION = 50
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

/** Reads what a package offers to pi. Nothing of it runs. */
export async function inspectPackage(place: string, kind: PackageSource['kind']): Promise<InspectedPackage> {
  if (!(await fs.stat(place)).isDirectory()) return inspectFile(place)
  const manifest = await readManifest(place)
  const { extensions, missing, skills, prompts } = await findResources(place, kind)
  const buildScript =
    missing.length && kind !== 'local' ? BUILD_SCRIPTS.find((name) => hasScript(manifest, name)) : undefined
  const installScripts = kind === 'git' ? INSTALL_SCRIPTS.filter((name) => hasScript(manifest, name)) : []
  return {
    name: isPackageName(manifest.name) ? manifest.name : path.basename(place),
    ...(textOf(manifest.version) && { version: String(manifest.version).slice(0, MAX_VERSION) }),
    ...(textOf(manifest.description) && { description: String(manifest.description).slice(0, 500) }),
    manifest,
    installScripts,
    ...(buildScript && { buildScript }),
    contents: {
      extensions: await Promise.all(
        [...extensions, ...(buildScript ? missing : [])].map((file) => readExtension(place, file)),
      ),
      skills: await Promise.all(skills.map(readInstructions)),
      prompts: await Promise.all(prompts.map(readInstructions)),
      scripts: [
        ...(kind === 'local' ? [] : await listDependencyScripts(modulesFolder(place, kind))),
        // npm runs a script together with those that are named for before and after it.
        ...scriptsOf(manifest, [
          ...installScripts,
          ...(buildScript ? ['pre', '', 'post'].map((when) => `${when}${buildScript}`) : []),
        ]),
      ],
    },
  }
}

async function readInstructions(file: string): Promise<PiInstructions> {
  const { description } = readFrontMatter((await readText(file, MAX_INSTRUCTIONS_BYTES)) ?? '')
  const name = path.basename(file) === 'SKILL.md' ? path.basename(path.dirname(file)) : path.basename(file, '.md')
  return { name, ...(textOf(description) && { description: String(description).trim().slice(0, MAX_DESCRIPTION) }) }
}

async function inspectFile(file: string): Promise<InspectedPackage> {
  return {
    name: path.basename(file),
    manifest: {},
    installScripts: [],
    contents: { extensions: [await readExtension(path.dirname(file), file)], skills: [], prompts: [], scripts: [] },
  }
}

async function listDependencyScripts(modules: string): Promise<readonly PiInstallScript[]> {
  const found = await Promise.all(
    (await foldersWithScripts(modules)).map(async (folder) => {
      const scripts = scriptsOf(await readManifest(path.join(path.dirname(modules), folder)), INSTALL_SCRIPTS)
      // Without a script of its own it is one that is built from its sources.
      return scripts.length ? scripts : [{ packageName: folder, command: 'node-gyp rebuild' }]
    }),
  )
  return found.flat()
}

/** Where npm has held back the scripts of what it installed, as seen from beside the folder of modules. */
export async function foldersWithScripts(modules: string): Promise<readonly string[]> {
  const lock = parseJsonRecord(await readText(path.join(modules, '.package-lock.json'), MAX_LOCK_BYTES))
  const installed = Object.entries(isRecord(lock?.packages) ? lock.packages : {})
  return installed.flatMap(([folder, entry]) => (isRecord(entry) && entry.hasInstallScript === true ? [folder] : []))
}

const hasScript = ({ scripts }: JsonRecord, name: string) => isRecord(scripts) && textOf(scripts[name]) !== undefined

function scriptsOf({ name, scripts }: JsonRecord, wanted: readonly string[]): readonly PiInstallScript[] {
  const commands = isRecord(scripts) ? wanted.flatMap((script) => textOf(scripts[script]) ?? []) : []
  return commands.map((command) => ({ packageName: String(name), command }))
}
