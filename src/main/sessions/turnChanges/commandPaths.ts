import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { splitTopLevel, tokenize } from '@marnu/maker-shared/toolCalls/shellWords'
import { matchesWildcards } from '../../foundation/wildcards'
import { MAX_COMMAND_PATHS, MAX_COMPARED_NAMES } from './limits'

export interface CommandPaths {
  readonly paths: readonly string[]
  /** False when the command may write others: a script, for example, or more files than are looked at. */
  readonly areAll: boolean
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
  const files = new FileLists()
  let folder = startFolder
  for (const piece of splitTopLevel(command, SEPARATORS) ?? [command]) {
    const words = wordsOf(piece)
    if (words[0] === 'cd' && words[1]) {
      folder = resolveWord(folder, words[1])
      continue
    }
    // "--output=file" and ">file" name one, too.
    const names = words.map((word) => word.replace(/^(?:-[\w-]+=|[\d&]*>>?)/, '')).filter(isName)
    const paths = names.flatMap((name) => {
      return /[*?]/.test(name) ? files.matching(resolveWord(folder, name)) : resolveWord(folder, name)
    })
    for (const file of [...paths, ...inFolders(words, paths, files)]) found.add(file)
    for (const file of paths) namesTold.add(path.basename(file))
  }
  const isWritten = (file: string) => {
    const place = path.relative(startFolder, file)
    return !FETCHED.test(place) && (!BUILT.test(place) || (namesTold.has(path.basename(file)) && !isFolder(file)))
  }
  const paths = [...found].filter(isWritten)
  const areAll = !files.areTooMany && paths.length <= MAX_COMMAND_PATHS && namesAllFiles(command)
  return { paths: paths.slice(0, MAX_COMMAND_PATHS), areAll, folder }
}

const SEPARATORS = ['&&', '||', ';', '|', '&', '\n']

const wordsOf = (piece: string) => tokenize(piece)?.map(({ text }) => text) ?? piece.split(/\s+/)

/** Programs that write nothing but what their words name. */
const NAMING: ReadonlySet<string> = new Set([
  ...['rm', 'rmdir', 'mv', 'cp', 'ln', 'install', 'mkdir', 'touch', 'chmod', 'tee', 'sed', 'apply_patch'],
  ...['cd', 'echo', 'printf', 'cat', 'ls', 'pwd', 'head', 'tail', 'grep', 'wc', 'sort', 'uniq', 'cut', 'tr', 'diff'],
  ...['test', '[', 'true', 'false', 'sleep', 'date', 'exit', 'export', 'which'],
])

function namesAllFiles(command: string): boolean {
  if (/`|\$\(/.test(command)) return false
  const lines: string[] = []
  // What a here-document holds is no command.
  let end: string | undefined
  for (const line of command.split('\n')) {
    if (end === undefined) {
      lines.push(line)
      end = /<<-?\s*['"]?(\w+)/.exec(line)?.[1]
    } else if (line.trim() === end) end = undefined
  }
  const pieces = splitTopLevel(lines.join('\n'), SEPARATORS)
  return pieces?.every((piece) => NAMING.has(wordsOf(piece)[0] ?? '')) ?? false
}

/** Folders that programs keep for themselves. Nobody wants them back from here. */
const FETCHED = /(?:^|[\\/])(?:\.git|node_modules|\.next|\.cache|\.venv|venv|__pycache__)(?:[\\/]|$)/
/** Folders that are built anew. What lies there counts only when the command itself names it. */
const BUILT = /(?:^|[\\/])(?:dist|build|out|target|coverage)(?:[\\/]|$)/

export const isMadeByPrograms = (place: string) => FETCHED.test(place) || BUILT.test(place)

const isName = (word: string) => word.length > 0 && word.length < 1024 && !/^-|[\n\0<>|$`]/.test(word)

const resolveWord = (folder: string, word: string) => path.resolve(folder, word.replace(/^~(?=\/|$)/, os.homedir()))

const isFolder = (file: string) => fs.statSync(file, { throwIfNoEntry: false })?.isDirectory() ?? false

const TRANSFERS = new Set(['mv', 'cp', 'ln', 'install'])

/** The files of folders that are removed or moved, and the places where moved and copied ones arrive. */
function inFolders(words: readonly string[], paths: readonly string[], files: FileLists): readonly string[] {
  const program = words.find((word) => word !== 'git' && word !== 'sudo') ?? ''
  const named = paths.filter((file) => path.basename(file) !== program && path.basename(file) !== 'git')
  if (program === 'rm') return named.flatMap((file) => files.below(file))
  const target = named.at(-1)
  if (!TRANSFERS.has(program) || target === undefined) return []
  const isIntoFolder = isFolder(target)
  return named.slice(0, -1).flatMap((source) => {
    const place = isIntoFolder ? path.join(target, path.basename(source)) : target
    return [place, ...files.below(source).flatMap((file) => [file, path.join(place, path.relative(source, file))])]
  })
}

/** Looks into folders for one command, each once and not into too many. Everybody waits for that. */
class FileLists {
  areTooMany = false
  readonly #known = new Map<string, readonly fs.Dirent[]>()
  #compared = 0

  /** What the shell makes of a pattern whose last part alone has wildcards. */
  matching(pattern: string): readonly string[] {
    const parent = path.dirname(pattern)
    const entries = this.#entriesOf(parent)
    this.#compared += entries.length
    if (this.#compared > MAX_COMPARED_NAMES) this.areTooMany = true
    if (this.areTooMany) return []
    const found = entries.filter(({ name }) => !name.startsWith('.') && matchesWildcards(name, path.basename(pattern)))
    return found.map(({ name }) => path.join(parent, name))
  }

  /** None when there are too many: such folders are built or fetched, not written. */
  below(folder: string): readonly string[] {
    const files: string[] = []
    const folders = [folder]
    for (const at of folders) {
      for (const entry of this.#entriesOf(at)) {
        const target = path.join(at, entry.name)
        if (entry.isDirectory()) folders.push(target)
        else files.push(target)
      }
      if (files.length + folders.length > MAX_COMMAND_PATHS) {
        this.areTooMany ||= !isMadeByPrograms(path.basename(folder))
        return []
      }
    }
    return files
  }

  #entriesOf(folder: string): readonly fs.Dirent[] {
    const entries = this.#known.get(folder) ?? readEntries(folder)
    this.#known.set(folder, entries)
    return entries
  }
}

function readEntries(folder: string): readonly fs.Dirent[] {
  try {
    return fs.readdirSync(folder, { withFileTypes: true })
  } catch {
    return [] // most words are no folders
  }
}
