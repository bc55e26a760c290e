import { takesSecretVariable } from '../credentials/credentialCommands'
import type { ShellWord } from '../reading/types'

// Some shells calculate with what these are given in place of a number. A calculation can set variables, such as the one
// that tells where programs lie, and it runs commands that stand in brackets.

const TAKES_NUMBERS = /^(?:exit|return|break|continue|wait)$/

/** Whether a call sets and runs nothing by what it calculates; nothing for programs that don't calculate. */
export function calculatesPlainly(name: string, given: readonly ShellWord[]): boolean | undefined {
  if (TAKES_NUMBERS.test(name)) return given.every(isNumber)
  if (name === 'test' || name === '[') return isPlainTest(given)
  return name === 'printf' ? printsPlainly(given) : undefined
}

const isNumber = ({ text, scripts }: ShellWord) => !scripts.length && /^%?\d+$|^\$\(\)$/.test(text)

/** Its first word could be an option that sets a variable. */
const printsPlainly = ([format, ...values]: readonly ShellWord[]) =>
  format !== undefined &&
  !format.unknown &&
  !format.isPattern &&
  !format.text.startsWith('-') &&
  (/^(?:[^%]|%-?\d*(?:\.\d+)?[sbcq%])*$/.test(format.text) || values.every(({ text }) => /^-?[\d.]+$/.test(text)))

const TESTS = /^-(?:[bcdefghknprstuwxzGLNOSao]|eq|ne|lt|le|gt|ge|nt|ot|ef)$/
const COMPARES_NUMBERS = /^-(?:eq|ne|lt|le|gt|ge)$/

function isPlainTest(given: readonly ShellWord[]): boolean {
  // A complaint about the test would show the value of a variable.
  if (given.some(takesSecretVariable) && !/^-[nz]$/.test(given[0]?.text ?? '')) return false
  return given.every((word, index) => {
    const { text, isPattern } = word
    const [before = '', after = ''] = [given[index - 1]?.text, given[index + 1]?.text]
    if (isPattern || (/^-[a-zA-Z]/.test(text) && !TESTS.test(text))) return false
    if (before === '-t') return isNumber(word) || text === ']'
    return !(COMPARES_NUMBERS.test(before) || COMPARES_NUMBERS.test(after)) || !/[=[]|\+\+|--/.test(text)
  })
}
