/*
 * Covers two helpers of the model: how buildFileTree nests and joins folders, and which reason
 * richPreviewRefusal gives for not showing a file as a document.
 */
import { parseGitDiffs } from '@marnu/maker-shared/diffs/parseGitDiff'
import { expect, test } from 'vitest'
import { buildFileTree, type TreeNode } from './fileTree'
import { richPreviewRefusal } from './preview'

test('files stand below their folders, and folders with nothing else in them share a line', () => {
  const tell = (node: TreeNode<string>): string =>
    node.type === 'file' ? node.name : `${node.name}/(${node.children.map(tell).join(' ')})`
  const paths = ['readme.md', 'src/main/db/a10.ts', 'src/main/db/a2.ts', 'src/pages/x/y.ts', 'docs/guide/start.md']
  // "main" holds only "db" and shares its line, but "src" has two folders and stays by itself.
  // "a2" before "a10" shows that numbers in names are ordered by value.
  expect(buildFileTree(paths, (path) => path).map(tell)).toEqual([
    'docs/guide/(start.md)',
    'src/(main/db/(a2.ts a10.ts) pages/x/(y.ts))',
    'readme.md',
  ])
})

const patch = 'diff --git a/a.md b/a.md\n--- a/a.md\n+++ b/a.md\n@@ -1 +1 @@\n-a\n+b\n'
const [text] = parseGitDiffs(patch, { source: 'unstaged' })

test.each([
  ['a text', {}, null],
  ['another kind of file', { path: 'a.ts' }, 'not-markdown'],
  ['a deleted one', { status: 'deleted', kind: 'binary' }, 'deleted'],
  ['a large one', { kind: 'large-text' }, 'too-large'],
  ['one that is no text', { kind: 'binary', isBinary: true }, 'unsupported-kind'],
] as const)('as a document: %s', (_, change, refusal) => {
  // Changes are laid over one parsed Markdown diff. The deleted file is binary as well, which pins
  // down that the deletion is reported first.
  expect(text && richPreviewRefusal({ ...text, ...change }, true)).toBe(refusal)
})
