import { takesSecretVariable } from '../credentials/credentialCommands'
import { mayBecomeOption, type OptionTable, optionTable, readArguments } from '../programs/options'
import { PLAIN_SETTING } from '../programs/shells'
import type { ShellWord } from '../reading/types'
import { type Scene, type ShellVerdict, worst, worstOf } from '../types'
import { calculatesPlainly } from './calculations'
import { isFolder, locate } from './commandPlaces'
import { judgeFileRead } from './readingRules'
import { READ_ONLY_PROGRAMS } from './readOnlyTable'

interface ReadOnlyProgram {
  readonly operands: string
  readonly options: OptionTable
  readonly most: number
  readonly hasOnlyThese: boolean
}

const PROGRAMS: ReadonlyMap<string, ReadOnlyProgram> = new Map(
  READ_ONLY_PROGRAMS.trim()
    .split('\n')
    .map((line): [string, ReadOnlyProgram] => {
      const [name = '', kind = '', ...rest] = line.split(/ +/)
      const [operands = '', most = Number.POSITIVE_INFINITY] = kind.split('..')
      const options = optionTable(rest.filter((part) => part !== '*' && part !== '-').join(' '))
      return [name, { operands, most: Number(most), options, hasOnlyThese: rest[0] === '*' }]
    }),
)

/** Judges a call of a program that only reads; nothing for other programs, and for options with another effect. */
export function judgeReadOnlyProgram(
  name: string,
  words: readonly ShellWord[],
  scene: Scene,
): ShellVerdict | undefined {
  const given = words.slice(1)
  const isPlain = calculatesPlainly(name, given)
  if (isPlain === false) return undefined
  if (isPlain) return name === 'printf' ? worstOf(given, judgeText) : 'auto-approve'
  if (isVersionQuery(name, given)) return 'auto-approve'
  // Of this one the operand may be a file with more options.
  if (name === 'strings' && given.some(({ text }) => text.startsWith('@'))) return undefined
  const program = PROGRAMS.get(name)
  if (!program) return undefined
  if (program.operands === 'text' && program.hasOnlyThese) return worstOf(given, judgeText)
  if (!program.hasOnlyThese && given.some(mayBecomeOption)) return undefined
  // Where the second name is written, an option behind the first one may be taken for it.
  const read = readArguments(program.options, given, program.operands === 'files' && program.most === 1)
  if (!read || read.operands.length > program.most) return undefined
  if (name === 'set' && !read.options.every(({ value }) => !value || PLAIN_SETTING.test(value.text))) return undefined
  return worst(
    // It goes on to the files in them.
    name === 'diff' && read.operands.some((word) => mayBeFolder(word, scene)) ? 'review' : 'auto-approve',
    worstOf(read.options, ({ value }) => (value ? judgeText(value) : 'auto-approve')),
    worstOf(read.operands, (word) => (program.operands === 'files' ? judgeFileRead(word, scene) : judgeText(word))),
  )
}

const HARMLESS_VARIABLE =
  /\$\{?(?:PWD|OLDPWD|HOME|USER|SHELL|PATH|LANG|HOSTNAME|RANDOM|SECONDS|LINENO|NODE_ENV|EUID|UID)\b\}?/g

/** What is merely shown again. */
export function judgeText(word: ShellWord): ShellVerdict {
  if (takesSecretVariable(word)) return 'ask'
  if (word.unknown !== 'variable') return 'auto-approve'
  return word.text.replace(HARMLESS_VARIABLE, '').replaceAll('$()', '').includes('$') ? 'review' : 'auto-approve'
}

const mayBeFolder = ({ text }: ShellWord, scene: Scene) => {
  const place = locate(text, scene)
  return /(?:^|\/)\.{0,2}$/.test(text) || place === undefined || isFolder(place)
}

/** Others, such as yarn and cargo, run what the folder names in their place. */
const VERSIONED =
  /^(?:node|npm|npx|bun|deno|python3?|pip3?|uv|ruby|gem|go|java|javac|gcc|g\+\+|clang|make|cmake|docker|git|gh|bash|zsh|tsc|php|perl|swift|kubectl|terraform|rg|curl|jq)$/

/** The short form is not the same everywhere: where "-v" makes a program talkative, "-V" asks it. */
const SHORT_QUERY =
  /^(?:(?:node|npm|npx|bun|ruby|gem|php|perl|tsc|docker|make|gcc|g\+\+|clang|git) -v|(?:python3?|pip3?|deno|uv|rg|curl|jq) -V|java -version|go version)$/

const isVersionQuery = (name: string, [only, ...more]: readonly ShellWord[]) =>
  !more.length && VERSIONED.test(name) && (only?.text === '--version' || SHORT_QUERY.test(`${name} ${only?.text}`))
