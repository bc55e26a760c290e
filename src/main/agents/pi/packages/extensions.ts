/*
 * Learns from source text alone which tools and commands an extension registers and whether it
 * calls terminal-only UI functions; nothing of it is executed. Starting at the entry file,
 * readExtension follows relative imports through findModule and joins all sources into one text,
 * which the patterns then search.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import type { PiExtension } from '@marnu/maker-shared/channels'
import { readText } from './packageText'

const MAX_SOURCE_BYTES = 2 * 1024 * 1024
const MAX_MODULES = 100
const MAX_NAMES = 200

const IMPORT = /(?:\bfrom|\bimport|\brequire)\s*(?:\(\s*)?["'](\.[^"']+)["']/g
const MODULE_EXTENSIONS = ['.ts', '.js', '.mts', '.mjs', '.cts', '.cjs', '.tsx', '.jsx']
const TERMINAL_ONLY = /\bui\s*\.\s*(?:custom|setFooter|setHeader|setEditorComponent|onTerminalInput)\s*\(/
/**
 * The name is found only where no brace comes between the object's opening one and it. One
 * wrapping call is allowed, as in `registerTool(define({ name: 'x' }))`.
 */
const TOOL = /\bregisterTool\s*\(\s*(?:\w+\s*\(\s*)?\{[^{}]*?\bname\s*:\s*["'`]([^"'`]+)["'`]/g
const COMMAND = /\bregisterCommand\s*\(\s*["'`]([^"'`]+)["'`]/g

/** What the text of an extension and of its own modules says that it adds. It may do more than that. */
export async function readExtension(place: string, file: string): Promise<PiExtension> {
  const folders = [place, path.dirname(file)]
  const modules = [file]
  let text = ''
  // The list grows while it is walked, so modules pushed below get their turn in the same loop.
  // The check for known ones ends circular imports.
  for (const module of modules) {
    const source = (await readText(module, MAX_SOURCE_BYTES)) ?? ''
    text += `${source}\n`
    for (const [, name = ''] of source.matchAll(IMPORT)) {
      const found = await findModule(path.resolve(path.dirname(module), name))
      const isOwn = found !== undefined && folders.some((folder) => isWithin(folder, found))
      if (isOwn && !modules.includes(found) && modules.length < MAX_MODULES) modules.push(found)
    }
  }
  const names = (pattern: RegExp) =>
    [...new Set([...text.matchAll(pattern)].map(([, name = '']) => name))].slice(0, MAX_NAMES)
  return {
    file: path.relative(place, file).replaceAll(path.sep, '/'),
    tools: names(TOOL),
    commands: names(COMMAND),
    usesTerminal: TERMINAL_ONLY.test(text),
  }
}

/** TypeScript is imported by the name of the script that it would become. */
async function findModule(target: string): Promise<string | undefined> {
  // For "./tool.js" the file itself is tried first, then "tool.js.ts" and the like, and only then
  // "tool" and "tool.ts".
  const bare = target.replace(/\.[cm]?[jt]sx?$/, '')
  const places = [target, bare, path.join(target, 'index')]
  for (const place of places.flatMap((place) => [place, ...MODULE_EXTENSIONS.map((ending) => place + ending)])) {
    const stat = await fs.stat(place).catch(() => undefined)
    if (stat?.isFile()) return place
  }
  return undefined
}
