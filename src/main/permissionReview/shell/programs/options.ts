import type { ShellWord } from '../reading/types'

type ValueKind = 'none' | 'needed' | 'attached'

/** The options of a program, by their names with the dashes. */
export type OptionTable = ReadonlyMap<string, ValueKind>

/**
 * "abc n: e? --all --name= --color[=]": options without a value, with one, and with one that can only be attached; one
 * letter for each short option.
 */
export function optionTable(notation: string): OptionTable {
  return new Map(
    notation.split(' ').flatMap((part): [string, ValueKind][] => {
      if (part.startsWith('--')) {
        if (part.endsWith('[=]')) return [[part.slice(0, -3), 'attached']]
        return part.endsWith('=') ? [[part.slice(0, -1), 'needed']] : [[part, 'none']]
      }
      const kind = part.endsWith(':') ? 'needed' : part.endsWith('?') ? 'attached' : 'none'
      return [...part.replace(/[:?]$/, '')].map((letter): [string, ValueKind] => [`-${letter}`, kind])
    }),
  )
}

export interface GivenOption {
  readonly name: string
  readonly value?: ShellWord
}

export interface ReadArguments {
  readonly options: readonly GivenOption[]
  readonly operands: readonly ShellWord[]
}

/**
 * Reads arguments the way programs do. Nothing when one of the options isn't in the table, lacks its value, or can't be
 * told from what the shell will make of it. With `stopsAtOperand` all that follows the first operand belongs to it.
 */
export function readArguments(
  table: OptionTable,
  words: readonly ShellWord[],
  stopsAtOperand = false,
): ReadArguments | undefined {
  const options: GivenOption[] = []
  const operands: ShellWord[] = []
  for (let at = 0; at < words.length; at++) {
    const word = words[at]
    if (!word) continue
    const { text } = word
    if (text === '--') return { options, operands: [...operands, ...words.slice(at + 1)] }
    if (!text.startsWith('-') || text === '-') {
      if (stopsAtOperand) return { options, operands: words.slice(at) }
      operands.push(word)
      continue
    }
    // Whatever a wildcard finds begins like the word itself.
    if (word.isPattern && !/^--[\w-]+=/.test(text)) return undefined
    const given = text.startsWith('--') ? readLong(table, word) : readCluster(table, word)
    if (!given) return undefined
    const last = given.at(-1)
    if (last && !last.value && table.get(last.name) === 'needed') {
      const value = words[++at]
      if (!value) return undefined
      options.push(...given.slice(0, -1), { name: last.name, value })
    } else options.push(...given)
  }
  return { options, operands }
}

/** Whether all words before the operands are what they seem to be: the shell could make several of one, and a program among them. */
export const isKnownUpTo = (words: readonly ShellWord[], operands: readonly ShellWord[]): boolean =>
  words.slice(0, words.length - operands.length).every((word) => !word.unknown && !word.isPattern)

/** A wildcard in front finds files whose names the program takes for options, unless they end like other files. */
export const mayBecomeOption = (word: ShellWord): boolean =>
  (word.unknown !== undefined && word !== FOUND_FILE) ||
  (word.isPattern && /^[*?[{]/.test(word.text) && !/\.\w+$/.test(word.text))

/** A file that find hands over is one word, and begins with the folder in which it was looked for. */
export const FOUND_FILE: ShellWord = { text: '$()', unknown: 'output', isPattern: false, scripts: [] }

function readLong(table: OptionTable, word: ShellWord): GivenOption[] | undefined {
  const end = word.text.indexOf('=')
  const name = end < 0 ? word.text : word.text.slice(0, end)
  const kind = table.get(name)
  if (kind === undefined || (kind === 'none' && end >= 0)) return undefined
  return [end < 0 ? { name } : { name, value: { ...word, text: word.text.slice(end + 1) } }]
}

function readCluster(table: OptionTable, word: ShellWord): GivenOption[] | undefined {
  const given: GivenOption[] = []
  for (let at = 1; at < word.text.length; at++) {
    const name = `-${word.text.charAt(at)}`
    const kind = table.get(name)
    if (kind === undefined) return undefined
    const rest = word.text.slice(at + 1)
    if (kind !== 'none' && rest) return [...given, { name, value: { ...word, text: rest } }]
    given.push({ name })
  }
  // What a variable adds could be more letters.
  return word.unknown ? undefined : given
}
