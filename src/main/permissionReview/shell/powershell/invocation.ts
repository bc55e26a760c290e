import { quoteForShell } from '@marnu/maker-shared/shellQuotes'
import { executableName } from '../programs/knownPrograms'
import type { ShellWord } from '../reading/types'

const ENCODED = '-encodedcommand'
/** Options that may stand before the script. Their beginnings stand for them, too. */
const FLAGS = ['-noprofile', '-noninteractive', '-nologo', '-noexit', '-login', '-mta', '-sta']
const WITH_VALUE = ['-executionpolicy', '-ep', '-outputformat', '-of', '-inputformat', '-if', '-version']
/** With these, the script runs somewhere else or after something else. */
const CHANGING = [
  '-workingdirectory',
  '-wd',
  '-windowstyle',
  '-configurationname',
  '-configurationfile',
  '-settingsfile',
]

export type PowerShellCall =
  /** The script that is given on the command line. */
  | { readonly kind: 'script'; readonly text: string; readonly isKnown: boolean }
  | { readonly kind: 'encoded' }
  | { readonly kind: 'other' }

/** What a call of PowerShell runs; nothing for other programs. */
export function powerShellCommandPayload(words: readonly ShellWord[]): PowerShellCall | undefined {
  const name = executableName(words[0]?.text ?? '')
  if (name !== 'pwsh' && name !== 'powershell') return undefined
  let isPlain = true
  for (let at = 1; at < words.length; at++) {
    // It also takes a slash, and the longer dashes.
    const written = (words[at]?.text ?? '').replace(/^(?:--?|[/\u2013-\u2015])(?=[a-z])/i, '-')
    const [option = '', attached] = written.toLowerCase().startsWith('-') ? splitOnce(written) : []
    const key = option.toLowerCase()
    const script = (from: number, first?: string): PowerShellCall => {
      const rest = words.slice(from)
      const text = [...(first === undefined ? [] : [first]), ...rest.map((word) => word.text)].join(' ')
      return {
        kind: 'script',
        text,
        isKnown: isPlain && text !== '-' && !rest.some((word) => word.unknown || word.isPattern),
      }
    }
    if (key.length > 1 && (ENCODED.startsWith(key) || key === '-ec')) return { kind: 'encoded' }
    if (key.length > 1 && ('-command'.startsWith(key) || '-commandwithargs'.startsWith(key) || key === '-cwa')) {
      return script(at + 1, attached)
    }
    // Only the older one takes other words for a script.
    if (!key) return name === 'powershell' ? script(at) : { kind: 'other' }
    const isAmong = (names: readonly string[]) => names.some((one) => one.startsWith(key))
    const isChanging = isAmong(CHANGING)
    isPlain &&= !isChanging && isAmong([...FLAGS, ...WITH_VALUE])
    if ((isChanging || isAmong(WITH_VALUE)) && attached === undefined) at++
  }
  return { kind: 'other' }
}

function splitOnce(option: string): readonly [string, string?] {
  const end = option.indexOf('=')
  return end < 0 ? [option] : [option.slice(0, end), option.slice(end + 1)]
}

/** The call by which a text for PowerShell is judged like any other command. */
export const powerShellExecCommand = (command: string): string =>
  command.trim() && `pwsh -Command ${quoteForShell(command, false)}`
