import { decodeAnsiQuote } from './ansiQuote'
import type { Cursor } from './scriptCursor'
import type { ShellScript, ShellWord } from './types'

const PLAIN = /[^ \t\n'"\\$`<>()|&;*?[{~]+/y
const PLAIN_IN_DOUBLE_QUOTES = /[^"\\$`]+/y
const PLAIN_IN_HERE_DOCUMENT = /[^\\$`]+/y
const SINGLE_QUOTED = /'[^']*'/y
const ANSI_QUOTED = /\$'(?:[^'\\]|\\[\s\S])*'/y
const BACKTICKS = /`(?:[^`\\]|\\[\s\S])*`/y
/** Braces in which there is nothing to choose from, such as those of "HEAD@{1}" and the marks of find and xargs. */
const LONE_BRACES = /\{[\w-]*\}(?=[^ \t\n;|&)<>,}'"\\$`]*(?:[ \t\n;|&)<>]|$))/y

/** Of the exit code, the number of arguments, the ids of processes and a sum it is known that they are numbers. */
const NUMBER = /\$(?:[?#$!]|\(\([\d+*/% -]*\)\))/y
const VARIABLE = /\$(?:[A-Za-z_]\w*|[\d@*_-]|\{#?\w+(?:\[[@*\d]\])?(?:(?::?[-+?]|%%?|##?)[\w./*:-]*)?\})/y

interface Draft {
  text: string
  unknown?: 'variable' | 'output'
  isPattern: boolean
  scripts: ShellScript[]
  /** A quoted sign in it would be a wildcard if it weren't quoted. */
  hasQuotedWildcard: boolean
}

const startDraft = (): Draft => ({ text: '', isPattern: false, scripts: [], hasQuotedWildcard: false })

function finish(word: Draft): ShellWord {
  // Which of the signs are wildcards can't be told from the text any more.
  if (word.isPattern && word.hasQuotedWildcard) word.unknown ??= 'output'
  return word
}

/** Reads the word that begins here, up to a blank or an operator. */
export function readWord(cursor: Cursor): ShellWord {
  const word = startDraft()
  for (const start = cursor.at; !cursor.isAtEnd; ) {
    const plain = cursor.take(PLAIN)
    if (plain !== undefined) {
      word.text += plain
      continue
    }
    const character = cursor.next
    if (character === "'") addQuoted(word, takeSingleQuoted(cursor))
    else if (character === '"') readDoubleQuoted(cursor, word)
    else if (character === '\\') {
      addQuoted(word, takeEscaped(cursor))
    } else if (character === '$' || character === '`') readExpansion(cursor, word, false)
    else if ((character === '<' || character === '>') && cursor.text[cursor.at + 1] === '(') {
      cursor.at += 2
      addSubstitution(word, cursor.readSubstitution())
    } else if (character === '{') {
      const lone = cursor.take(LONE_BRACES)
      if (lone === undefined) word.isPattern = cursor.text.charAt(cursor.at + 1).trim() !== '' || word.isPattern
      word.text += lone ?? take(cursor)
    } else if (character === '~') {
      if (cursor.at === start || /[=:]$/.test(word.text)) word.isPattern = true
      word.text += take(cursor)
    } else if (character === '*' || character === '?' || character === '[') {
      // A lone bracket is a program.
      if (character !== '[' || !/^(?:[ \t\n]|$)/.test(cursor.text.charAt(cursor.at + 1)) || cursor.at !== start)
        word.isPattern = true
      word.text += take(cursor)
    } else break
  }
  return finish(word)
}

/** A text in which only expansions are replaced. */
export function readHereDocument(cursor: Cursor): ShellWord {
  const word = startDraft()
  readExpandedText(cursor, word, PLAIN_IN_HERE_DOCUMENT)
  return finish(word)
}

function take(cursor: Cursor): string {
  const character = cursor.next
  cursor.at++
  return character
}

function addQuoted(word: Draft, text: string): void {
  word.text += text
  if (/[*?[{~]/.test(text)) word.hasQuotedWildcard = true
}

function takeSingleQuoted(cursor: Cursor): string {
  const quoted = cursor.take(SINGLE_QUOTED)
  if (quoted !== undefined) return quoted.slice(1, -1)
  return takeRest(cursor).slice(1)
}

function takeRest(cursor: Cursor): string {
  cursor.doubt()
  const rest = cursor.text.slice(cursor.at)
  cursor.at = cursor.text.length
  return rest
}

function takeEscaped(cursor: Cursor): string {
  const character = cursor.text.charAt(cursor.at + 1)
  // A line that goes on within a word may join what has a meaning only together, such as "$" and a name.
  if (!character || character === '\n') cursor.doubt()
  cursor.at += 2
  return character === '\n' ? '' : character
}

function readDoubleQuoted(cursor: Cursor, word: Draft): void {
  cursor.at++
  readExpandedText(cursor, word, PLAIN_IN_DOUBLE_QUOTES)
  if (cursor.isAtEnd) cursor.doubt()
  cursor.at++
}

/** Up to a closing quote, where the pattern for plain text stops at one. */
function readExpandedText(cursor: Cursor, word: Draft, plainText: RegExp): void {
  while (!cursor.isAtEnd) {
    const plain = cursor.take(plainText)
    if (plain !== undefined) addQuoted(word, plain)
    else if (cursor.next === '"') return
    else if (cursor.next !== '\\') readExpansion(cursor, word, true)
    else if (/[$`\\\n]/.test(cursor.text.charAt(cursor.at + 1))) word.text += takeEscaped(cursor)
    else {
      const isQuote = cursor.text.charAt(cursor.at + 1) === '"' && plainText === PLAIN_IN_DOUBLE_QUOTES
      word.text += isQuote ? takeEscaped(cursor) : take(cursor)
    }
  }
}

function readExpansion(cursor: Cursor, word: Draft, isQuoted: boolean): void {
  const isNumber = cursor.take(NUMBER) !== undefined
  const variable = isNumber ? undefined : cursor.take(VARIABLE)
  // Zsh calculates what stands in brackets behind a variable, and a calculation can set others.
  if ((isNumber || variable !== undefined) && cursor.next === '[') cursor.doubt()
  if (isNumber) addSubstitution(word, undefined)
  else if (variable !== undefined) {
    word.text += variable
    word.unknown = 'variable'
  } else if (cursor.next === '`') readBackticks(cursor, word, isQuoted)
  else readSubstitution(cursor, word, isQuoted)
}

function readSubstitution(cursor: Cursor, word: Draft, isQuoted: boolean): void {
  const follower = cursor.text.charAt(cursor.at + 1)
  if (follower === '(') {
    // A calculation can set variables, such as the one that tells where programs lie.
    if (cursor.text.charAt(cursor.at + 2) === '(') cursor.doubt()
    cursor.at += 2
    addSubstitution(word, cursor.readSubstitution())
  } else if (follower === "'" && !isQuoted) readAnsiQuoted(cursor, word)
  else if (follower === '"' && !isQuoted) cursor.at++
  else {
    // Zsh knows more signs that may stand before the name of a variable.
    if (follower && '{[=~^+'.includes(follower)) {
      word.unknown = 'variable'
      cursor.doubt()
    }
    word.text += take(cursor)
  }
}

function readAnsiQuoted(cursor: Cursor, word: Draft): void {
  const quoted = cursor.take(ANSI_QUOTED)
  const body = quoted?.slice(2, -1) ?? takeRest(cursor).slice(2)
  const text = decodeAnsiQuote(body)
  // A shell that doesn't know such quotes ends this one earlier.
  if (text === undefined || body.includes("\\'")) cursor.doubt()
  addQuoted(word, text ?? body)
}

function readBackticks(cursor: Cursor, word: Draft, isQuoted: boolean): void {
  const body = cursor.take(BACKTICKS)?.slice(1, -1) ?? takeRest(cursor).slice(1)
  if (isQuoted && body.includes('\\"')) cursor.doubt()
  addSubstitution(word, cursor.readWhole(body.replace(/\\([`$\\])/g, '$1')))
}

/** What the commands say is judged by itself, so their text isn't repeated. */
function addSubstitution(word: Draft, script: ShellScript | undefined): void {
  word.text += '$()'
  word.unknown ??= 'output'
  if (script) word.scripts.push(script)
}
