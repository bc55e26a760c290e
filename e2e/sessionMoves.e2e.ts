/*
 * Moves a session together with its repository from one computer to another and back, with two
 * linked apps and a cloud run by the test itself. Files in several git states are prepared first,
 * and the output of git status before the move is what both later copies are measured against. The
 * desktop's page does all the clicking, even while the session lives on the laptop. In between, a
 * further turn shows that the agent still has the earlier conversation.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { addProviderForAll } from './support/allAgents'
import { idle, leadToConversation, openSession, say } from './support/conversation'
import { linkedApps } from './support/linkedApps'
import { modelServer } from './support/modelServer'
import { git, makeRepository } from './support/worktrees'

/**
 * Screenshots are written to this folder if the variable is set; without it, the test runs the
 * same and writes none.
 */
const SHOTS = process.env.SHOTS

/** All sessions of the page's own computer. */
const sessionsOf = (page: Page) =>
  page.evaluate(async () => {
    const { localDb } = (globalThis as unknown as { readonly hostBridge: HostBridge }).hostBridge
    // The host lists one status at a time, so it is asked twice, for up to 50 sessions each. A
    // missing answer counts as an empty list.
    const [active, archived] = await Promise.all(
      (['active', 'archived'] as const).map((status) => localDb.sessions.list({ status, limit: 50 })),
    )
    return { active: active ?? [], archived: archived ?? [] }
  })

/**
 * The name goes only into the screenshot's file name. Several rows can match the pattern, and the
 * first is taken.
 */
async function move(page: Page, row: RegExp, name: string): Promise<void> {
  await page.getByRole('treeitem', { name: row }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to…' }).click()
  await page.getByText('What the agent remembers').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/move-${name}.png` })
  await page.getByRole('button', { name: 'Move', exact: true }).click()
}

test('a task with uncommitted work goes on on another computer, over a line that breaks, and comes back', async () => {
  const [cloud, model] = await Promise.all([
    startCloud(),
    modelServer([{ user: 'remember the riddle', answer: { text: 'I will.' } }]),
  ])
  // Registered before the apps start, so that the cloud and the model server are closed even if
  // the test fails halfway.
  onTestFinished(async () => void (await Promise.all([cloud.close(), model.close()])))
  const [desktop, laptop] = await linkedApps(cloud, 2)
  if (!desktop || !laptop) throw new Error('both apps are needed')
  await addProviderForAll(laptop.page, model)
  const project = makeRepository(path.join(desktop.home, 'quiz'))
  const write = (name: string, text: string) => fs.writeFileSync(path.join(project, name), text)
  write('.gitignore', '.env\n')
  write('old.txt', 'old\n')
  git(project, 'add', '.')
  git(project, 'commit', '-m', 'more')
  await openSession(desktop, model, project)
  await say(desktop.page, 'remember the riddle')
  await desktop.page.getByText('I will.').waitFor()
  await idle(desktop.page)
  write('staged.txt', 'staged\n')
  git(project, 'add', 'staged.txt')
  write('old.txt', 'changed\n')
  write('new.txt', 'new\n')
  write('.env', 'KEY=secret\n')
  // Lists staged.txt as added, old.txt as changed but not staged, and new.txt as untracked. The
  // ignored .env isn't in it, which is why that file is checked separately.
  const status = git(project, 'status', '--porcelain')

  const { page } = desktop
  await move(page, /riddle|I will/, 'there')
  // Cut right after “Move” was pressed, so the move has to get over the break by itself; nothing
  // is clicked again.
  cloud.deviceLink.cut(desktop.deviceId, 2000)
  await page.getByRole('button', { name: 'Open it there' }).waitFor({ timeout: 90_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/move-done.png` })
  const there = (await sessionsOf(laptop.page)).active[0]?.workingDir ?? ''
  expect(there.startsWith(laptop.home)).toBe(true)
  expect(git(there, 'status', '--porcelain')).toBe(status)
  // Ignored files stay behind: .env doesn't reach the other computer, and the one here keeps its
  // content.
  expect(fs.existsSync(path.join(there, '.env'))).toBe(false)
  expect(git(there, 'log', '--format=%s')).toBe(git(project, 'log', '--format=%s'))
  // The session was moved and not copied, so nothing active is left on the desktop.
  expect((await sessionsOf(page)).active).toEqual([])
  expect(fs.readFileSync(path.join(project, '.env'), 'utf8')).toBe('KEY=secret\n')

  await leadToConversation(page, () => page.getByRole('button', { name: 'Open it there' }).click())
  await say(page, 'and now')
  await page.getByText('ok', { exact: true }).waitFor({ timeout: 60_000 })
  const asked = model.requests.findLast(({ userText }) => userText.includes('and now'))
  expect(JSON.stringify(asked?.body)).toContain('remember the riddle')
  // The session now runs on the laptop, so that is where the end of the turn is awaited, though
  // the desktop's page asked for it.
  await idle(laptop.page)

  // Changed only over there. On the way back, this text tells the laptop's state apart from the
  // old one, which still lies in the project.
  fs.writeFileSync(path.join(there, 'new.txt'), 'from there\n')
  // Asked for from here, it is the other computer that sends it.
  await move(page, /riddle|I will/, 'back')
  await leadToConversation(page, () => page.getByRole('button', { name: 'Open it there' }).click({ timeout: 90_000 }))
  await page.getByText('ok', { exact: true }).waitFor()
  const back = (await sessionsOf(page)).active[0]?.workingDir ?? ''
  // The project itself stays as it was.
  expect(back.startsWith(path.join(project, '.marnu-worktrees'))).toBe(true)
  expect(fs.readFileSync(path.join(back, 'new.txt'), 'utf8')).toBe('from there\n')
  expect(fs.readFileSync(path.join(project, 'new.txt'), 'utf8')).toBe('new\n')
  // The status is the same although new.txt has other content by now, because git names an
  // untracked file without looking at its text.
  expect(git(back, 'status', '--porcelain')).toBe(status)
}, 300_000)
