/*
 * Checks, from path text alone, which project folder a path inside a managed worktree stands for.
 */
import { expect, test } from 'vitest'
import { managedWorktreePlace, projectFolderOf } from './managedWorktrees'

// Without a name after the worktree folder, or a segment before it, the path comes back unchanged.
test.each([
  ['/home/me/app/.marnu-worktrees/fix', '/home/me/app'],
  ['/home/me/app/.marnu-worktrees/fix/packages/a', '/home/me/app/packages/a'],
  ['C:\\app\\.marnu-worktrees\\fix\\src', 'C:\\app\\src'],
  ['/.marnu-worktrees/fix', '/'],
  ['/home/me/app/.marnu-worktrees', '/home/me/app/.marnu-worktrees'],
  ['.marnu-worktrees/fix', '.marnu-worktrees/fix'],
  ['/home/me/app', '/home/me/app'],
])('%s stands for %s', (path, project) => {
  expect(projectFolderOf(path)).toBe(project)
})

// "C:" without its separator would not name the root.
test('a worktree at the root of a drive keeps the root', () => {
  expect(managedWorktreePlace('C:\\.marnu-worktrees\\fix')).toMatchObject({ baseRepo: 'C:\\', name: 'fix', below: '' })
})
