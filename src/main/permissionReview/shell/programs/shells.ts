import type { ShellWord } from '../reading/types'

export const SHELL_EXECUTORS = new Set(['sh', 'bash', 'dash', 'zsh', 'ksh', 'ash'])
const SHELL_VALUELESS_LONG_OPTIONS = new Set([
  '--login',
  '--norc',
  '--noprofile',
  '--posix',
  '--verbose',
  '--noediting',
])
/** The last letter of a cluster may be an "o", whose value is the next word. */
const SHELL_VALUELESS_SHORT_FLAGS = /^[-+][abefhiklmnprstuvxBCEHPc]*o?$/
/** Of these, and of the settings that have a name, those that don't change how a command is read. */
const PLAIN_FLAGS = /^[-+][cefluvx]*o?$/
export const PLAIN_SETTING = /^(?:pipefail|errexit|nounset|xtrace|verbose|noglob)$/

export type ShellSource =
  /** A text that the shell runs, in the common way or in one that its options change. */
  | { readonly kind: 'text'; readonly text: ShellWord; readonly isPlain: boolean }
  | { readonly kind: 'input'; readonly isPlain: boolean }
  | { readonly kind: 'file' }
  | { readonly kind: 'unreadable' }

/** Where a call of a shell, given by all its words, takes its commands from. */
export function shellSource(words: readonly ShellWord[]): ShellSource {
  let takesText = false
  let readsInput = false
  let isPlain = true
  for (let at = 1; at < words.length; at++) {
    const word = words[at]
    if (!word) break
    const { text } = word
    if (text === '--' || text === '-') at++
    else if (text.startsWith('--')) {
      if (!SHELL_VALUELESS_LONG_OPTIONS.has(text)) return { kind: 'unreadable' }
      continue
    } else if (/^[-+]/.test(text)) {
      if (!SHELL_VALUELESS_SHORT_FLAGS.test(text) || word.isPattern) return { kind: 'unreadable' }
      if (text.startsWith('-') && text.includes('c')) takesText = true
      if (text.startsWith('-') && text.includes('s')) readsInput = true
      if (!PLAIN_FLAGS.test(text)) isPlain = false
      if (text.endsWith('o') && !PLAIN_SETTING.test(words[++at]?.text ?? '')) isPlain = false
      continue
    }
    const source = words[at]
    if (!source) break
    if (takesText) {
      // The first word behind the text stands in every complaint of the shell.
      const isNamed = words.slice(at + 1).every(({ unknown }) => unknown !== 'variable')
      return { kind: 'text', text: source, isPlain: isPlain && isNamed }
    }
    return readsInput ? { kind: 'input', isPlain } : { kind: 'file' }
  }
  return takesText ? { kind: 'unreadable' } : { kind: 'input', isPlain }
}
