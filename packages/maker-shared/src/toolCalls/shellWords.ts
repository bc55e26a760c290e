/*
 * Splits command lines into pieces and words, and finds the script inside a shell call. Two
 * readers serve different needs: one pair cuts a whole text into commands and words, while the
 * POSIX reader takes a single token and reports where it ended, so that the wrapper functions can
 * step from shell to flag to script. Readers answer undefined when a quote stays open, and the
 * display function falls back to the command as given when neither kind of wrapper fits.
 */
import { baseName } from '../paths'

// Reads shell commands for display only: nothing here decides what may run.

export interface ShellToken {
  /** Without its quotes. */
  readonly text: string
  /** An unquoted "<", ">" or "(" is in it. */
  readonly unquotedMeta: boolean
  /**
   * Set by an opening quote, even when nothing stands inside.
   */
  readonly hasQuoted: boolean
}

interface PosixToken {
  readonly text: string
  /** The index after the token. */
  readonly end: number
  readonly quoted: boolean
  /**
   * Together with `quoted` this reveals mixed tokens: `'a'b` sets both.
   */
  readonly hasUnquotedLiteral: boolean
}

/** The pieces of a command between top-level separators; nothing when it cannot be told. */
export function splitTopLevel(text: string, separators: readonly string[]): readonly string[] | undefined {
  const pieces: string[] = []
  let piece = ''
  let quote = ''
  for (let i = 0; i < text.length; ) {
    const character = text.charAt(i)
    if (quote) {
      // A double quote behind a backslash doesn't close the string; a single quote closes
      // regardless, as in a POSIX shell.
      if (character === quote && !(quote === '"' && text[i - 1] === '\\')) quote = ''
    } else if (character === '\\') {
      // The backslash and the character after it are copied as a pair, so `\;` doesn't separate.
      piece += text.slice(i, i + 2)
      i += 2
      continue
    } else if (character === '"' || character === "'") {
      quote = character
    } else {
      // With only `|` asked for, `a || b` would be cut like a pipe, so the caller gets no answer
      // instead.
      if (text.startsWith('||', i) && !separators.includes('||')) return undefined
      // The first match in the given order wins: callers must list `&&` before `&`.
      const separator = separators.find((one) => text.startsWith(one, i))
      // The `&` in `2>&1` and `&>` belongs to a redirection and must not end the command.
      const isRedirection = separator === '&' && (text[i - 1] === '>' || text[i + 1] === '>')
      if (separator && !isRedirection) {
        pieces.push(piece)
        piece = ''
        i += separator.length
        continue
      }
    }
    piece += character
    i++
  }
  if (quote) return undefined
  return [...pieces, piece].map((one) => one.trim()).filter(Boolean)
}

/**
 * A backslash before anything else stays in the word, which keeps `C:\dir` whole.
 */
