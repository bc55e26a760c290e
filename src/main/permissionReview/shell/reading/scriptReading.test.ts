/*
 * Checks the reader against bash on texts made of random pieces. One test compares the words of a
 * single command; the other checks that whatever bash tries to run is among the programs that the
 * reader saw. Both build their texts with the same generator and ask bash once for all of them,
 * matching the answers by index. Texts that the reader calls unreadable are left out, so only a
 * wrong reading given as certain fails.
 */
import { execFileSync } from 'node:child_process'
import { expect, it } from 'vitest'
import { makeTestDir } from '../../../foundation/testProcesses'
import { readShellScript, tokenize } from './shellScript'
import type { ShellScript, ShellWord } from './types'

// What the reader sees is compared with what a real shell does, on texts that are put together by chance.

const hasBash = process.platform !== 'win32'

function makeTexts(pieces: readonly string[], count: number, length: number): readonly string[] {
  // The fixed seed makes every run see the same texts. The products stay below 2^53, so the
  // remainders are exact.
  let seed = 20_261
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  return Array.from({ length: count }, () =>
    Array.from({ length: 1 + random(length) }, () => pieces[random(pieces.length)]).join(''),
  )
}

/** Runs the script once, with the texts as its arguments; for each one it ends what it says with the byte 1. */
function askBash(script: string, texts: readonly string[]): readonly (readonly string[])[] {
  // The PATH in env serves to find bash itself; the script then replaces it, so that the random
  // texts start no installed programs.
  const output = execFileSync('bash', ['--norc', '--noprofile', '-c', `PATH=/nowhere; ${script}`, 'bash', ...texts], {
    cwd: makeTestDir(),
    env: { PATH: process.env.PATH, LC_ALL: 'C.UTF-8' },
    encoding: 'utf8',
    maxBuffer: 1 << 26,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  // An answer such as "ok", 0, "a", 0, 1, 0 is cut before the byte 1, and dropping the empty last
  // piece leaves ["ok", "a"].
  return output
    .split('\x01\0')
    .slice(0, -1)
    .map((one) => one.split('\0').slice(0, -1))
}

const WORD_PIECES = [
  ...[
    'a',
    '-x',
    '/p.q',
    'é',
    ' ',
    '  ',
    '\t',
    "'",
    '"',
    '\\',
    '\\\n',
    '\\\\',
    '$',
    "$'",
    '$"',
    '\\n',
    '\\x41',
    '\\101',
  ],
  ...['\\u00e9', '#', '=', '{}', '~', '!', '%', '}', ']', '0', "''", '""', '\\"', "\\'", '^', ',', ':', '@', '\r'],
]

it.runIf(hasBash)('sees the words that a shell passes on', () => {
  const lists = makeTexts(WORD_PIECES, 4_000, 9)
  // The leading "ok" tells an accepted list without words from a refused one, which gives no words
  // at all.
  const script = `set -f; show() { if eval "set -- $list" 2>/dev/null; then printf '%s\\0' ok "$@"; fi; printf '\\1\\0'; }
    for list in "$@"; do show; done`
  const found = askBash(script, lists)
  let compared = 0
  const wrong = lists.flatMap((list, index) => {
    const { commands, isReadable } = readShellScript(`x ${list}`)
    const words = tokenize(`x ${list}`).slice(1)
    const isKnown = !words.some((word) => word.isPattern || word.unknown) && !/\$[$#?]/.test(list)
    if (!isReadable || !isKnown || commands.length > 1) return []
    compared++
    const read = ['ok', ...words.map((word) => word.text)]
    return JSON.stringify(read) === JSON.stringify(found[index]) ? [] : [{ list, read, bash: found[index] }]
  })
  expect(wrong.slice(0, 5)).toEqual([])
  // Guards against a test that passes because almost every list was skipped.
  expect(compared).toBeGreaterThan(lists.length / 4)
})

const SCRIPT_PIECES = [
  ...[
    'p ',
    'q ',
    'r',
    ' s',
    ' ',
    '\n',
    ';',
    '&&',
    '||',
    '|',
    '&',
    '(',
    ')',
    '{ ',
    '; }',
    '$(',
    '`',
    '"',
    "'",
    '\\',
    '#',
  ],
  ...[
    '<(',
    '<<E\n',
    "<<'E'\n",
    '<<-E\n',
    '\nE\n',
    '\tE\n',
    '<<<',
    '2>&1',
    '! ',
    'if ',
    '; then ',
    '; fi',
    'X=1 ',
    '{a,b}',
  ],
  ...[
    '$((1))',
    '$((',
    '))',
    '${X}',
    '${X:-',
    '}',
    'E',
    '\\\n',
    'case x in x) ',
    ';; esac',
    'for i in 1; do ',
    '; done',
    '2',
  ],
]

it.runIf(hasBash)('sees every command that a shell runs', () => {
  const texts = makeTexts(SCRIPT_PIECES, 250, 12)
  // No program is found, so that each call ends up here.
  const script = `exec 3>&1; command_not_found_handle() { printf '%s\\0' "$1" >&3; }
    for text in "$@"; do (eval "$text"; wait) >/dev/null 2>&1 </dev/null; printf '\\1\\0'; done`
  const found = askBash(script, texts)
  const readable = texts.flatMap((text, index) => {
    const read = readShellScript(text)
    return read.isReadable ? [{ text, ran: found[index] ?? [], programs: programsOf(read) }] : []
  })
  const missed = readable.filter(({ ran, programs }) => !ran.every((one) => programs.some((known) => known.test(one))))
  expect(missed.slice(0, 5)).toEqual([])
  // At least 13 of the 250 texts must be readable and run something, or the check above would
  // prove little.
  expect(readable.filter(({ ran }) => ran.length).length).toBeGreaterThan(texts.length / 20)
})

/** What may run: where a word can vanish or become several, the ones behind it, too. */
const programsOf = ({ commands }: ShellScript): readonly RegExp[] =>
  commands.flatMap(({ assignments, words, redirections }) => {
    // Substitutions run wherever they stand, so those in assignments and redirection targets count
    // as well.
    const parts: readonly ShellWord[] = [...assignments, ...words, ...redirections.map((one) => one.target)]
    const isFixed = (word: ShellWord | undefined) => !word?.unknown && !word?.isPattern
    // For the words "$()", "p" and "q" the end is 1: either of the first two may be the program,
    // but not "q", since "p" can't vanish.
    const end = words.findIndex(isFixed)
    const own = words.slice(0, end < 0 ? words.length : end + 1).map(({ text }) => {
      // The placeholders are swapped before the other signs are escaped, as they contain such
      // signs themselves: "${X}s" becomes a pattern for anything that ends in "s".
      const open = text.replace(/\$\(\)|\$\{\w+\}|\{a,b\}/g, 'OPEN').replace(/\W/g, '\\$&')
      return new RegExp(`^${open.replaceAll('OPEN', '[^]*')}$`)
    })
    return [...own, ...parts.flatMap((word) => word.scripts.flatMap(programsOf))]
  })
