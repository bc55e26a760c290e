import { applyPatch, createTwoFilesPatch } from 'diff'
import { describe, expect, it } from 'vitest'
import { composeTurnDiff } from './composeTurnDiff'
import { createCanonicalTurnDiffHunks, parseTurnDiffHunk } from './hunks'

type Text = string | null

const diffOf = (name: string, before: Text, after: Text) => {
  const [from, to] = [before === null ? '/dev/null' : `a/${name}`, after === null ? '/dev/null' : `b/${name}`]
  const mode = before === null ? 'new file mode 100644\n' : after === null ? 'deleted file mode 100644\n' : ''
  const patch = createTwoFilesPatch(from, to, before ?? '', after ?? '', undefined, undefined, { context: 3 })
  return `diff --git a/${name} b/${name}\n${mode}${patch.replace(/^=+\n/, '')}`
}

const numbers = Array.from({ length: 40 }, (_, index) => `line ${index + 1}\n`)
const text = (changes: Readonly<Record<number, string>> = {}) =>
  numbers.map((line, index) => changes[index + 1] ?? line).join('')

describe('the diff of a turn', () => {
  it.each<{ readonly what: string; readonly states: readonly Text[] }>([
    { what: 'far apart', states: [text(), text({ 3: 'a\n' }), text({ 3: 'a\n', 30: 'b\nc\n' })] },
    {
      what: 'in the same place',
      states: [text(), text({ 9: 'a\nb\n' }), text({ 9: 'a\n', 12: '' }), text({ 12: 'x\n' })],
    },
    { what: 'above what was changed', states: [text(), text({ 30: '' }), text({ 1: 'new\nline 1\n', 30: '' })] },
    { what: 'with other line ends', states: ['a\r\nb\r\n', 'a\r\nc\r\n', 'x\r\nc\r\n'] },
    { what: 'a new file', states: [null, 'one\n', 'one\ntwo\n'] },
    { what: 'gone in the end', states: ['one\n', 'one\ntwo\n', null] },
    { what: 'gone and written anew', states: ['one\ntwo\n', null, 'two\n'] },
  ])('adds up changes of one file: $what', ({ states }) => {
    const steps = states.slice(1).map((after, index) => diffOf('file', states[index] ?? null, after))
    const { diff, complete } = composeTurnDiff(steps)
    expect(complete).toBe(true)
    expect(diff.match(/^diff --git/gm)).toHaveLength(1)
    const [before, after] = [states[0] ?? null, states.at(-1) ?? null]
    expect([diff.includes('--- /dev/null'), diff.includes('+++ /dev/null')]).toEqual([before === null, after === null])
    // Exactly where it says.
    expect(applyPatch(before ?? '', diff.slice(diff.indexOf('---')), { fuzzFactor: 0 })).toBe(after ?? '')
  })

  it('leaves out what is as it was, keeps files in their order, and says what does not add up', () => {
    const [a, b] = [diffOf('a', 'one\n', 'two\n'), diffOf('b', null, 'new\n')]
    expect(composeTurnDiff([a + b, diffOf('c', 'x\n', 'y\n')])).toEqual({
      diff: a + b + diffOf('c', 'x\n', 'y\n'),
      complete: true,
    })
    expect(composeTurnDiff([a + b, diffOf('a', 'two\n', 'one\n')])).toEqual({ diff: b, complete: true })
    expect(composeTurnDiff([b, diffOf('b', 'new\n', '')]).complete).toBe(false)
    expect(composeTurnDiff([b, diffOf('b', 'new\n', null)])).toEqual({ diff: '', complete: true })
    const link = diffOf('a', 'one\n', null) + diffOf('a', null, 'b').replace('100644', '120000')
    expect(composeTurnDiff([link])).toEqual({ diff: link, complete: true })
    const other = diffOf('a', 'three\n', 'four\n')
    expect(composeTurnDiff([a + b, other])).toEqual({ diff: other + b, complete: false })
  })

  it.each([
    { hunk: '@@ -3 +3 @@ there\n-a\n+b', counts: [1, 1] },
    { hunk: '@@ -1,0 +2 @@\n+b\n\\ No newline at end of file\n', counts: [0, 1] },
    { hunk: '@@ -3,2 +3 @@\n-a\n+b', counts: undefined },
    { hunk: '@@ -3,2 +3,2 @@\n a\n\n b', counts: undefined },
    { hunk: '@@ -3 +3 @@\n-a\n+b\n\\ something', counts: undefined },
    { hunk: 'no hunk', counts: undefined },
  ])('reads only whole hunks: $hunk', ({ hunk, counts }) => {
    const read = parseTurnDiffHunk(hunk)
    expect(read && [read.oldLines.length, read.newLines.length]).toEqual(counts)
  })

  it('counts a side without lines from the line before', () => {
    expect(createCanonicalTurnDiffHunks([], ['a'], 5, 7)).toEqual(['@@ -4,0 +7,1 @@\n+a'])
  })
})
