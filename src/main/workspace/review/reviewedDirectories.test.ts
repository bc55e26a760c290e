/*
 * Checks which folder a stored tool call or a shell command is taken to work in, with tables of
 * inputs and the folder or null expected. The platform is passed in, so the Windows and Linux rows
 * give the same result on every computer.
 */
import { expect, test } from 'vitest'
import { extractDirCandidate, extractLeadingCdDir } from './reviewedDirectories'

// A second `cd` or `pushd` makes the answer null, but the "cd" within "abcd" does not.
test.each([
  ['cd /repo && make', '/repo'],
  [" cd -- '/my repo' && git status", '/my repo'],
  ['cd "/a&&b" && ls', '/a&&b'],
  ['cd /repo && cd sub && ls', null],
  ['cd /repo && (pushd x; ls)', null],
  ['cd /repo && echo abcd', '/repo'],
  ['cd /repo; make', null],
  ['cd $HOME && ls', null],
  ['cd ~/x && ls', null],
  ['cd sub && ls', null],
  ['cd "/a`id`" && ls', null],
])('%j works in %j', (command, dir) => {
  expect(extractLeadingCdDir(command, 'linux')).toBe(dir)
})

// Editing a file names its parent folder, while reading one names none.
test.each([
  ['Bash', { command: 'cd /c/work && make' }, 'win32', 'C:\\work'],
  ['Bash', { command: 'make' }, 'linux', null],
  ['exec', { cwd: ' ', command: 'make' }, 'linux', null],
  ['exec', { cwd: '/repo', command: 'make' }, 'linux', '/repo'],
  ['Edit', { file_path: '/repo/src/app', old_string: 'a', new_string: 'b' }, 'linux', '/repo/src'],
  ['Read', { file_path: '/repo/src/app' }, 'linux', null],
] as const)('%s %j on %s works in %j', (toolName, input, platform, dir) => {
  expect(extractDirCandidate(JSON.stringify({ toolName, input }), platform)).toBe(dir)
})

// These are no JSON, no record, and a record without `input`.
test('a row that is no tool call names no folder', () => {
  for (const content of ['text', '[]', '{"toolName":"Bash"}']) expect(extractDirCandidate(content)).toBeNull()
})
