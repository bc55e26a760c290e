import os from 'node:os'
import path from 'node:path'
import { splitTopLevel, tokenize } from '@marnu/maker-shared/toolCalls/shellWords'
import { MAX_COMMAND_PATHS } from './limits'

/**
 * Every place that a word of the command may name. Which of them it writes shows once it has run: one that is the same
 * afterwards was only read, or is no file at all.
 */
export function pathsInCommand(command: string, folder: string): readonly string[] {
  const found = new Set<string>()
  let at = folder
  for (const piece of splitTopLevel(command, ['&&', '||', ';', '|', '&', '\n']) ?? [command]) {
    const words = tokenize(piece)?.map(({ text }) => text) ?? piece.split(/\s+/)
    if (words[0] === 'cd' && words[1]) {
      at = resolveWord(at, words[1])
      continue
    }
    for (const word of words) {
      // "--output=file" and ">file" name one, too.
      const name = word.replace(/^(?:-[\w-]+=|[\d&]*>>?)/, '')
      if (isName(name)) found.add(resolveWord(at, name))
      if (found.size >= MAX_COMMAND_PATHS) return [...found]
    }
  }
  return [...found]
}

const isName = (word: string) => word.length > 0 && word.length < 1024 && !/^-|[\n\0*?<>|$`]/.test(word)

const resolveWord = (folder: string, word: string) => path.resolve(folder, word.replace(/^~(?=\/|$)/, os.homedir()))
