/*
 * Checks the spoken question for each kind of request: the key of the title, then the subject in
 * one line.
 */
import { expect, test } from 'vitest'
import type { Translate } from '../../texts'
import { permissionSentence } from './permissionWords'

/**
 * Values are dropped here, so names of servers and tools are missing from the results:
 * 'mcp__clock__time' gives just 'serverTool'.
 */
const t = ((key: string) => key.replace('chat.permission.', '')) as Translate
const change = { kind: { type: 'update' }, path: '/p/a.ts', diff: '' }
/**
 * Has a move_path, so both paths must be heard.
 */
const move = { kind: { type: 'update', move_path: '/p/c.ts' }, path: '/p/b.ts', diff: '' }

test.each([
  ['Bash', { command: 'touch a\n  rm b' }, 'command touch a rm b'],
  ['Write', { file_path: '/p/a.ts', content: '' }, 'edit /p/a.ts'],
  ['apply_patch', { changes: [change, move] }, 'edit /p/a.ts, /p/b.ts → /p/c.ts'],
  ['WebFetch', { url: 'https://a.test/', prompt: 'sum up' }, 'open https://a.test/'],
  ['WebSearch', { query: 'tides' }, 'searchWeb tides'],
  ['mcp:files', { url: 'https://a.test/login' }, 'openFor https://a.test/login'],
  ['mcp:files', {}, 'serverAsks May I look?'],
  ['mcp__clock__time', {}, 'serverTool'],
])('who hears the question about %s hears what it is about', (toolName, input, said) => {
  expect(
    permissionSentence({ kind: 'permission', requestId: 'r', toolName, input, description: 'May I look?' }, t),
  ).toBe(said)
})
