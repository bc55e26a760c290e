/*
 * Checks how tool calls are put into words, from single shell commands and chains of them to
 * wrapped scripts, tool names and file changes. Tables of input and expected result make up the
 * bulk, and undefined among the results is a firm expectation: the command must not be given a
 * harmless description.
 */
import { expect, test } from 'vitest'
import { commandIntent, commandIntentFromCompositeCommand, readParsedCommandActions } from './commandIntents'
import { displayCommand, displayCommandFromPosixShellWrapper, splitTopLevel, tokenize } from './shellWords'
import { classifyToolDescriptor } from './toolDescriptors'
import { parseToolName } from './toolNames'

/**
 * Flattens an intent to one string so that a row can state it briefly: `read a.ts src/a.ts` is
 * action, target and path. An undefined intent stays undefined.
 */
const short = (command: string) => {
  const intent = commandIntent(command)
  return intent && [intent.action, intent.target, intent.path].filter(Boolean).join(' ')
}

// Many rows come in pairs that differ in one detail, such as `sqlite3` with and without
// `-readonly`, or `sed -n` with and without `-i`. When a rule changes, both sides of its pair
// should be looked at.
test.each([
  ['node --check build.mjs', 'checkSyntax build.mjs'],
  ['node -p 1', 'runNodeScript'],
  ['node', undefined],
  ['perl -lne print x', 'runPerlScript'],
  ['jq -f prog.jq data.json', 'parseJson data.json'],
  ['sqlite3 a.db "select 1"', undefined],
  ['sqlite3 -readonly a.db "select 1"', 'queryDatabase a.db'],
  ['sqlite3 -readonly a.db "drop table t"', undefined],
  ['gh api repos/o/r/issues -f title=x', 'ghApiMutation'],
  ['gh api repos/o/r', 'ghApiQuery'],
  [`gh api graphql -f query='mutation{a}'`, 'ghApiMutation'],
  ['gh api --input body.txt', 'ghApiCall'],
  ['rg --pre cat x', undefined],
  ['rg --hostname-bin ./x foo', undefined],
  ['git grep -n foo', 'search foo'],
  ['git grep -nO./x foo', undefined],
  ['git grep --open-files-in-pager=./x foo', undefined],
  ['rg -lf patterns.txt', undefined],
  ['rg -F "a.b(" src', 'search a.b( src'],
  ['rg --files src', 'list src'],
  ['grep -rn foo src', 'search foo src'],
  ['npx jest -u', undefined],
  ['npm run test', 'test'],
  ['npm run lint -- --fix', undefined],
  ['npm publish', undefined],
  ['npx tsc --noEmit false', undefined],
  ['pnpm exec tsc --noEmit', 'typecheck'],
  ["sed -n '1,20p' src/a.ts", 'read a.ts src/a.ts'],
  ["sed -n -i '1,20p' src/a.ts", undefined],
  ['find . -delete', undefined],
  ['cat a.ts > b.ts', undefined],
  ['cat a.ts | tee b.ts', undefined],
  ['cat a.ts 2>/dev/null | head -5', 'read a.ts a.ts'],
  ['cd app && npm test', 'test'],
  ['cat a.ts && rm a.ts', undefined],
  ['cat a.ts; ls src', 'inspect'],
  ['git add . && git commit -m "a && b"', 'modifyRepository'],
  ['cat $(ls) && ls', undefined],
])('%s is %s', (command, expected) => {
  expect(short(command)).toBe(expected)
})

test('one command behind a change of folder is no composite', () => {
  // Once the folder changes are set aside only `ls` remains, and one command doesn't make a
  // composite.
  expect(commandIntentFromCompositeCommand('cd a && cd b && ls')).toBeUndefined()
})

