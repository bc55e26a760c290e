/*
 * Runs the rewriting, installing and removing of checks against real files in temporary folders,
 * and the writing of checks against a model that is only played. Each test starts with a new
 * project and a new fallback folder, so names taken in one do not count in another. Commands go
 * through `stabilizeHookCommand` and back through `portableHookCommand`; the install test builds
 * up files step by step, and its later expectations rest on the earlier installs.
 */
import fs from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import type { RequestText } from '../../providers'
import { portableHookCommand, stabilizeHookCommand } from './hookCommand'
import { installHookScript, removeCheck } from './installCheck'
import { writeCheck } from './writeCheck'

let project: string
let fallbackDir: string
beforeEach(() => {
  project = makeTestDir()
  fallbackDir = makeTestDir()
  fs.mkdirSync(path.join(project, 'scripts'))
  // Empty files will do, as these commands are only looked up and never run.
  for (const name of ['check.mjs', 'look at it.py', 'check.sh'])
    fs.writeFileSync(path.join(project, 'scripts', name), '')
})

// On the left stands what was typed, on the right what is kept or how the refusal ends. The five
// commands in the spread list come back untouched: one has an argument behind its script, one
// names an absolute path, one starts no known runner, one has a variable in its path, and `true`
// has no script extension.
test.each([
  ['Node scripts/check.mjs ', "Node '<project>/scripts/check.mjs'"],
  ['python3 "scripts/look at it.py"', "python3 '<project>/scripts/look at it.py'"],
  ['pwsh -executionpolicy  bypass -file a.ps1', 'script not found: <project>/a.ps1'],
  ['scripts/check.sh', "'<project>/scripts/check.sh'"],
  ['node scripts/none.mjs', 'script not found: <project>/scripts/none.mjs'],
  ...[
    'node scripts/check.mjs --all',
    'node /elsewhere/check.mjs',
    'test -s new.txt',
    'node $HOME/check.mjs',
    'true',
  ].map((command) => [command, command]),
])('the check "%s" is kept as "%s", and goes back to others as it was', async (command, expected = '') => {
  // A refusal becomes its message here, so that one table can hold both outcomes.
  const kept = await stabilizeHookCommand(command, project).catch(({ message }: Error) => message)
  // A plain string need only occur in the result. The pattern is tied to the end, because the
  // message has a fixed beginning before the part that the table names.
  expect(kept.replaceAll(project, '<project>')).toMatch(
    expected.includes('not found') ? new RegExp(`${expected}$`) : expected,
  )
  if (!expected.includes('not found')) expect(portableHookCommand(kept, project)).not.toContain(project)
})

test('a script whose folder nobody knows is refused', async () => {
  await expect(stabilizeHookCommand('node check.mjs', null)).rejects.toThrow('cannot stabilize relative script')
})

test('checks with the same name lie beside each other, and go with the schedules that needed them', async () => {
  const check = { name: 'New commits!', script: 'process.exit(0)\n', workingDir: project, replaces: null }
  const install = (part: object, commands: readonly string[] = []) =>
    installHookScript({ ...check, ...part }, { fallbackDir, commands })
  const first = await install({})
  // The second install finds the name taken and counts on from 2. Without a working folder the
  // check goes to the fallback folder, and the command names its whole path.
  expect([first, await install({}), await install({ workingDir: null })]).toEqual([
    "node 'scripts/schedule-checks/new-commits.mjs'",
    "node 'scripts/schedule-checks/new-commits-2.mjs'",
    `node '${fallbackDir}/new-commits.mjs'`,
  ])
  // One that is written anew takes the old one's place, unless another schedule uses that.
  expect(await install({ replaces: first }, [first])).toContain('new-commits.mjs')
  // Two commands name the old script now, so it is left alone. The plain name and `-2` are both
  // taken, which leaves `-3`.
  expect(await install({ replaces: first }, [first, first])).toContain('new-commits-3.mjs')
  const own = `node '${fallbackDir}/new-commits.mjs'`
  // As long as a remaining command names the script it stays; with an empty list the next call
  // deletes it. No state file was ever made, and its removal has to bear that.
  await removeCheck('a', own, { fallbackDir, commands: [own] })
  expect(fs.readdirSync(fallbackDir)).toEqual(['new-commits.mjs'])
  await removeCheck('a', own, { fallbackDir, commands: [] })
  expect(fs.readdirSync(fallbackDir)).toEqual([])
})

test('a model writes the check, and who asked in vain hears which models were tried', async () => {
  const request = {
    wish: 'main has new commits',
    task: 'Sum them up',
    agentKind: 'pi',
    providerId: 'p',
    model: 'm',
  } as const
  // Answers only if the caller's test takes the fenced script and turns down the plain refusal.
  // Otherwise `writeCheck` gets undefined and fails on it.
  const requestText: RequestText = async ({ accepts }) => {
    const text = 'Here:\n```js\n// New commits\nprocess.exit(1)\n```\nDone.'
    return accepts?.(text) && !accepts('I can not.')
      ? { ok: true, text, providerId: 'p', model: 'm' }
      : (undefined as never)
  }
  // The name comes from the wish, not from the comment at the head of the script.
  expect(await writeCheck(requestText, request)).toEqual({
    name: 'main-has-new-commits',
    script: '// New commits\nprocess.exit(1)\n',
  })
  const attempts = [
    { providerId: 'p', model: 'm', reason: 'refused', httpStatus: 401 },
    { providerId: 'q', model: 'n', reason: 'timeout' },
  ] as const
  await expect(writeCheck(async () => ({ ok: false, reason: 'refused', attempts }), request)).rejects.toThrow(
    '[MODEL_ACCESS_FAILED] refused; attempts=p/m:refused(401), q/n:timeout',
  )
})
