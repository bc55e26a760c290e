import fs from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'

/**
 * The language server that comes with the app's TypeScript. It reads a project and runs nothing of it, which the compiler
 * in the project's own folder would be.
 */
export function findLanguageServer(): string | undefined {
  try {
    const typescript = createRequire(import.meta.url).resolve('typescript/package.json')
    const platform = `@typescript/typescript-${process.platform}-${process.arch}`
    const program = createRequire(typescript).resolve(`${platform}/package.json`)
    return path.join(path.dirname(program), 'lib', process.platform === 'win32' ? 'tsc.exe' : 'tsc')
  } catch {
    return undefined // There is none for this system.
  }
}

const MAX_MANIFEST_BYTES = 4 * 1024 * 1024
const MONOREPO_FILES = ['pnpm-workspace.yaml', 'lerna.json', 'nx.json', 'turbo.json', 'rush.json']

/** Whether there is TypeScript in a folder, as far as its files at the top tell. */
export async function isTypeScriptProject(folder: string): Promise<boolean> {
  const names: readonly string[] = await fs.readdir(folder).catch(() => [])
  if (['tsconfig.json', ...MONOREPO_FILES].some((name) => names.includes(name))) return true
  if (!names.includes('package.json')) return false
  // A repository can have a link there to a device, which never ends.
  const text = await readBoundedFileFollowLinks(path.join(folder, 'package.json'), MAX_MANIFEST_BYTES).catch(() => null)
  const { workspaces, ...manifest } = parseJsonRecord(text?.toString('utf8')) ?? {}
  const lists = [manifest.dependencies, manifest.devDependencies, manifest.peerDependencies]
  return Boolean(workspaces) || lists.some((list) => isRecord(list) && 'typescript' in list)
}