test('what an agent reads out of its command is believed only when the command can do no more', () => {
  // The same reported action is used twice, so the differing results can come only from the
  // command text passed beside it.
  const actions = [{ type: 'read', command: 'cat a.ts', name: 'a.ts', path: 'a.ts' }]
  expect(readParsedCommandActions(actions, 'cat a.ts && ls')).toHaveLength(1)
  expect(readParsedCommandActions(actions, 'cat a.ts && rm -rf b')).toEqual([])
})

test('commands are split and read with their quotes', () => {
  // Three ampersands stand here, but just the middle one separates; the others are parts of `2>&1`
  // and `&>`.
  expect(splitTopLevel('a 2>&1 & b &> c', ['&'])).toEqual(['a 2>&1', 'b &> c'])
  expect(splitTopLevel('a || b', ['|'])).toBeUndefined()
  expect(splitTopLevel(`echo 'a;b' "c;\\"d" ; e`, [';'])).toEqual([`echo 'a;b' "c;\\"d"`, 'e'])
  // Covers an escaped quote within quotes, an empty quoted word, an escaped blank that joins `d
  // e`, and a backslash before `x` that stays.
  expect(tokenize(`a "b \\"c" '' d\\ e\\x`)?.map(({ text }) => text)).toEqual(['a', 'b "c', '', 'd e\\x'])
  expect(tokenize('a "b')).toBeUndefined()
})

// `'a'b` and `'a' b` fail for different reasons: the first mixes quoted and bare text in one
// token, the second has a word left over.
test.each([
  [`bash -lc 'npm test && echo "ok"'`, 'npm test && echo "ok"'],
  ['/usr/bin/env bash -c ls', 'ls'],
  [`bash -lc 'a'b`, undefined],
  [`bash -lc 'a' b`, undefined],
  ['python -c 1', undefined],
])('%s runs %s', (command, expected) => {
  expect(displayCommandFromPosixShellWrapper(command)).toBe(expected)
})

test.each([
  [`'C:\\Program Files\\PowerShell\\7\\pwsh.exe' -NoProfile -Command 'git status; dir'`, 'git status; dir'],
  [`powershell -c "echo \\"a\\""`, 'echo "a"'],
  [`powershell -c 'dir' more`, undefined],
  ['powershell -File run.ps1 -c ls', undefined],
  ['pwsh ; rm -rf x -c ls', undefined],
  [`bash -lc 'ls -a'`, 'ls -a'],
  ['git status', undefined],
])('%s is shown without its shell', (command, expected = command) => {
  // A row with undefined falls back to the parameter's default, the command itself, and so expects
  // the text to come through unchanged.
  expect(displayCommand(command)).toBe(expected)
})

// Only the leading separators split a name: `create__issue` and `b:c` stay whole as the tool.
// Forms that lack a needed part, like `collab:`, remain plain names.
test.each([
  ['mcp__github__create__issue', { kind: 'mcp', server: 'github', tool: 'create__issue' }],
  ['mcp:x', { kind: 'plain', name: 'mcp:x' }],
  ['dynamic:a:b:c', { kind: 'dynamic', namespace: 'a', tool: 'b:c' }],
  ['dynamic:a', { kind: 'dynamic', tool: 'a' }],
  ['collab:', { kind: 'plain', name: 'collab:' }],
])('the tool %s', (name, expected) => {
  expect(parseToolName(name)).toEqual(expected)
})

test('a patch with an incomplete entry is shown as it is', () => {
  // The empty diff counts as complete, and `move_path` turns the update into a move.
  const change = { path: 'a/b.ts', kind: { type: 'update', move_path: 'c.ts' }, diff: '' }
  expect(classifyToolDescriptor('file_change', { changes: [change] })).toMatchObject({
    kind: 'fileChange',
    changes: [{ action: 'move', fileName: 'b.ts', moveFileName: 'c.ts' }],
  })
  // One entry whose diff is null makes the whole call generic, although the other entry is good on
  // its own.
  expect(classifyToolDescriptor('file_change', { changes: [change, { ...change, diff: null }] }).kind).toBe('generic')
})
