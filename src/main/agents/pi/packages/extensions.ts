import path from 'node:path'
import type { PiExtension } from '@marnu/maker-shared/channels'
import { readText } from './packageText'

const MAX_SOURCE_BYTES = 2 * 1024 * 1024
const MAX_MODULES = 100
const MAX_NAMES = 200

const IMPORT = /(?:\bfrom|\bimport|\brequire)\s*\(?\s*["'](\.[^"']+)["']/g
const MODULE_EXTENSIONS = ['.ts', '.js', '.mts', '.mjs', '.cts', '.cjs', '.tsx', '.jsx']
const TERMINAL_ONLY = /\bui\s*\.\s*(?:custom|setFooter|setHeader|setEditorComponent|onTerminalInput)\s*\(/
const TOOL = /\bregisterTool\s*\(\s*(?:\w+\s*\(\s*)?\{[^{}]*?\bname\s*:\s*["'`]([^"'`]+)["'`]/g
const COMMAND = /\bregisterCommand\s*\(\s*["'`]([^"'`]+)["'`]/g

/** What the text of an extension and of its own modules says that it adds. It may do more than that. */
export async function readExtension(root: string, file: string, files: readonly string[]): Promise<PiExtension> {
  const modules = [file]
  let text = ''
  for (const module of modules) {
    const source = (await readText(path.join(root, module), MAX_SOURCE_BYTES)) ?? ''
    text += `${source}\n`
    for (const [, name = ''] of source.matchAll(IMPORT)) {
      const found = findModule(module, name, files)
      if (found && !modules.includes(found) && modules.length < MAX_MODULES) modules.push(found)
    }
  }
  const names = (pattern: RegExp) =>
    [...new Set([...text.matchAll(pattern)].map(([, name = '']) => name))].slice(0, MAX_NAMES)
  return { file, tools: names(TOOL), commands: names(COMMAND), usesTerminal: TERMINAL_ONLY.test(text) }
}

/** TypeScript is imported by the name of the script that it would become. */
function findModule(from: string, name: string, files: readonly string[]): string | undefined {
  const target = path.posix.join(path.posix.dirname(from), name)
  const bare = target.replace(/\.[cm]?[jt]sx?$/, '')
  const places = [target, bare, path.posix.join(target, 'index')]
  return places
    .flatMap((place) => [place, ...MODULE_EXTENSIONS.map((ending) => place + ending)])
    .find((place) => files.includes(place))
}
