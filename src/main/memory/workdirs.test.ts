/*
 * Checks which memory key a folder gets. The first test builds real repositories with a submodule
 * and a linked worktree in a temporary folder and asks the installed git; the second feeds made-up
 * git answers to the walk through outer repositories.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { makeTestDir } from '../foundation/testProcesses'
import { createScopeKeyFinder, type ExecGit, walkOutermostSuperproject } from './workdirs'

/**
 * Commits need a name and an address, which the machine may not have set. Git also refuses by
 * default to clone submodules from local paths, hence the protocol setting.
 */
const run = (folder: string, ...args: readonly string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', '-c', 'protocol.file.allow=always', ...args], {
    cwd: folder,
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
  })
const execGit: ExecGit = async (args, folder) => run(folder, ...args)

function makeRepository(folder: string): string {
  fs.mkdirSync(path.join(folder, 'lib'), { recursive: true })
  // Git stores no empty folders, so this file is what makes lib appear in the linked worktree too.
  fs.writeFileSync(path.join(folder, 'lib/a'), '')
  run(folder, 'init', '--quiet')
  run(folder, 'add', '.')
  run(folder, 'commit', '--quiet', '-m', 'a')
  return folder
}

test('all worktrees of a repository share one memory, folder by folder, and so do submodules in them', async () => {
  // The finder resolves links in paths, and a temporary folder can lie behind one, so the expected
  // keys must be real paths as well.
  const home = fs.realpathSync(makeTestDir())
  const part = makeRepository(path.join(home, 'part'))
  const shop = makeRepository(path.join(home, 'shop'))
  run(shop, 'submodule', '--quiet', 'add', part, 'part')
  run(shop, 'commit', '--quiet', '-m', 'b')
  const linked = path.join(home, 'linked')
  run(shop, 'worktree', 'add', '--quiet', linked)
  // A new worktree has only an empty folder for a submodule until this fills it.
  run(linked, 'submodule', '--quiet', 'update', '--init')
  const plain = path.join(home, 'plain')
  fs.mkdirSync(plain)

  const dialogues = path.join(home, 'dialogues')
  const find = createScopeKeyFinder(execGit, dialogues)
  const cases = {
    [shop]: shop,
    [linked]: shop,
    [path.join(linked, 'lib')]: path.join(shop, 'lib'),
    [path.join(linked, 'part/lib')]: path.join(shop, 'part/lib'),
    [plain]: plain,
    [path.join(dialogues, 'today')]: dialogues,
  }
  for (const [folder, key] of Object.entries(cases)) expect(await find(folder)).toBe(key)
  // A folder on a host may be called as one here.
  for (const folder of [shop, path.join(dialogues, 'today')]) {
    expect(await find(folder, 'host1')).toBe(`ssh:host1:${folder}`)
  }
  fs.rmSync(home, { recursive: true, force: true })
})

test('repositories that name each other as the outer one end the search', async () => {
  const outer = new Map([
    ['/a', '/b'],
    ['/b', '/a'],
  ])
  // Four lines in the order in which the finder asks. Equal second and third lines mean that this
  // is no linked worktree.
  const circle: ExecGit = async (_, folder) => `${folder}\n${folder}/.git\n${folder}/.git\n${outer.get(folder)}\n`
  expect(['/a', '/b']).toContain(await walkOutermostSuperproject('/a', circle))
})
