import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { type RunningApp, until } from './support/app'
import { bash, idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const openApp = sharedApp()

const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args], { cwd, encoding: 'utf8' })

function makeProject(app: RunningApp, name: string): string {
  const folder = ownFolder(app, name)
  git(folder, 'init', '-q', '-b', 'main')
  git(folder, 'config', 'user.name', 'T')
  git(folder, 'config', 'user.email', 't@localhost')
  fs.writeFileSync(path.join(folder, 'plants.txt'), 'fern\n')
  git(folder, 'add', '.')
  git(folder, 'commit', '-qm', 'first')
  return folder
}

/** A session that works in a worktree of its own, opened in the window. */
async function openInWorktree({ page }: RunningApp, project: string, name: string): Promise<string> {
  return page.evaluate(
    async ({ project, name }) => {
      const { maker, worktrees } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const sessionId = crypto.randomUUID()
      const made = await worktrees.create({ sessionId, baseRepo: project, name, sourceBranch: 'main' })
      if (!made.ok) throw new Error(made.error.message)
      await maker.createSession({
        id: sessionId,
        agentKind: 'claude-code',
        workingDir: made.meta.workingDir,
        workspaceKind: 'project',
        model: 'scripted-model',
        providerId: 'scripted',
        effort: null,
        permissionMode: 'ask',
      })
      location.hash = `#/cc-agent/${sessionId}`
      return made.meta.path
    },
    { project, name },
  )
}

test('worktrees are put away, brought back and deleted in the settings', async () => {
  const model = await modelServer()
  const app = await openApp()
  const { page } = app
  const project = makeProject(app, 'garden')
  await openSession(app, model, project)
  const worktree = await openInWorktree(app, project, 'roses')
  await say(page, 'plant roses')
  await idle(page)
  fs.writeFileSync(path.join(worktree, 'roses.txt'), 'red')

  await page.getByRole('link', { name: 'Settings' }).click()
  await page.getByRole('tab', { name: 'Worktrees' }).click()
  const group = page.getByRole('region', { name: 'garden' })
  await group.getByText(/^plant roses · In use · .*[MG]B$/).waitFor()
  await group.getByRole('button', { name: 'Put away' }).click()
  const question = page.getByRole('alertdialog')
  await question.getByText(/archived.*plant roses/).waitFor()
  await question.getByRole('button', { name: 'Put away' }).click()
  await group.getByText(/plant roses \(archived\) · Put away/).waitFor()
  expect(fs.existsSync(worktree)).toBe(false)

  await group.getByRole('button', { name: 'Bring back' }).click()
  await group.getByText(/Not in use/).waitFor()
  expect(fs.readFileSync(path.join(worktree, 'roses.txt'), 'utf8')).toBe('red')

  await group.getByRole('button', { name: 'Delete…' }).click()
  await question.getByText('roses.txt').waitFor()
  // What is written while the question stands is not deleted with the rest.
  fs.writeFileSync(path.join(worktree, 'tulips.txt'), 'yellow')
  await question.getByRole('button', { name: 'Delete' }).click()
  await page.getByText(/changed there since you were asked/).waitFor()
  expect(fs.existsSync(path.join(worktree, 'tulips.txt'))).toBe(true)
  await group.getByRole('button', { name: 'Delete…' }).click()
  await question.getByText('tulips.txt').waitFor()
  await question.getByRole('button', { name: 'Delete' }).click()
  await page.getByText('No worktrees', { exact: true }).waitFor()
  expect([fs.existsSync(worktree), git(project, 'worktree', 'list').trim().split('\n').length]).toEqual([false, 1])
  await page.getByRole('button', { name: 'Back' }).click()
  await model.close()
})

