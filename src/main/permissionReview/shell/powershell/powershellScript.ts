/*
 * Cuts a PowerShell text into commands, words and redirections in one pass. `read` collects the
 * commands, `readWord` and `readPart` build each word, and a bracket leads back to `read` for the
 * script inside it. All of them share one position, which only moves forward, and one flag for
 * readability, which is never set back: trouble in a nested script marks the outer one as well.
 * Nothing is thrown for odd input; the flag drops and reading goes on, so later commands are still
 * found.
 */
import type { Redirection, ShellCommand, ShellScript, ShellWord } from '../reading/types'

/**
 * Bounds the recursion between `read` and `readNested`, so that a text full of opening brackets
 * can't exhaust the stack.
 */
const MAX_DEPTH = 24

/**
 * The `y` flag, here and below, ties a match to the current position; otherwise a hit further on
 * would be taken as if it stood here. A backtick at the end of a line joins it to the next.
 */
const BLANKS = /(?:[ \t]|`\r?\n)+/y
const COMMENT = /#[^\n]*|<#[\s\S]*?#>/y
const OPERATOR = /&&|\|\||[;|\n]|\r\n/y
/**
 * `2>&1` is matched as a whole, with its ampersand, which later shows that no target follows.
 */
const REDIRECTION = /[\d*]?>>?(?:&\d)?/y
const PLAIN = /[^\s'"`$;|(){}[\]&<>@]+/y
const SINGLE_QUOTED = /'(?:[^']|'')*'/y
const HERE_STRING = /@(['"])[ \t]*\r?\n([\s\S]*?)\r?\n\1@/y
/**
 * Has to be tried before `VARIABLE`, which would match `$null` too and mark the word as unknown.
 */
const CONSTANT = /\$(?:null|true|false)\b/iy
const VARIABLE = /\$(?:[\w:?^$]+|\{[^}]*\})/y
/** A condition on what comes through the pipeline. */
const FILTER = /\{\s*\$(?:_|PSItem)(?:\.\w+)*(?:\s+-\w+\s+(?:'[^']*'|[\d.]+))?\s*\}/iy

interface WordDraft {
  text: string
  unknown?: 'variable' | 'output'
  isPattern: boolean
  scripts: ShellScript[]
}

/**
 * The commands of a text for PowerShell, in the form that those of other shells have. What isn't a plain call, such as a
 * type with its methods, makes the script unreadable; the commands inside of it are found all the same.
 */
export function readPowerShellScript(text: string): ShellScript {
  // It takes typographic quotes and dashes for plain ones.
  const plain = text
    .replace(/[\u2018-\u201b]/g, "'")
    .replace(/[\u201c-\u201e]/g, '"')
    .replace(/[\u2013-\u2015]/g, '-')
  return new PowerShellReader(plain).read('')
}

class PowerShellReader {
  private at = 0
  private depth = 0
  private isReadable = true

  constructor(private readonly text: string) {}

  /** Up to and with the closing sign, or to the end. */
  read(closing: string): ShellScript {
    const commands: ShellCommand[] = []
    let words: ShellWord[] = []
    let redirections: Redirection[] = []
    const finish = (operator?: string) => {
      if (words.length || redirections.length) {
        const isPipe = operator === '|'
        commands.push({
          assignments: [],
          words,
          redirections,
          isGrouped: this.depth > 0,
          ...(isPipe && { separatorAfter: 'pipe' }),
        })
      }
      // New arrays are needed, as the command just pushed still holds the old ones.
      words = []
      redirections = []
    }
    for (;;) {
      this.take(BLANKS)
      if (this.at >= this.text.length) {
        // The text ended inside a bracket; the commands found so far are kept.
        if (closing) this.isReadable = false
        break
      }
      if (closing && this.text[this.at] === closing) {
        this.at++
        break
      }
      if (this.take(COMMENT) !== undefined) continue
      const operator = this.take(OPERATOR)
      const redirection = operator === undefined ? this.take(REDIRECTION) : undefined
      if (operator !== undefined) finish(operator)
      else if (redirection === undefined) words.push(this.readWord())
      else if (!redirection.includes('&')) {
        this.take(BLANKS)
        redirections.push({ operator: '>', target: this.readWord() })
      }
    }
    finish()
    return { commands, isReadable: this.isReadable }
  }

  private take(pattern: RegExp): string | undefined {
    pattern.lastIndex = this.at
    const found = pattern.exec(this.text)?.[0]
    if (found !== undefined) this.at += found.length
    return found
  }

  private readWord(): ShellWord {
    const word: WordDraft = { text: '', isPattern: false, scripts: [] }
    const start = this.at
    while (this.at < this.text.length && !/[\s;|)}<>]/.test(this.text.charAt(this.at))) this.readPart(word)
    // A stray sign such as `)` starts no word. Without this step the position would stay the same
    // and `read` would loop forever.
    if (this.at === start) {
      this.at++
      this.isReadable = false
    }
    return word
  }

  private readPart(word: WordDraft): void {
    const plain = this.take(PLAIN)
    if (plain !== undefined) {
      // Only unquoted text gets here, so `'*.ts'` in quotes isn't a pattern.
      if (/[*?]/.test(plain)) word.isPattern = true
      // From here on it doesn't read the line itself any more.
      if (plain === '--%') this.isReadable = false
      word.text += plain
      return
    }
    const quoted = this.take(SINGLE_QUOTED)
    if (quoted !== undefined) {
      word.text += quoted.slice(1, -1).replaceAll("''", "'")
      return
    }
    const hereString = this.take(HERE_STRING)
    if (hereString !== undefined) {
      // Variables in a here-string with double quotes would be filled in, but its text is taken
      // over unread.
      if (hereString.startsWith('@"') && hereString.includes('$')) this.isReadable = false
      word.text += hereString.slice(2, -2).trim()
      return
    }
    const character = this.text.charAt(this.at)
    if (character === '"') this.readDoubleQuoted(word)
    else if (character === '`') this.readEscape(word)
    else if (character === '$') this.readVariable(word)
    else if (character === '{' && this.take(FILTER) !== undefined) word.text += '{}'
    else if (character === '{' || character === '(') this.readNested(word, character === '{' ? '}' : ')')
    else {
      // A type, a list, a call by name, or a quote that isn't closed.
      this.isReadable = false
      word.text += character
      this.at++
    }
  }

  private readDoubleQuoted(word: WordDraft): void {
    for (this.at++; this.at < this.text.length; ) {
      const character = this.text.charAt(this.at)
      if (character === '`') this.readEscape(word)
      else if (character === '$') this.readVariable(word)
      else {
        this.at++
        // A doubled quote stands for one quote and the text goes on; a single one ends it.
        if (character !== '"') word.text += character
        else if (this.text[this.at] !== '"') return
        else {
          word.text += '"'
          this.at++
        }
      }
    }
    this.isReadable = false
  }

  private readEscape(word: WordDraft): void {
    const character = this.text.charAt(this.at + 1)
    // Behind a backtick these characters have a meaning of their own, so the bare letter added
    // below isn't the real value.
    if (!character || /[0abefnrtuv]/.test(character)) this.isReadable = false
    word.text += character
    this.at += 2
  }

  private readVariable(word: WordDraft): void {
    const constant = this.take(CONSTANT)
    const variable = constant === undefined ? this.take(VARIABLE) : undefined
    if (constant !== undefined) word.text += constant
    else if (variable !== undefined) {
      // The name stays in the text, so that later checks can still recognise the variable.
      word.text += variable
      word.unknown = 'variable'
    } else if (this.text[this.at + 1] === '(') {
      this.at++
      this.readNested(word, ')')
    } else {
      word.text += '$'
      this.at++
    }
  }

  private readNested(word: WordDraft, closing: string): void {
    // Behind a name these are the arguments of a method.
    if (word.text || this.depth >= MAX_DEPTH) this.isReadable = false
    this.at++
    // The output isn't known, so a placeholder stands for it: `(get-date).Year` becomes
    // `$().Year`, and the inner command goes into `scripts`.
    word.text += '$()'
    // A word that already holds a variable keeps that mark.
    word.unknown ??= 'output'
    if (this.depth >= MAX_DEPTH) return
    this.depth++
    word.scripts.push(this.read(closing))
    this.depth--
  }
}
