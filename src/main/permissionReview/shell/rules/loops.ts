import { executableName } from '../programs/knownPrograms'
import { plainWord, type ShellCommand, type ShellScript, type ShellWord } from '../reading/types'

/** More loops, or more values of one, than anybody writes by hand. */
const MAX_LOOPS = 2
const MAX_VALUES = 8
/** Names that no shell gives a meaning to. */
const PLAIN_NAME = /^(?:[a-z]|file|dir|folder|name|item|pkg|package|module|src|test)$/
/** These can give a variable another value. */
const SETS_VARIABLES = new Set(
  'read mapfile readarray getopts eval source . export declare typeset local readonly unset let trap alias vared'.split(
    ' ',
  ),
)

/**
 * For "for f in *.ts; do wc -l "$f"; done" the same script with each value in the place of its variable; nothing where there
 * is no such loop, or where something else may set the variable.
 */
export function scriptsOfLoop(script: ShellScript): readonly ShellScript[] | undefined {
  const { commands } = script
  const loops = commands.filter(isLoop)
  const at = commands.findIndex(isLoop)
  const loop = commands[at]
  if (!loop || !script.isReadable || loops.length > MAX_LOOPS) return undefined
  const [, variable, , ...values] = loop.words
  const name = variable?.text ?? ''
  const isKnown = values.every(({ unknown, scripts }) => !unknown && !scripts.length)
  const isOnlyOne = loops.every((other) => other === loop || other.words[1]?.text !== name)
  if (!isKnown || !isOnlyOne || values.length > MAX_VALUES || commands.some((one) => maySet(name, one)))
    return undefined
  const header: ShellCommand = { ...loop, words: [plainWord(':'), ...values] }
  return values.map((value) => ({
    ...script,
    commands: commands.map((one, index) => (index < at ? one : index === at ? header : withValue(one, name, value))),
  }))
}

const isLoop = ({ words, isGrouped }: ShellCommand) =>
  isGrouped &&
  words[0]?.text === 'for' &&
  words[2]?.text === 'in' &&
  words.length > 3 &&
  PLAIN_NAME.test(words[1]?.text ?? '')

function maySet(name: string, { words, assignments }: ShellCommand): boolean {
  const program = executableName(words[0]?.text ?? '')
  return (
    SETS_VARIABLES.has(program) ||
    (program === 'printf' && words.some(({ text }) => text.startsWith('-v'))) ||
    assignments.some(({ text }) => text.startsWith(`${name}=`) || text.startsWith(`${name}+`)) ||
    [...words, ...assignments].some(({ text }) => text.includes(`\${${name}`) && !text.includes(`\${${name}}`))
  )
}

/** Only where the shell makes one word of it: without quotes, a name with blanks becomes several. */
function withValue(command: ShellCommand, name: string, value: ShellWord): ShellCommand {
  const isVariable = (word: ShellWord) => word.isQuotedVariable && /\w+/.exec(word.text)?.[0] === name
  return { ...command, words: command.words.map((word) => (isVariable(word) ? value : word)) }
}