test('the branch of a worktree is merged from the review, or nothing happens', async () => {
  const model = await modelServer()
  const app = await openApp()
  const { page } = app
  const project = makeProject(app, 'orchard')
  await openSession(app, model, project)
  const worktree = await openInWorktree(app, project, 'apples')
  await say(page, 'plant apples')
  await idle(page)
  fs.writeFileSync(path.join(worktree, 'apples.txt'), 'green\n')
  git(worktree, 'add', '.')
  git(worktree, 'commit', '-qm', 'apples')
  fs.writeFileSync(path.join(project, 'notes.txt'), 'mine')

  const openDialog = async () => {
    await page.getByRole('region', { name: 'Review' }).getByRole('button', { name: 'More options' }).click()
    await page.getByRole('menuitem', { name: 'Merge or rebase…' }).click()
    return page.getByRole('dialog', { name: 'Merge or rebase' })
  }
  await page.getByRole('button', { name: 'Show right sidebar' }).click()
  let dialog = await openDialog()
  await dialog.getByRole('radio', { name: 'Merge this there' }).click()
  await dialog.getByText('Commits of marnu/apples that come into main: 1.').waitFor()
  await dialog.getByRole('button', { name: 'Merge', exact: true }).click()
  await page.getByText('marnu/apples is merged into main.').waitFor()
  expect(fs.readFileSync(path.join(project, 'apples.txt'), 'utf8')).toBe('green\n')
  expect(git(project, 'status', '--porcelain')).toBe('?? notes.txt\n')

  for (const [folder, content] of [
    [project, 'oak\n'],
    [worktree, 'elm\n'],
  ] as const) {
    fs.writeFileSync(path.join(folder, 'plants.txt'), content)
    git(folder, 'commit', '-qam', content)
  }
  const before = git(worktree, 'rev-parse', 'HEAD')
  dialog = await openDialog()
  await dialog.getByRole('radio', { name: 'Rebase' }).click()
  await dialog.getByRole('button', { name: 'Rebase', exact: true }).click()
  await dialog.getByRole('alert').getByText('plants.txt').waitFor()
  expect([git(worktree, 'rev-parse', 'HEAD'), git(worktree, 'status')]).toEqual([
    before,
    expect.stringContaining('nothing to commit'),
  ])
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Hide right sidebar' }).click()
  await model.close()
})

test('the files go back to before a turn, whatever has changed them', async () => {
  const model = await modelServer([
    bash('prune', 'sh prune.sh'),
    { toolResult: /./, answer: { text: 'It is pruned.' } },
  ])
  const app = await openApp()
  const { page } = app
  const project = makeProject(app, 'hedge')
  const file = (name: string) => path.join(project, name)
  // No list of changed files tells what a script does.
  fs.writeFileSync(file('prune.sh'), 'rm plants.txt; echo cut > mine.txt; mkdir heap; echo leaves > heap/leaves.txt\n')
  fs.writeFileSync(file('mine.txt'), 'grown for years')
  await openSession(app, model, project)
  await say(page, 'prune')
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('It is pruned.').waitFor()
  await idle(page)
  expect(fs.readFileSync(file('mine.txt'), 'utf8')).toBe('cut\n')

  await page
    .getByRole('article')
    .filter({ hasText: 'prune' })
    .first()
    .getByRole('button', { name: 'More actions' })
    .press('Enter')
  await page.getByRole('menuitem', { name: /Restore files from before this turn/ }).click()
  const question = page.getByRole('alertdialog')
  await question.getByText('heap/leaves.txt').waitFor()
  await question.getByRole('button', { name: 'Restore' }).click()
  await until('the files to return', async () => fs.existsSync(file('plants.txt')) && !fs.existsSync(file('heap')))
  expect(fs.readFileSync(file('mine.txt'), 'utf8')).toBe('grown for years')
  await page.getByRole('button', { name: 'Undo' }).click()
  await until(
    'the files to go',
    async () => !fs.existsSync(file('plants.txt')) && fs.existsSync(file('heap/leaves.txt')),
  )
  expect(fs.readFileSync(file('mine.txt'), 'utf8')).toBe('cut\n')
  await model.close()
})
