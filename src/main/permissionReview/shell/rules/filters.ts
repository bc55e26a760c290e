import { mayBecomeOption, type OptionTable, optionTable, readArguments } from '../programs/options'
import type { ShellWord } from '../reading/types'
import { type Scene, type ShellVerdict, worstOf } from '../types'
import { judgeFileRead } from './readingRules'

// Programs that are given a small program of their own, which could also write files, run commands or read others.

interface Filter {
  readonly options: OptionTable
  /** Options whose values are programs, too. */
  readonly programs?: RegExp
  readonly isHarmless: (program: string) => boolean
}

/** In brackets the sign that ends a pattern is one like others, so it mustn't stand there. */
const patternUpTo = (end: string) => String.raw`(?:[^${end}\\\n[]|\\.|\[\^?\]?(?:[^${end}\\\n[\]]|\[:\w+:\])*\])*${end}`
const LINE = String.raw`(?:\d+|\$|\/${patternUpTo('\\/')}I?)`
const SUBSTITUTIONS = ['\\/', '\\|', '#', ','].map(
  (end) => String.raw`${end}${patternUpTo(end)}(?:[^${end}\\\n]|\\.)*${end}`,
)
const SUBSTITUTION = String.raw`s(?:${SUBSTITUTIONS.join('|')})[gpiI\d]*`
/** Of the commands of sed only those that print, leave out and replace. */
const SED_COMMAND = new RegExp(
  String.raw`\s*(?:${LINE}(?:,\s*(?:[+~]?${LINE}))?)?\s*!?\s*(?:[pdq=]|${SUBSTITUTION})\s*(?:[;\n]|$)`,
  'y',
)

function printsOnly(script: string): boolean {
  for (SED_COMMAND.lastIndex = 0; SED_COMMAND.lastIndex < script.length; ) if (!SED_COMMAND.test(script)) return false
  return script.length > 0
}

function calculatesOnly(program: string): boolean {
  const plain = program.replaceAll(/\|\||>=/g, '')
  // Only what prints can write into a file.
  return (
    !/[|@]|system|getline|ENVIRON|PROCINFO|ARG[VC]|SYMTAB|FUNCTAB/.test(plain) &&
    !(plain.includes('>') && plain.includes('print'))
  )
}

/** A text that is put together and then evaluated could be any program. "yq eval" is a subcommand. */
const readsInputOnly = (program: string) =>
  (/^eval(?:-all)?$/.test(program) || !/(?<![.\w])eval(?!\w)/.test(program)) &&
  !/(?<![.\w])(?:(?:str_?)?(?:env(?:subst)?(?!\w)|load)|(?:import|include|system)\b)|\$ENV/.test(program)

const FILTERS: ReadonlyMap<string, Filter> = new Map([
  [
    'sed',
    {
      options: optionTable('nErsuz e: --quiet --silent --regexp-extended --expression= --null-data --separate'),
      programs: /^(?:-e|--expression)$/,
      isHarmless: printsOnly,
    },
  ],
  ...['awk', 'gawk', 'mawk', 'nawk'].map((name): [string, Filter] => [
    name,
    {
      options: optionTable('F: --field-separator='),
      isHarmless: calculatesOnly,
    },
  ]),
  [
    'jq',
    {
      options: optionTable(
        'cCMnrRSsjae --compact-output --raw-output --raw-input --null-input --slurp --sort-keys --exit-status --color-output --monochrome-output --join-output --tab',
      ),
      isHarmless: readsInputOnly,
    },
  ],
  [
    'yq',
    {
      options: optionTable('CMNrPe0 --colors --no-colors --no-doc --prettyPrint --exit-status'),
      isHarmless: readsInputOnly,
    },
  ],
])

/** Judges a call of sed, awk or jq; nothing for other programs, and where the text may do more than to show something. */
export function judgeFilter(name: string, words: readonly ShellWord[], scene: Scene): ShellVerdict | undefined {
  const filter = FILTERS.get(name)
  const given = words.slice(1)
  if (!filter || given.some(mayBecomeOption)) return undefined
  const read = readArguments(filter.options, given)
  if (!read) return undefined
  const programs = read.options.flatMap(({ name: option, value }) =>
    value && filter.programs?.test(option) ? [value] : [],
  )
  const files = programs.length ? read.operands : read.operands.slice(1)
  const all = programs.length ? programs : read.operands.slice(0, 1)
  // A subcommand may stand in front of the program, which then looks like a file.
  const texts = name === 'yq' ? read.operands : all
  if (!all.length || !texts.every((program) => !program.isPattern && filter.isHarmless(program.text))) return undefined
  return worstOf(files, (file) => judgeFileRead(file, scene))
}

const DATE = optionTable('uRjn dIr: --date= --utc --universal --iso-8601[=] --rfc-3339= --rfc-email --reference=')

/** Whether it only tells about time or processes. */
export function tellsOnly(name: string, words: readonly ShellWord[]): boolean {
  const given = words.slice(1)
  if (given.some(mayBecomeOption)) return false
  if (name === 'date') {
    const plain = given.map((word) => (word.text.startsWith('-I') ? { ...word, text: '-u' } : word))
    return readArguments(DATE, plain)?.operands.every(({ text }) => text.startsWith('+')) ?? false
  }
  // The letter "e" without a dash, and "E" with one, show the environment of each process.
  return (
    name === 'ps' &&
    !given.some(({ text }) => text.includes('environ')) &&
    given.every(({ text }) =>
      /^(?:-[A-DF-Za-z]+|[a-df-zA-Z]+|[\d,]+|[a-z]+(?:=|,[a-z,=]*)|--(?:sort=[\w,+%-]+|no-headers|forest))$/.test(text),
    )
  )
}
