import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { until } from './support/app'
import { bash, leadToConversation, openSession, say } from './support/conversation'
import { linkedApps } from './support/linkedApps'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('a session begins in a fresh worktree on another computer, over a line that breaks, and moves to another folder there', async () => {
  const [cloud, model] = await Promise.all([
    startCloud(),
    modelServer([
      bash('leave a mark', 'echo made > mark.txt'),
      { user: 'what was it', answer: { text: 'A mark, I think.' } },
      { toolResult: /./, answer: { text: 'It is marked.' } },
    ]),
  ])
  onTestFinished(async () => void (await Promise.all([cloud.close(), model.close()])))
  const [desktop, laptop] = await linkedApps(cloud, 2)
  if (!desktop || !laptop) throw new Error('both apps are needed')
  const folder = await openSession(desktop, model)
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' })
  const commit = ['-c', 'user.name=T', '-c', 'user.email=t@localhost', 'commit', '--allow-empty', '-m', 'first']
  git('init', '-q', '-b', 'main')
  git(...commit)

  const { page } = laptop
  await page.getByRole('button', { name: /^Folder: / }).click()
  await page
    .getByRole('menuitem')
    .filter({ has: page.locator('.lucide-laptop') })
    .click()
  await page.getByRole('menuitem', { name: /^project/ }).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/begin-menu.png` })
  await page.getByRole('menuitem', { name: 'Another folder…' }).last().click()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/begin-folders.png` })
  await page.getByRole('list', { name: 'Folders' }).waitFor()
  await page.getByRole('button', { name: 'project', exact: true }).click()
  await page.getByRole('button', { name: 'Choose this folder' }).click()
  await page.getByRole('button', { name: /^Model: / }).click()
  await page.keyboard.type('scripted')
  await page.getByRole('option', { name: /^Scripted model/ }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: /^Model: Scripted model/ }).waitFor()
  await page.getByRole('button', { name: 'Fresh worktree' }).click()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/begin-elsewhere.png` })

  await page.getByRole('textbox', { name: 'What should the agent do?' }).fill('leave a mark')
  cloud.deviceLink.cut(laptop.deviceId, 6000)
  await leadToConversation(page, () => page.keyboard.press('Enter'))
  // The agent starts only now.
  await page.getByRole('button', { name: 'Allow', exact: true }).click({ timeout: 60_000 })
  await page.getByText('It is marked.').waitFor()
  const worktrees = git('worktree', 'list', '--porcelain').match(/(?<=^worktree ).*$/gm) ?? []
  expect(worktrees).toHaveLength(2)
  expect(fs.readFileSync(path.join(worktrees[1] ?? '', 'mark.txt'), 'utf8')).toBe('made\n')
  // The one that was begun at the desktop, and this one: in both lists.
  for (const list of [page, desktop.page]) {
    await until('both sessions are listed', async () => (await list.getByRole('treeitem', { level: 2 }).count()) === 2)
  }

  const other = path.join(desktop.home, 'other')
  fs.mkdirSync(other)
  await page.getByRole('button', { name: 'Conversation menu' }).click()
  await page.getByRole('menuitem', { name: 'Work in another folder…' }).click()
  await page.getByRole('textbox', { name: 'Path of the folder' }).fill(other)
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Choose this folder' }).click()
  await page.getByText('The session goes on in other.').waitFor()
  await say(page, 'what was it')
  await page.getByText('A mark, I think.').waitFor()
  const { body } = model.requests.findLast(({ userText }) => userText.includes('what was it')) ?? {}
  expect(JSON.stringify(body)).toContain('leave a mark')
}, 200_000)
