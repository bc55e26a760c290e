import { takesSecretVariable } from '../credentials/commands'
import { mayBecomeOption, type OptionTable, optionTable, readArguments } from '../programs/options'
import type { ShellWord } from '../reading/types'
import { type Scene, type ShellVerdict, worst, worstOf } from '../types'
import { READ_ONLY_PROGRAMS } from './readOnlyTable'
import { judgeFileRead } from './reads'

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
  if (EVALUATES.test(name) && given.some(({ text }) => /\[.*[$`]/s.test(text))) return undefined
  if (name === 'test' || name === '[') return isPlainTest(given) ? 'auto-approve' : undefined
  if (isVersionQuery(name, given)) return 'auto-approve'
  if (name === 'printf' && !given[0]?.text.startsWith('-')) return worstOf(given, judgeText)
  const program = PROGRAMS.get(name)
  if (!program) return undefined
  if (program.operands === 'text' && program.hasOnlyThese) return worstOf(given, judgeText)
  if (!program.hasOnlyThese && given.some(mayBecomeOption)) return undefined
  const read = readArguments(program.options, given)
  if (!read || read.operands.length > program.most) return undefined
  return worst(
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

/** Some shells reckon with what these are given, and run what stands in brackets for that. */
const EVALUATES = /^(?:test|\[|printf|exit|return|break|continue)$/

/** Some tests evaluate what they are given. */
const TESTS = /^-(?:[bcdefghknprstuwxzGLNOSao]|eq|ne|lt|le|gt|ge|nt|ot|ef)$/

/** A complaint about the test would show the value of a variable. */
const isPlainTest = (given: readonly ShellWord[]) =>
  (!given.some(takesSecretVariable) || /^-[nz]$/.test(given[0]?.text ?? '')) &&
  given.every(({ text, isPattern }) => !isPattern && (!/^-[a-zA-Z]/.test(text) || TESTS.test(text)))

const VERSIONED =
  /^(?:node|npm|npx|yarn|pnpm|bun|deno|python3?|pip3?|uv|ruby|gem|go|cargo|rustc|java|javac|gcc|g\+\+|clang|make|cmake|docker|git|gh|bash|zsh|tsc|php|perl|swift|dotnet|kubectl|terraform|rg|curl|jq)$/

const isVersionQuery = (name: string, [only, ...more]: readonly ShellWord[]) =>
  !more.length && VERSIONED.test(name) && (only?.text === '--version' || (name === 'go' && only?.text === 'version'))
