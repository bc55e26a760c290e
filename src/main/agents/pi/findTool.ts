/*
 * Gives pi a way to find files with ripgrep alone. withRipgrep puts the folder of the app's
 * program on the search path of the process, and the extension, kept here as source text, starts
 * "rg" by its bare name and so depends on that path. The extension lists the files of a folder,
 * matches them against a glob that it translates itself, and returns a sorted list that is cut at
 * a number of results and of characters.
 */
import path from 'node:path'
import { findRipgrep } from '../../workspace'

// pi searches texts with ripgrep and finds files with fd. It may fetch neither, and many computers have none of them: the
// app lends its own ripgrep, and this extension has that find the files, too.

export const FIND_EXTENSION_FILENAME = 'marnu-find.cjs'

/** The user's own programs go first. */
export function withRipgrep(environment: Readonly<Record<string, string>>): Readonly<Record<string, string>> {
  const program = findRipgrep()
  // The variable keeps the spelling it already has, such as "Path" on Windows. Adding "PATH"
  // beside it would leave two variables that differ only in case.
  const name = Object.keys(environment).find((key) => key.toLowerCase() === 'path') ?? 'PATH'
  // With "/usr/bin" set and ripgrep at "/opt/tools/rg" this gives "/usr/bin:/opt/tools" on Linux.
  // An unset path or a program that wasn't found is filtered out, so no empty entry gets in.
  const folders = [environment[name], program && path.dirname(program)]
  return { ...environment, [name]: folders.filter(Boolean).join(path.delimiter) }
}

/**
 * Written into the extension as JSON, so it can hold plain data only. The default of 1000 is
 * merely described here; execute applies it, and has to be changed along with the text.
 */
const PARAMETERS = {
  type: 'object',
  required: ['pattern'],
  properties: {
    pattern: {
      type: 'string',
      description:
        "Glob pattern relative to the search directory, e.g. 'src/**/*.ts'. Without '/', e.g. '*.ts', it matches names at any depth",
    },
    path: { type: 'string', description: 'Directory to search in (default: current directory)' },
    limit: { type: 'number', description: 'Maximum number of results (default: 1000)' },
  },
}

export const FIND_EXTENSION_SOURCE = String.raw`
const { spawn } = require('node:child_process')
const fs = require('node:fs')
const os = require('node:os')
const path = require('node:path')
const readline = require('node:readline')

const MAX_CHARACTERS = 50000

const GLOB_PARTS = /\\([^])|\*\*\/|\*\*|\*|\?|\[([!^]?)([^\]]+)\]|[{},]|[^]/g

function toRegExp(glob) {
  let depth = 0
  const source = glob.replace(GLOB_PARTS, (part, escaped, not, set) => {
    if (part === '**/') return '(?:.*/)?'
    if (part === '**') return '.*'
    if (part === '*') return '[^/]*'
    if (part === '?') return '[^/]'
    if (set) return '[' + (not ? '^' : '') + set.replace(/[\\[]/g, '\\$&') + ']'
    if (part === '{') return depth++, '(?:'
    if (part === '}' && depth) return depth--, ')'
    if (part === ',' && depth) return '|'
    return (escaped ?? part).replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
  })
  if (depth) throw new Error('The braces of the pattern are not closed.')
  return new RegExp('^' + source + '$', glob === glob.toLowerCase() ? 'is' : 's')
}

function isInRepository(folder) {
  if (fs.existsSync(path.join(folder, '.git'))) return true
  return path.dirname(folder) !== folder && isInRepository(path.dirname(folder))
}

async function findFiles(folder, pattern, limit, signal) {
  const wanted = toRegExp(pattern.replace(/^(?:\.\/)+/, ''))
  const above = path.isAbsolute(pattern) ? folder.split(path.sep).join('/').replace(/\/$/, '') + '/' : ''
  const matches = (name) => wanted.test(pattern.includes('/') ? above + name : path.posix.basename(name))
  const args = ['--no-config', '--files', '--hidden', '--no-messages', '--path-separator', '/', '--glob', '!.git']
  if (!isInRepository(folder)) args.push('--no-require-git')
  const child = spawn('rg', args, { cwd: folder, stdio: ['ignore', 'pipe', 'ignore'], signal, windowsHide: true })
  const failed = new Promise((resolve, reject) => child.on('error', reject))
  const found = new Set()
  const folders = new Set()
  const read = async () => {
    for await (const file of readline.createInterface({ input: child.stdout })) {
      if (matches(file)) found.add(file)
      for (let at = path.posix.dirname(file); at !== '.' && !folders.has(at); at = path.posix.dirname(at)) {
        folders.add(at)
        if (matches(at)) found.add(at + '/')
      }
      if (found.size > limit) break
    }
    child.kill()
  }
  await Promise.race([read(), failed])
  return [...found]
}

module.exports = function (pi) {
  pi.registerTool({
    name: 'find',
    label: 'find',
    description: 'Search for files by glob pattern. Returns matching file paths relative to the search directory. Respects .gitignore.',
    promptSnippet: 'Find files by glob pattern (respects .gitignore)',
    parameters: ${JSON.stringify(PARAMETERS)},
    defaultActive: false,
    async execute(toolCallId, input, signal, onUpdate, ctx) {
      const given = (input.path || '.').replace(/^~(?=$|[\\/])/, os.homedir())
      const folder = path.resolve(ctx.cwd, given)
      if (!fs.statSync(folder, { throwIfNoEntry: false })?.isDirectory()) throw new Error('Path not found: ' + folder)
      const limit = Math.max(1, Math.floor(input.limit ?? 1000))
      const pattern = process.platform === 'win32' ? input.pattern.replaceAll('\\', '/') : input.pattern
      const found = await findFiles(folder, pattern, limit, signal)
      const whole = found.slice(0, limit).sort().join('\n')
      const text = whole.length > MAX_CHARACTERS ? whole.slice(0, whole.lastIndexOf('\n', MAX_CHARACTERS)) : whole
      const isCut = found.length > limit || text !== whole
      const notice = isCut ? '\n\n[There are more results. Use a narrower pattern.]' : ''
      const answer = text + notice || 'No files found matching pattern'
      return { content: [{ type: 'text', text: answer }], details: undefined }
    },
  })
}
`
