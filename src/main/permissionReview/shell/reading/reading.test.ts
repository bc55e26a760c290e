/*
 * Puts argument lists together by chance and compares the words that the reader finds in them with
 * those that bash passes on. All lists go to a single bash process, whose answers come back in the
 * same order, so that both sides are matched by index.
 */
import { execFileSync } from 'node:child_process'
import { expect, it } from 'vitest'
import { readShellScript, tokenize } from './script'

const hasBash = process.platform !== 'win32'

/** What bash gives to a program for each of these argument lists; nothing for those that it refuses. */
function askBash(lists: readonly string[]): readonly (readonly string[] | undefined)[] {
  const script = `set -f; show() {
    if eval "set -- $list" 2>/dev/null; then printf '%s\\0' ok "$@"; else printf 'no\\0'; fi; printf '\\1\\0'
  }; for list in "$@"; do show; done`
  const output = execFileSync('bash', ['--norc', '--noprofile', '-c', script, 'bash', ...lists], {
    env: { PATH: process.env.PATH, LC_ALL: 'C.UTF-8' },
    encoding: 'utf8',
    maxBuffer: 1 << 26,
  })
  // The zero behind the last word and the closing mark together make the separator; the empty
  // piece behind the final one is dropped.
  return output.split('\0\x01\0').slice(0, -1).map((one) => {
    const [state, ...words] = one.split('\0')
    return state === 'ok' ? words : undefined
  })
}

const PIECES = [
  'a', '-x', '/p.q', 'é', ' ', '  ', '\t', "'", '"', '\\', '\\\n', '\\\\', '$', "$'", '$"', '\\n', '\\x41', '\\101', '\\u00e9', '#',
  '=', '{}', '~', '!', '%', '}', ']', '0', "''", '""', '\\"', "\\'", '^', ',', ':', '@', '\r',
]

it.runIf(hasBash)('sees the words that bash passes on', () => {
  // A fixed seed gives the same lists in every run, so a failure can be repeated.
  let seed = 20_261
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  const lists = Array.from({ length: 4_000 }, () =>
    Array.from({ length: 1 + random(9) }, () => PIECES[random(PIECES.length)]).join(''),
  )
  const found = askBash(lists)
  let compared = 0
  const wrong = lists.flatMap((list, index) => {
    const { commands, isReadable } = readShellScript(`x ${list}`)
    const words = tokenize(`x ${list}`).slice(1)
    // Words that depend on an expansion have no fixed text to compare.
    const isKnown = !words.some((word) => word.isPattern || word.unknown) && !/\$[$#?]/.test(list)
    if (!isReadable || !isKnown || commands.length > 1) return []
    compared++
    const read = words.map((word) => word.text)
    return JSON.stringify(read) === JSON.stringify(found[index]) ? [] : [{ list, read, bash: found[index] }]
  })
  expect(wrong.slice(0, 5)).toEqual([])
  // Otherwise the test could pass by skipping nearly everything: more than 1000 of the 4000 lists
  // must count.
  expect(compared).toBeGreaterThan(lists.length / 4)
})
