import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { splitTopLevel, tokenize } from '@marnu/maker-shared/toolCalls/shellWords'
import { MAX_COMMAND_PATHS } from './limits'

export interface CommandPaths {
  readonly paths: readonly string[]
  /** Where the command leaves its shell. */
  readonly folder: string
}

/**
 * Every file that a command may write, as far as its words tell. Which of them it has written shows once it has run: one
 * that is the same afterwards was only read, or is no file at all.
 */
export function pathsInCommand(command: string, startFolder: string): CommandPaths {
  const found = new Set<string>()
  const namesTold = new Set<string>()
  let folder = startFolder
  for (const piece of splitTopLevel(command, ['&&', '||', ';', '|', '&', '\n']) ?? [command]) {
    const words = tokenize(piece)?.map(({ text }) => text) ?? piece.split(/\s+/)
    if (words[0] === 'cd' && words[1]) {
      folder = resolveWord(folder, words[1])
      continue
    }
    // "--output=file" and ">file" name one, too.
    const names = words.map((word) => word.replace(/^(?:-[\w-]+=|[\d&]*>>?)/, '')).filter(isName)
    const paths = names.flatMap((name) => (/[*?]/.test(name) ? matching(folder, name) : resolveWord(folder, name)))
    for (const file of [...paths, ...inFolders(words, paths)]) found.add(file)
    for (const file of paths) namesTold.add(path.basename(file))
  }
  const isWritten = (file: string) => {
    const place = path.relative(startFolder, file)
    return !FETCHED.test(place) && (!BUILT.test(place) || (namesTold.has(path.basename(file)) && !isFolder(file)))
  }
  return { paths: [...found].filter(isWritten).slice(0, MAX_COMMAND_PATHS), folder }
}

/** Folders that programs keep for themselves. Nobody wants them back from here. */
const FETCHED = /(?:^|[\\/])(?:\.git|node_modules|\.next|\.cache|\.venv|venv|__pycache__)(?:[\\/]|$)/
/** Folders that are built anew. What lies there counts only when the command itself names it. */
const BUILT = /(?:^|[\\/])(?:dist|build|out|target|coverage)(?:[\\/]|$)/

export const isMadeByPrograms = (place: string) => FETCHED.test(place) || BUILT.test(place)

const isName = (word: string) => word.length > 0 && word.length < 1024 && !/^-|[\n\0<>|$`]/.test(word)

const resolveWord = (folder: string, word: string) => path.resolve(folder, word.replace(/^~(?=\/|$)/, os.homedir()))

/** What the shell makes of a pattern whose last part alone has wildcards. */
function matching(folder: string, pattern: string): readonly string[] {
  const parent = resolveWord(folder, path.dirname(pattern))
  const escaped = path.basename(pattern).replace(/[.+^${}()|[\]\\]/g, '\\$&')
  const expression = new RegExp(`^(?!\\.)${escaped.replaceAll('*', '.*').replaceAll('?', '.')}$`)
  const names = entriesOf(parent).map(({ name }) => name)
  return names.filter((name) => expression.test(name)).map((name) => path.join(parent, name))
}

const isFolder = (file: string) => fs.statSync(file, { throwIfNoEntry: false })?.isDirectory() ?? false

const TRANSFERS = new Set(['mv', 'cp', 'ln', 'install'])

/** The files of folders that are removed or moved, and the places where moved and copied ones arrive. */
function inFolders(words: readonly string[], paths: readonly string[]): readonly string[] {
  const program = words.find((word) => word !== 'git' && word !== 'sudo') ?? ''
  const named = paths.filter((file) => path.basename(file) !== program && path.basename(file) !== 'git')
  if (program === 'rm') return named.flatMap(filesBelow)
  const target = named.at(-1)
  if (!TRANSFERS.has(program) || target === undefined) return []
  const isIntoFolder = isFolder(target)
  return named.slice(0, -1).flatMap((source) => {
    const place = isIntoFolder ? path.join(target, path.basename(source)) : target
    return [place, ...filesBelow(source).flatMap((file) => [file, path.join(place, path.relative(source, file))])]
  })
}

/** None when there are too many: such folders are built or fetched, not written. */
function filesBelow(folder: string): readonly string[] {
  const files: string[] = []
  const folders = [folder]
  for (const at of folders) {
    for (const entry of entriesOf(at)) {
      const target = path.join(at, entry.name)
      if (entry.isDirectory()) folders.push(target)
      else files.push(target)
    }
    if (files.length + folders.length > MAX_COMMAND_PATHS) return []
  }
  return files
}

function entriesOf(folder: string): readonly fs.Dirent[] {
  try {
    return fs.readdirSync(folder, { withFileTypes: true })
  } catch {
    return [] // most words are no folders
  }
}
