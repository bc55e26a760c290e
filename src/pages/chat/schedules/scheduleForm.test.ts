import { expect, test } from 'vitest'
import { scriptRunCommand } from './scriptRunCommand'
import { applyTemplateParams } from './templates'

test.each([
  ['linux', '/work/scripts/run.sh', 'bash scripts/run.sh'],
  ['linux', '/other/run.sh', "bash '/other/run.sh'"],
  ['linux', "/work/it's.py", String.raw`python3 'it'\''s.py'`],
  ['linux', '/work/test', './test'],
  ['linux', '/work/bin/check', 'bin/check'],
  ['win32', 'C:\\Work\\a b.ps1', 'powershell -ExecutionPolicy Bypass -File "a b.ps1"'],
  ['win32', 'c:\\work\\bin\\check.exe', 'bin\\check.exe'],
])('on %s the script %s runs by %s', (platform, script, command) => {
  const workingDir = platform === 'win32' ? 'c:\\work' : '/work/'
  expect(scriptRunCommand(script, { platform, workingDir })).toBe(command)
})

test('a parameter that nobody knows stays in the prompt', () => {
  expect(applyTemplateParams('[[a]] and [[b]]', { a: ' one ' })).toBe('one and [[b]]')
})
