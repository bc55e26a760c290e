/*
 * Checks plug-in preferences on disk in a fresh test directory. One instance writes and a second
 * on the same directory reads, so what is expected must have come through the file and not through
 * memory. Further cases cover a file that can't be parsed, and task configurations that are
 * accepted or refused by field.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { createGhostPreferences } from '.'

const log = { debug() {}, info() {}, warn() {}, error() {} } as never
const [notes, board] = ['_root__notes', '_ns__acme__board']

test('a plug-in is switched off in a project, however its folder is written, and forgotten once removed', async () => {
  const ownerDir = makeTestDir()
  const preferences = createGhostPreferences({ ownerDir, log })
  // True tells that something has changed: without its closing slash the folder is the same one,
  // so the second call gives false.
  expect(await preferences.setDisabledIn('/work/shop/', notes, true)).toBe(true)
  expect(await preferences.setDisabledIn('/work/shop', notes, true)).toBe(false)
  await preferences.setDisabledIn('/work/shop', board, true)
  await preferences.setDisabledIn('C:\\Shop\\', notes, true)
  for (const key of [board, notes]) await preferences.noteInstalled(key)
  await preferences.noteUsed(board)
  await preferences.setTaskConfig(notes, { agentKind: 'claude-code', model: 'm' })
  await preferences.setErrandSession(notes, 's1', 'daily')

  const later = createGhostPreferences({ ownerDir, log })
  // A worktree below the project counts as the project itself, while its parent `/work` inherits
  // nothing.
  expect(later.disabledIn('/work/shop/.marnu-worktrees/fix')).toEqual([board, notes])
  // Written as `C:\Shop\` above: case, kind of slash and closing slash make no difference here.
  expect(later.disabledIn('c:/shop')).toEqual([notes])
  expect(later.disabledIn('/work')).toEqual([])
  expect([later.recent(), later.unused()]).toEqual([[board], [notes]])
  expect(later.taskConfigOf(notes)).toEqual({ agentKind: 'claude-code', model: 'm' })
  expect(later.errandSessionOf(notes, 'daily')).toBe('s1')

  await later.forget(notes)
  expect(later.disabledIn('/work/shop')).toEqual([board])
  expect(later.disabledIn('c:/shop')).toEqual([])
  expect([later.recent(), later.unused()]).toEqual([[board], []])
  expect([later.taskConfigOf(notes), later.errandSessionOf(notes, 'daily')]).toEqual([{}, undefined])
})

test('a file that can’t be read is neither replaced nor in the way of a removal', async () => {
  const ownerDir = makeTestDir()
  const file = path.join(ownerDir, 'ghost-workdir-prefs.json')
  // JSON that is cut off after its first key, so that parsing fails.
  fs.writeFileSync(file, '{"disabledByWorkdir":')
  const preferences = createGhostPreferences({ ownerDir, log })
  // The write is refused, while `forget` resolves; both leave the bytes as they were.
  await expect(preferences.setDisabledIn('/work', notes, true)).rejects.toThrow('not replaced')
  await preferences.forget(notes)
  expect(fs.readFileSync(file, 'utf8')).toBe('{"disabledByWorkdir":')
})

// Undefined means accepted and given back unchanged; otherwise the error must name the field.
// `codex` with an empty model fails on `model`, not on `agentKind`.
test.each([
  [{ effort: 'high', workingDir: '/work', fastMode: true }, undefined],
  [{ effort: 'endless' }, 'effort'],
  [{ permissionMode: 'bypassPermissions' }, 'permissionMode'],
  [{ agentKind: 'codex', model: '' }, 'model'],
  [{ unknown: 1 }, 'unknown'],
])('tasks that run with %j: what is wrong is %s', async (config, fault) => {
  const preferences = createGhostPreferences({ ownerDir: makeTestDir(), log })
  const set = preferences.setTaskConfig(notes, config)
  if (fault) await expect(set).rejects.toThrow(`任务配置 ${fault} 无效`)
  else expect(await set).toEqual(config)
})
