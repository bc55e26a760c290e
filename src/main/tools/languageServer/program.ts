import fs from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'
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

const MONOREPO_FILES = ['pnpm-workspace.yaml', 'lerna.json', 'nx.json', 'turbo.json', 'rush.json']

/** Whether there is TypeScript in a folder, as far as its files at the top tell. */
export async function isTypeScriptProject(folder: string): Promise<boolean> {
  const names: readonly string[] = await fs.readdir(folder).catch(() => [])
  if (['tsconfig.json', ...MONOREPO_FILES].some((name) => names.includes(name))) return true
  if (!names.includes('package.json')) return false
  const text = await fs.readFile(path.join(folder, 'package.json'), 'utf8').catch(() => '')
  const { workspaces, ...manifest } = parseJsonRecord(text) ?? {}
  const lists = [manifest.dependencies, manifest.devDependencies, manifest.peerDependencies]
  return Boolean(workspaces) || lists.some((list) => isRecord(list) && 'typescript' in list)
}
