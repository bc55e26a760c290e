import type { ShellWord } from '../reading/types'
import { findExecCommands, findsOnly, withoutExecCommands } from './find'
import { executableName } from './knownPrograms'
import { SHELL_EXECUTORS, shellSource } from './shells'
import { xargsCommand } from './xargs'

/** What a program runs in its turn. */
export interface Payloads {
  /** Texts for a shell. */
  readonly texts: readonly ShellWord[]
  readonly commands: readonly (readonly ShellWord[])[]
  /** Nothing else comes of it, so that it is as harmless as what it runs. */
  readonly isAll: boolean
  /** There is more that can't be read. */
  readonly isUnreadable?: boolean
  /** It runs them somewhere else. */
  readonly isElsewhere?: boolean
}

/** Programs that run others after options of many kinds. */
const RUNNERS = new Set(
  'parallel watch flock script strace ltrace chroot unshare ssh docker podman entr su runuser chrt taskset npx start cmd'.split(
    ' ',
  ),
)
const WORTH_JUDGING = new Set([
  ...SHELL_EXECUTORS,
  ...'git rm curl wget cat dd find xargs env printenv eval pwsh powershell'.split(' '),
])

/** The commands inside a command; nothing for a program that runs no other. `input` is the text that it is fed. */
export function payloadsOf(words: readonly ShellWord[], input: ShellWord | undefined): Payloads | undefined {
  const name = executableName(words[0]?.text ?? '')
  if (SHELL_EXECUTORS.has(name)) return payloadOfShell(words, input)
  if (name === 'eval') return { texts: [joinWords(words.slice(1))], commands: [], isAll: true }
  if (name === 'trap') {
    const [text, ...signals] = words.slice(1).filter((word) => word.text !== '--')
    // A complaint about a signal would show the value of a variable.
    return { texts: text ? [text] : [], commands: [], isAll: signals.every(({ unknown }) => !unknown) }
  }
  if (name === 'xargs') {
    const command = xargsCommand(words)
    return command ? { texts: [], commands: command.length ? [command] : [], isAll: true } : runnerPayloads(words)
  }
  if (name === 'find') {
    const found = findExecCommands(words)
    return {
      texts: [],
      commands: found.map((one) => one.words),
      isAll: findsOnly(withoutExecCommands(words)),
      isElsewhere: found.some((one) => one.isInMatchFolder),
    }
  }
  return RUNNERS.has(name) ? runnerPayloads(words) : undefined
}

function payloadOfShell(words: readonly ShellWord[], input: ShellWord | undefined): Payloads {
  const source = shellSource(words)
  if (source.kind === 'text') return { texts: [source.text], commands: [], isAll: source.isPlain }
  if (source.kind === 'input' && input) return { texts: [input], commands: [], isAll: source.isPlain }
  return { texts: [], commands: [], isAll: false, isUnreadable: source.kind === 'unreadable' }
}

function runnerPayloads(words: readonly ShellWord[]): Payloads {
  const start = words.findIndex((word, index) => index > 0 && WORTH_JUDGING.has(executableName(word.text)))
  // Some take the whole command as one word.
  const texts = words.slice(1, start < 0 ? undefined : start).filter((word) => /\s/.test(word.text))
  return { texts, commands: start < 0 ? [] : [words.slice(start)], isAll: false }
}

function joinWords(words: readonly ShellWord[]): ShellWord {
  const unknown = words.find((word) => word.unknown)?.unknown
  const isPattern = words.some((word) => word.isPattern)
  return { text: words.map((word) => word.text).join(' '), isPattern, scripts: [], ...(unknown && { unknown }) }
}
