import { plainWord, type ShellWord } from '../reading/types'
import { FOUND_FILE, mayBecomeOption } from './options'
import { fillItems } from './xargs'

export interface FindCommand {
  readonly words: readonly ShellWord[]
  /** It runs in the folder of each match. */
  readonly isInMatchFolder: boolean
}

const RUNS = /^-(?:exec|ok)(?:dir)?$/i

/** Without the braces before it, a plus is one more word of the command. */
const endsCommand = (words: readonly ShellWord[], at: number) =>
  words[at]?.text === ';' || (words[at]?.text === '+' && words[at - 1]?.text === '{}')

/** The commands that a call of find runs for what it finds. */
export function findExecCommands(words: readonly ShellWord[]): readonly FindCommand[] {
  const commands: FindCommand[] = []
  for (let at = 0; at < words.length; at++) {
    const option = words[at]?.text ?? ''
    if (!RUNS.test(option)) continue
    const start = at + 1
    while (at + 1 < words.length && !endsCommand(words, at + 1)) at++
    const own = fillItems(words.slice(start, at + 1), '{}').map((word, index) =>
      words[start + index]?.text === '{}' ? FOUND_FILE : word,
    )
    if (own.length) commands.push({ words: own, isInMatchFolder: /dir$/i.test(option) })
  }
  return commands
}

export function withoutExecCommands(words: readonly ShellWord[]): readonly ShellWord[] {
  let isInside = false
  return words.filter(({ text }, index) => {
    const isPart = isInside || RUNS.test(text)
    isInside = isPart && !endsCommand(words, index)
    return !isPart
  })
}

/** Where a call of find looks; nothing when it takes all that it finds there. */
export function foldersWithChoice(words: readonly ShellWord[]): readonly ShellWord[] | undefined {
  const start = words.findIndex(({ text }, index) => index > 0 && /^[-!(]/.test(text))
  if (start < 0 || RUNS.test(words[start]?.text ?? '')) return undefined
  return start > 1 ? words.slice(1, start) : [plainWord('.')]
}

/** Tests and actions that neither write nor run anything, with the number of words that follow them. */
const HARMLESS_TESTS: ReadonlyMap<string, number> = new Map([
  ...'-name -iname -path -ipath -wholename -regex -iregex -type -xtype -size -mtime -mmin -atime -amin -ctime -cmin -newer -user -group -perm -maxdepth -mindepth -links -inum -regextype -printf'
    .split(' ')
    .map((name): [string, number] => [name, 1]),
  ...'-depth -print -print0 -ls -prune -quit -empty -readable -writable -executable -mount -xdev -daystart -follow -true -false -not -and -or -a -o ! ( ) , -H -L -P -E'
    .split(' ')
    .map((name): [string, number] => [name, 0]),
])

/** Whether a call of find only names what it finds. */
export function findsOnly(words: readonly ShellWord[]): boolean {
  for (let at = 1; at < words.length; at++) {
    const word = words[at]
    if (!word || word.unknown) return false
    const isOperand = !/^[-!(),]/.test(word.text)
    if (isOperand && mayBecomeOption(word)) return false
    if (isOperand) continue
    const values = HARMLESS_TESTS.get(word.text)
    if (values === undefined || word.isPattern) return false
    if (words.slice(at + 1, at + 1 + values).some(mayBecomeOption)) return false
    at += values
  }
  return true
}
