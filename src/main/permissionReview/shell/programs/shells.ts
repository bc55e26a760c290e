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

export type ShellSource =
  /** A text that the shell runs. */
  | { readonly kind: 'text'; readonly text: ShellWord }
  | { readonly kind: 'input' }
  | { readonly kind: 'file' }
  | { readonly kind: 'unreadable' }

/** Where a call of a shell, given by all its words, takes its commands from. */
export function shellSource(words: readonly ShellWord[]): ShellSource {
  let takesText = false
  let readsInput = false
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
      if (text.endsWith('o')) at++
      continue
    }
    const source = words[at]
    if (!source) break
    if (takesText) return { kind: 'text', text: source }
    return { kind: readsInput ? 'input' : 'file' }
  }
  return { kind: takesText ? 'unreadable' : 'input' }
}
