/*
 * Turns a shell text into a flat list of simple commands by taking one token after another from a
 * shared cursor. Words go to the word reader, which comes back here for the commands of a
 * substitution, and here-document texts are read once their line is over. Groups and blocks aren't
 * kept as a tree: they are only counted, and the commands in them are marked as grouped. Whatever
 * is doubtful marks the cursor, and reading goes on.
 */
import { HereDocuments } from './hereDocuments'
import { Cursor } from './scriptCursor'
import { readWord } from './scriptWords'
import { plainWord, type Redirection, type ShellCommand, type ShellScript, type ShellWord } from './types'

const BLANKS = /[ \t]+(?:\\\n[ \t]*)*/y
const COMMENT = /#[^\n]*/y
/**
 * Longer operators stand before their beginnings, or ";;&" would be taken as ";;" and "&".
 */
const OPERATOR = /&&|\|\||;;&|;&|;;|\|&|[;&|\n]/y
/**
 * The signs of "<(" and ">(" are left alone, because a process substitution is part of a word.
 */
const REDIRECTION = /(?:\d+|\{\w+\})?(?:&>>?|<<<|<<-?|<>|<&|>>|>\||>&|[<>](?!\())/y
const ASSIGNMENT = /[A-Za-z_]\w*\+?=/y

const QUOTED_VARIABLE = /^"\$(?:\w+|\{\w+\})"$/
const OPERAND = '(?:[\\w./:@%+,-]+|\\$\\w+|"(?:[^"\\\\`$]|\\$(?=\\w))*")'
/** Of the conditions in double brackets those that neither calculate nor compare with a pattern. */
const PLAIN_CONDITION = new RegExp(
  `\\[\\[[ \\t]+(?:![ \\t]+)?(?:-[defhnrswxzL][ \\t]+${OPERAND}|${OPERAND}[ \\t]+(?:==?|!=)[ \\t]+${OPERAND})[ \\t]+\\]\\](?=[\\s;&|)]|$)`,
  'y',
)

/**
 * A semicolon and a line break aren't listed, so they leave separatorAfter undefined.
 */
const SEPARATORS: Readonly<Record<string, ShellCommand['separatorAfter']>> = {
  '&&': 'and',
  '||': 'or',
  '|': 'pipe',
  '|&': 'pipe',
  '&': 'background',
}

/** Words of the grammar, where a command may begin. */
const OPENING = new Set(['{', 'if', 'while', 'until'])
const BETWEEN = new Set(['then', 'elif', 'else', 'do', '!'])
const CLOSING = new Set(['}', 'fi', 'done'])
/** What these begin isn't followed. */
const UNFOLLOWED = new Set(['case', 'select', 'function', 'coproc', '[['])

/**
 * The simple commands of a text for a POSIX shell, in their order, with words as the programs get them. Never fails: what
 * can't be read for certain makes the script unreadable, and the rest is read as well as it goes.
 */
export function readShellScript(text: string): ShellScript {
  const cursor = new Cursor(text, readCommands)
  // Nobody can say where such a text ends.
  if (text.includes('\0')) cursor.doubt()
  return readCommands(cursor, false)
}

/** The words of a single command. */
export const tokenize = (text: string): readonly ShellWord[] =>
  readShellScript(text).commands.flatMap((command) => command.words)

function readCommands(cursor: Cursor, isSubstitution: boolean): ShellScript {
  const reader = new CommandReader(cursor, isSubstitution)
  while (!reader.isDone) reader.step()
  // A substitution in "$(" or "<(" is read with the cursor of the text around it, so a doubt
  // inside makes both unreadable.
  return { commands: reader.commands, isReadable: cursor.isReadable }
}

interface CommandDraft {
  readonly assignments: ShellWord[]
  readonly words: ShellWord[]
  readonly redirections: Redirection[]
}

const startCommand = (): CommandDraft => ({ assignments: [], words: [], redirections: [] })

class CommandReader {
  readonly commands: ShellCommand[] = []
  isDone = false
  private command = startCommand()
  private readonly hereDocuments: HereDocuments
  private parentheses = 0
  private blocks = 0
  private isAfterGroup = false
  private isNegated = false

  constructor(
    private readonly cursor: Cursor,
    private readonly isSubstitution: boolean,
  ) {
    this.hereDocuments = new HereDocuments(cursor)
  }

  step(): void {
    const { cursor } = this
    cursor.take(BLANKS)
    // A substitution has to end at its parenthesis; reaching the end of the text instead is a
    // doubt.
    if (cursor.isAtEnd) this.end(!this.isSubstitution)
    else if (cursor.take(COMMENT) === undefined) this.readToken()
  }

  private readToken(): void {
    const { cursor } = this
    // Redirections are tried first: in "p &>f" the operator pattern would otherwise take the "&"
    // and send "p" to the background.
    const redirection = cursor.take(REDIRECTION)
    const operator = redirection === undefined ? cursor.take(OPERATOR) : undefined
    if (redirection !== undefined) this.readRedirection(redirection)
    else if (operator !== undefined) this.separate(operator)
    else if (cursor.next === '(') this.openParenthesis()
    else if (cursor.next === ')') this.closeParenthesis()
    else this.readWord()
  }

  private get isEmpty(): boolean {
    const { assignments, words, redirections } = this.command
    return !assignments.length && !words.length && !redirections.length
  }

  private finishCommand(separatorAfter?: ShellCommand['separatorAfter']): void {
    if (!this.isEmpty) {
      // This has to be worked out before the flags are reset below. A redirection behind a group,
      // as in "(p) >f", becomes a grouped command without words.
      const isGrouped = this.parentheses > 0 || this.blocks > 0 || this.isAfterGroup || this.isNegated
      const { assignments, words, redirections } = this.command
      this.commands.push({ assignments, words, redirections, separatorAfter, isGrouped })
    }
    this.command = startCommand()
    this.isAfterGroup = false
    this.isNegated = false
  }

  private end(isSound: boolean): void {
    this.finishCommand()
    if (!isSound || this.parentheses || this.blocks || this.hereDocuments.isWaiting) this.cursor.doubt()
    this.isDone = true
  }

  private separate(operator: string): void {
    // These end a branch of a case, which isn't followed here.
    if (operator.startsWith(';') && operator !== ';') this.cursor.doubt()
    this.finishCommand(SEPARATORS[operator])
    // Only now does the cursor stand where the announced texts begin.
    if (operator === '\n') this.hereDocuments.read()
  }

  private openParenthesis(): void {
    // A function, a list of values, a pattern, or arithmetic.
    if (!this.isEmpty || this.isAfterGroup || this.cursor.text[this.cursor.at + 1] === '(') this.cursor.doubt()
    this.finishCommand()
    this.cursor.at++
    this.parentheses++
  }

  private closeParenthesis(): void {
    this.cursor.at++
    // With no group open, this parenthesis is the one that ends the substitution, and the cursor
    // already stands behind it.
    if (!this.parentheses && this.isSubstitution) {
      this.end(true)
      return
    }
    if (!this.parentheses) this.cursor.doubt()
    this.finishCommand()
    this.parentheses = Math.max(0, this.parentheses - 1)
    // Set after finishCommand, which clears it. Until the next separator a plain word, as in "(p)
    // q", is then a doubt.
    this.isAfterGroup = true
  }

  private readRedirection(written: string): void {
    const { cursor } = this
    const operator = written.replace(/^(?:\d+|\{\w+\})/, '')
    // It sets the variable of that name.
    if (written.startsWith('{')) cursor.doubt()
    cursor.take(BLANKS)
    if (operator === '<<' || operator === '<<-') {
      const { redirections } = this.command
      // The text arrives after this.command has been replaced, so the callback holds on to the
      // list itself, which the finished command shares.
      this.hereDocuments.announce(operator === '<<-', (target) => redirections.push({ operator: '<<', target }))
      return
    }
    const start = cursor.at
    const target = readWord(cursor)
    if (cursor.at === start) cursor.doubt()
    this.command.redirections.push({ operator, target })
  }

  private readWord(): void {
    const { cursor, command } = this
    const start = cursor.at
    if (!command.words.length && cursor.take(PLAIN_CONDITION) !== undefined) {
      // It means the same as in single brackets.
      cursor.at = start + 2
      // The rest is read as usual words: "[[ -f a ]]" gives "[", "-f", "a" and "]]".
      command.words.push(plainWord('['))
      return
    }
    const isAssignment = !command.words.length && cursor.take(ASSIGNMENT) !== undefined
    // The pattern only tells whether it is an assignment; the word is read from its start, so that
    // it holds name and value.
    cursor.at = start
    const word = readWord(cursor)
    if (cursor.at === start) {
      cursor.doubt()
      // Without a step forward the same place would be read forever.
      cursor.at++
    }
    // Comparing with the source keeps quoted words out: "if" in quotes is the name of a program,
    // not a keyword.
    const isKeyword = this.isEmpty && cursor.text.slice(start, cursor.at) === word.text && this.followKeyword(word.text)
    if (isKeyword) return
    if (this.isAfterGroup) cursor.doubt()
    if (isAssignment) command.assignments.push(word)
    else {
      const isQuotedVariable = word.unknown === 'variable' && QUOTED_VARIABLE.test(cursor.text.slice(start, cursor.at))
      command.words.push(isQuotedVariable ? { ...word, isQuotedVariable } : word)
    }
  }

  /** False for a word that belongs to a command. */
  private followKeyword(text: string): boolean {
    if (UNFOLLOWED.has(text)) this.cursor.doubt()
    // "for" opens a block but isn't swallowed: "for i in 1; do p; done" gives the commands "for i
    // in 1" and "p", both grouped, and "done" brings the count back to 0.
    if (OPENING.has(text) || text === 'for') this.blocks++
    if (text === '!') this.isNegated = true
    if (!CLOSING.has(text)) return OPENING.has(text) || BETWEEN.has(text)
    if (!this.blocks) this.cursor.doubt()
    // A stray closing word must not push the count below zero, or it would cancel a later opening.
    this.blocks = Math.max(0, this.blocks - 1)
    this.isAfterGroup = true
    return true
  }
}
