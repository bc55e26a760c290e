import { tokenize } from '../reading/script'
import type { ShellWord } from '../reading/types'
import { executableName } from './names'
import { type OptionTable, optionTable, readArguments } from './options'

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
  env: wrapper('i0v uCS: --ignore-environment --null --debug --unset= --chdir= --split-string=', { takesAssignments: true }),
  sudo: wrapper('AbEHnPSkBN ughpCDRTrt: --user= --group= --chdir= --preserve-env[=] --non-interactive --stdin --set-home', {
    takesAssignments: true,
  }),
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
const HARMLESS_VARIABLES = /^(?:LC_\w+|LANG|TZ|CI|COLUMNS|LINES|TERM|NO_COLOR|FORCE_COLOR|CLICOLOR|GIT_OPTIONAL_LOCKS)=[\w.:/+-]*$/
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
}

/** Takes programs such as env, timeout and sudo away from the front of a command. */
export function unwrapCommand(words: readonly ShellWord[]): UnwrappedCommand {
  const directories: ShellWord[] = []
  let isPlain = true
  let rest = words
  for (;;) {
    const name = executableName(rest[0]?.text ?? '')
    const found = Object.hasOwn(WRAPPERS, name) && !rest[0]?.unknown ? WRAPPERS[name] : undefined
    // Alone, or asked where a command lies, such a program has a meaning of its own.
    if (!found || rest.length < 2 || (name === 'command' && /^-[vV]/.test(rest[1]?.text ?? ''))) break
    if (name === 'sudo' || name === 'doas') isPlain = false
    const read = readArguments(found.options, rest.slice(1), true)
    if (!read) {
      // What it does with its options is unknown, but the command is among the words.
      isPlain = false
      const next = rest.findIndex((word, index) => index > 0 && /^[^-=]+$/.test(word.text))
      rest = next < 0 ? [] : rest.slice(next)
      continue
    }
    let own = read.operands.slice(found.operands ?? 0)
    for (const { name: option, value } of read.options) {
      if (option === '-u' && name === 'env') continue
      if (/^(?:-C|-D|--chdir)$/.test(option) && value && name !== 'doas') directories.push(value)
      else if (/^(?:-S|--split-string)$/.test(option) && value) {
        isPlain = false
        own = [...tokenize(value.text), ...own]
      }
    }
    if (found.takesAssignments) {
      const command = own.findIndex((word) => !/^\w+=/.test(word.text))
      const assignments = own.slice(0, command < 0 ? own.length : command)
      if (!assignments.every(isHarmlessAssignment)) isPlain = false
      own = own.slice(assignments.length)
      // It then shows the environment.
      if (!own.length) return { words: rest.slice(0, 1), isPlain, directories }
    }
    rest = own
  }
  return { words: rest, isPlain, directories }
}
