import { tokenize } from '../reading/shellScript'
import type { ShellWord } from '../reading/types'
import { executableName, installedName } from './knownPrograms'
import { isKnownUpTo, type OptionTable, optionTable, readArguments } from './options'

interface Wrapper {
  readonly options: OptionTable
  /** Operands of its own that stand before the command. */
  readonly operands?: number
  readonly takesAssignments?: boolean
}

const wrapper = (notation = '--', more: Omit<Wrapper, 'options'> = {}): Wrapper => ({
  options: optionTable(notation),
  ...more,
})

/** Programs that run the rest of their words as a command. */
const WRAPPERS: Readonly<Record<string, Wrapper>> = {
  env: wrapper('i0v uCS: --ignore-environment --null --debug --unset= --chdir= --split-string=', {
    takesAssignments: true,
  }),
  sudo: wrapper(
    'AbEHnPSkBN ughpCDRTrt: --user= --group= --chdir= --preserve-env[=] --non-interactive --stdin --set-home',
    {
      takesAssignments: true,
    },
  ),
  doas: wrapper('n uC:'),
  nice: wrapper('0123456789 n: --adjustment='),
  ionice: wrapper('t cn: --class= --classdata= --ignore'),
  nohup: wrapper(),
  setsid: wrapper('cfw --ctty --fork --wait'),
  stdbuf: wrapper('ioe: --input= --output= --error='),
  time: wrapper('pv --portability --verbose'),
  timeout: wrapper('fv ks: --kill-after= --signal= --foreground --preserve-status --verbose', { operands: 1 }),
  command: wrapper('p'),
  builtin: wrapper(),
  exec: wrapper('cl a:'),
  noglob: wrapper(),
  nocorrect: wrapper(),
  busybox: wrapper(),
  toybox: wrapper(),
}

/** What these change is how the output looks. */
const HARMLESS_VARIABLES =
  /^(?:(?:LC_\w+|LANG|TERM)=[\w.:@-]*|TZ=[\w:/+-]*|(?:CI|COLUMNS|LINES|NO_COLOR|FORCE_COLOR|CLICOLOR|GIT_OPTIONAL_LOCKS)=(?:\d+|true|false)?)$/
const NO_PAGER = /^(?:GIT_)?PAGER=(?:cat)?$/

export const isHarmlessAssignment = ({ text, unknown }: ShellWord): boolean =>
  !unknown && (HARMLESS_VARIABLES.test(text) || NO_PAGER.test(text))

export interface UnwrappedCommand {
  /** From the program that really runs; empty when there is none. */
  readonly words: readonly ShellWord[]
  /** False when the wrappers change who runs it, with what, or can't be read. */
  readonly isPlain: boolean
  /** Where it runs, seen from where the wrapper does. */
  readonly directories: readonly ShellWord[]
  /** There are more wrappers than anybody needs. */
  readonly isEndless?: boolean
}

const MAX_DEPTH = 16

/** Takes programs such as env, timeout and sudo away from the front of a command. */
export function unwrapCommand(words: readonly ShellWord[]): UnwrappedCommand {
  let whole: UnwrappedCommand = { words, isPlain: true, directories: [] }
  let depth = 0
  for (let next = unwrapOnce(words); next; next = unwrapOnce(next.words)) {
    if (++depth > MAX_DEPTH) return { ...whole, isEndless: true }
    whole = {
      words: next.words,
      isPlain: whole.isPlain && next.isPlain,
      directories: [...whole.directories, ...next.directories],
    }
  }
  return whole
}

function unwrapOnce(words: readonly ShellWord[]): UnwrappedCommand | undefined {
  const [program, first] = words
  const name = executableName(program?.text ?? '')
  const found = Object.hasOwn(WRAPPERS, name) ? WRAPPERS[name] : undefined
  // Alone, or asked where a command lies, such a program has a meaning of its own.
  if (!program || !first || !found || (name === 'command' && /^-[vV]/.test(first.text))) return undefined
  const read = readArguments(found.options, words.slice(1), true)
  if (!read) {
    // What it does with its options is unknown, but the command is among the words.
    const next = words.findIndex((word, index) => index > 0 && /^[^-=]+$/.test(word.text))
    return { words: next < 0 ? [] : words.slice(next), isPlain: false, directories: [] }
  }
  const valuesOf = (names: RegExp) =>
    read.options.flatMap((option) => (names.test(option.name) && option.value ? [option.value] : []))
  const texts = name === 'env' ? valuesOf(/^(?:-S|--split-string)$/) : []
  const operands = read.operands.slice(found.operands ?? 0)
  const own = [...texts.flatMap((text) => tokenize(text.text)), ...operands]
  const command = found.takesAssignments ? own.findIndex((word) => !/^\w+=/.test(word.text)) : 0
  const assignments = own.slice(0, command < 0 ? own.length : command)
  const isInstalled = installedName(program.text) !== undefined && !program.unknown
  return {
    // Without a command, env shows the environment.
    words: command < 0 ? [program] : own.slice(command),
    isPlain:
      isInstalled &&
      name !== 'sudo' &&
      name !== 'doas' &&
      !texts.length &&
      isKnownUpTo(words, operands) &&
      assignments.every(isHarmlessAssignment),
    directories: valuesOf(name === 'env' ? /^(?:-C|--chdir)$/ : /^(?:-D|--chdir)$/),
  }
}