const ESCAPABLE = /[\s"'\\<>();&|]/

/** The words of a simple command; nothing when a quote stays open. */
export function tokenize(text: string): readonly ShellToken[] | undefined {
  const tokens: ShellToken[] = []
  let token: { text: string; unquotedMeta: boolean; hasQuoted: boolean } | null = null
  let quote = ''
  // A token begins only when something belongs to it, so runs of blanks make no empty words.
  const current = () => {
    token ??= { text: '', unquotedMeta: false, hasQuoted: false }
    return token
  }
  for (let i = 0; i < text.length; i++) {
    const character = text.charAt(i)
    const next = text.charAt(i + 1)
    if (quote) {
      if (character === quote) quote = ''
      else if (quote === '"' && character === '\\' && next === '"') current().text += text.charAt(++i)
      else current().text += character
    } else if (character === '"' || character === "'") {
      quote = character
      // Starting the token at the quote itself makes `''` count as an empty word.
      current().hasQuoted = true
    } else if (character === '\\' && ESCAPABLE.test(next)) {
      current().text += text.charAt(++i)
    } else if (/\s/.test(character)) {
      if (token) tokens.push(token)
      token = null
    } else {
      // Quoted characters never get here, so `"a > b"` leaves the mark unset.
      if ('<>('.includes(character)) current().unquotedMeta = true
      current().text += character
    }
  }
  if (quote) return undefined
  if (token) tokens.push(token)
  return tokens
}

/** One token as a POSIX shell reads it. */
function readPosixShellToken(text: string, start: number): PosixToken | undefined {
  let i = skipBlanks(text, start)
  if (i >= text.length) return undefined
  let value = ''
  let quote = ''
  let quoted = false
  let hasUnquotedLiteral = false
  for (; i < text.length; i++) {
    const character = text.charAt(i)
    const next = text[i + 1]
    if (quote === "'") {
      if (character === "'") quote = ''
      else value += character
    } else if (character === '\\') {
      if (next === undefined) return undefined
      // Inside double quotes a backslash escapes only these characters: `"a\d"` keeps its
      // backslash, `"a\$"` loses it.
      const isEscape = !quote || '$`"\\\n'.includes(next)
      if (isEscape) i++
      // An escaped line break continues the line, so both characters vanish.
      if (next !== '\n' || !isEscape) value += isEscape ? next : character
      if (!quote) hasUnquotedLiteral ||= next !== '\n'
    } else if (quote) {
      if (character === quote) quote = ''
      else value += character
    } else if (character === '"' || character === "'") {
      quote = character
      quoted = true
    } else if (/\s/.test(character)) {
      break
    } else {
      value += character
      hasUnquotedLiteral = true
    }
  }
  return quote ? undefined : { text: value, end: i, quoted, hasUnquotedLiteral }
}

const POSIX_SHELLS = new Set(['sh', 'bash', 'zsh', 'dash', 'ksh', 'ash'])

/** The script that a shell wrapper such as `bash -lc "…"` runs: what the user wants to see. */
export function displayCommandFromPosixShellWrapper(command: string): string | undefined {
  let token = readPosixShellToken(command, 0)
  // One `env` is skipped, as in `/usr/bin/env bash -c ls`; the following token must then be the
  // shell.
  if (token && baseName(token.text) === 'env') token = readPosixShellToken(command, token.end)
  if (!token || !POSIX_SHELLS.has(baseName(token.text))) return undefined
  const flag = readPosixShellToken(command, token.end)
  if (!flag || (flag.text !== '-lc' && flag.text !== '-c')) return undefined
  const script = readPosixShellToken(command, flag.end)
  // Words behind the script are arguments to it, and showing the script alone would hide them.
  if (!script?.text || command.slice(script.end).trim()) return undefined
  // A script has to be either wholly quoted or made of plain characters. `'a'b` is neither, so it
  // isn't unwrapped.
  const isClear = script.quoted ? !script.hasUnquotedLiteral : /^[\w./:@%+=,-]+$/.test(script.text)
  return isClear ? script.text : undefined
}

const POWERSHELL = /(?:^|[\\/"'])(?:powershell|pwsh)(?:\.exe)?["']?$/i
/** These change nothing of what runs. Behind anything else, "-c" can belong to another command. */
const POWERSHELL_START = /^-no(?:profile|logo|ninteractive)$/i

function displayCommandFromPowerShellWrapper(command: string): string | undefined {
  const program = readPosixShellToken(command, 0)
  // Tested on the raw text, because the POSIX reader drops the backslashes of an unquoted Windows
  // path.
  if (!program || !POWERSHELL.test(command.slice(0, program.end))) return undefined
  let flag = readPosixShellToken(command, program.end)
  // Stops at the first other flag, so in `powershell -File run.ps1 -c ls` the `-c` is not taken
  // for PowerShell's own.
  while (flag && POWERSHELL_START.test(flag.text)) flag = readPosixShellToken(command, flag.end)
  if (!flag || !/^-c(?:ommand)?$/i.test(flag.text)) return undefined
  const script = readPosixShellToken(command, flag.end)
  return script?.text && !command.slice(script.end).trim() ? script.text : undefined
}

/** A command as the user would write it, without the shell that runs it. */
export const displayCommand = (command: string): string =>
  displayCommandFromPosixShellWrapper(command) ?? displayCommandFromPowerShellWrapper(command) ?? command

function skipBlanks(text: string, start: number): number {
  let i = start
  while (i < text.length && /\s/.test(text.charAt(i))) i++
  return i
}
