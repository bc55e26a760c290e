import type { ShellWord } from '../reading/types'
import { isKnownUpTo, optionTable, readArguments } from './options'

/** Without those that read a file of their own, or set a variable for the command. */
const XARGS_OPTIONS = optionTable(
  '0rtpxo dEILnPsJRS: eil? --null --no-run-if-empty --verbose --interactive --exit --show-limits --open-tty ' +
    '--replace[=] --eof[=] --max-lines[=] --delimiter= --max-args= --max-procs= --max-chars=',
)

/** Something that a program only gets when it runs: a line of input, a file that was found. */
export const UNKNOWN_ITEM: ShellWord = { text: '$()', unknown: 'output', isPattern: false, scripts: [] }

/** Puts the unknown item wherever the mark stands. */
export const fillItems = (words: readonly ShellWord[], mark: string): readonly ShellWord[] =>
  words.map((word) =>
    word.text.includes(mark)
      ? { ...word, text: word.text.replaceAll(mark, UNKNOWN_ITEM.text), unknown: word.unknown ?? 'output' }
      : word,
  )

/** The command that a call of xargs runs, with unknown items where its input goes; nothing when its options are unknown. */
export function xargsCommand(words: readonly ShellWord[]): readonly ShellWord[] | undefined {
  const read = readArguments(XARGS_OPTIONS, words.slice(1), true)
  if (!read || !isKnownUpTo(words, read.operands)) return undefined
  const marks = read.options.flatMap(({ name, value }) =>
    ['-I', '-J', '-i', '--replace'].includes(name) ? [value?.text || '{}'] : [],
  )
  if (!read.operands.length) return []
  if (!marks.length) return [...read.operands, UNKNOWN_ITEM]
  return marks.reduce(fillItems, read.operands)
}
