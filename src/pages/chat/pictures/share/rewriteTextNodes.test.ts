import { expect, test } from 'vitest'
import { rewriteTextNodes } from './rewriteTextNodes'

test.each([
  ['what comes between two nodes begins the second', ['ab', 'cd'], 'abXcd', ['ab', 'Xcd']],
  ['a node can lose all', ['ab', 'cd', 'ef'], 'abef', ['ab', '', 'ef']],
  ['what is replaced reaches over nodes', ['key=s', 'k-1', '2;'], 'key=[X];', ['key=', '', '[X];']],
  ['an addition at the end', ['ab', 'cd'], 'abcd!', ['ab', 'cd!']],
])('%s', (_name, texts, text, expected) => {
  const nodes = texts.map((data) => ({ data }))
  rewriteTextNodes(nodes, text)
  expect(nodes.map(({ data }) => data)).toEqual(expected)
})
