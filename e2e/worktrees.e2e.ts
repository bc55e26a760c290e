/*
 * Runs the real app through its window, with a scripted model server as the agent's other end, and
 * checks by git and the file system what becomes of a session's worktree. The first test takes one
 * session through its whole life, so each step needs the files and branch that the step before
 * left behind. The second kills the app at chosen moments and starts it again on the same home
 * folder. Both make the app put worktrees away at once and read the resulting states back.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { idle, openConversation, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { openMore } from './support/window'
import { git, makeRepository, openInWorktree } from './support/worktrees'

// A session works on a branch of its own beside the project's folder, is put away, comes back and moves over.

/** Doesn't wait until the app thinks that nobody will bring the session back. */
const putAwayNow = (page: Page) =>
  page.evaluate(async () => {
    const { worktreeRecycle } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    // The list is read again afterwards, because the first one shows the entries as they stood
    // before the retry. An entry without a reason reads `saved null`. With an empty list the
    // caller's `[0]` is undefined, so its polling simply goes on.
    for (const { id } of await worktreeRecycle.list()) await worktreeRecycle.control({ id, action: 'retry' })
    return (await worktreeRecycle.list()).map(({ state, reason }) => `${state} ${reason}`)
  })

test('a session in a fresh worktree is put away with all it holds, comes back and moves to the main folder', async () => {
  const home = freshHome()
  const project = path.join(home, 'project')
  fs.mkdirSync(project, { recursive: true })
  git(project, 'init', '-q', '-b', 'main')
  fs.writeFileSync(path.join(project, '.gitignore'), '.env\n')
  git(project, 'add', '.')
  git(project, 'commit', '-qm', 'first')
  // Every question gets the same answer, so the number of "Understood." in the log tells how many
  // turns are done.
  const model = await modelServer([{ user: /./, answer: { text: 'Understood.' } }])
  const app = await startApp({ home })
  const { page } = app
  // Git knows the folder by its own name, the session as it was chosen.
  const link = path.join(home, 'my-project')
  fs.symlinkSync(project, link)
  await openSession(app, model, link)

  await page.getByRole('link', { name: /New session/ }).click()
  await page.getByRole('button', { name: 'Fresh worktree' }).click()
  await page.getByRole('textbox', { name: 'Name of the new branch' }).fill('plant list')
  await page.getByRole('textbox', { name: 'What should the agent do?' }).click()
  await page.keyboard.type('list the plants')
  await page.keyboard.press('Enter')
  await page.getByRole('log').getByText('Understood.').waitFor()
  await idle(page)
  const worktree = path.join(project, '.marnu-worktrees/plant-list')
  expect(git(worktree, 'branch', '--show-current')).toBe('marnu/plant-list\n')
  // The worktree lies inside the project's folder, yet git must not report it there as untracked.
  expect(git(project, 'status', '--porcelain')).toBe('')
  // It stands with the others of its project.
  expect(await page.getByRole('treeitem', { level: 1 }).count()).toBe(1)

  // One file is ignored and the other untracked. Neither is in a commit, so keeping the branch
  // alone would lose both.
  fs.writeFileSync(path.join(worktree, '.env'), 'KEY=1')
  fs.writeFileSync(path.join(worktree, 'plants.txt'), 'fern')
  const session = page.getByRole('treeitem', { name: 'list the plants' })
  await session.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Archive' }).click()
  await session.waitFor({ state: 'detached' })
  await until('the worktree to be put away', async () => (await putAwayNow(page))[0] === 'saved null')
  expect(fs.existsSync(worktree)).toBe(false)
  // An editor saves what it still has open.
  fs.mkdirSync(worktree)
  // This differs from the `fern` that was put away. Bringing the session back must keep the newer
  // text and still add the missing `.env`.
  fs.writeFileSync(path.join(worktree, 'plants.txt'), 'fern and moss')

  await openMore(page, 'Archived')
  await page.getByRole('option', { name: 'list the plants' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Restore' }).click()
  await page.getByText('Nothing archived').waitFor()
  await page.getByRole('button', { name: 'Archived' }).last().click()
  await session.click()
  await say(page, 'are they still there?')
  // The first answer is still in the log, so waiting for the text alone would succeed at once.
  await until('the answer', async () => (await page.getByRole('log').getByText('Understood.').count()) === 2)
  await idle(page)
  expect(['.env', 'plants.txt'].map((name) => fs.readFileSync(path.join(worktree, name), 'utf8'))).toEqual([
    'KEY=1',
    'fern and moss',
  ])

  await session.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Continue in the main folder' }).click()
  await page.getByText(/goes on in the main folder/).waitFor()
  // Git by default refuses one branch in two worktrees, so the session's own folder must have let
  // go of it by now.
  expect(git(project, 'branch', '--show-current')).toBe('marnu/plant-list\n')
  // `.env` is ignored and would not show up here either way.
  expect(git(project, 'status', '--porcelain')).toBe('?? plants.txt\n')
  await say(page, 'and here?')
  await until('the answer', async () => (await page.getByRole('log').getByText('Understood.').count()) === 3)
  // The agent still knows what was said in the other folder.
  const asked = model.requests.map((request) => JSON.stringify(request)).filter((text) => text.includes('and here?'))
  expect(asked.some((text) => text.includes('are they still there?'))).toBe(true)
  await model.close()
})

test('an app that is killed while it puts a worktree away, or brings it back, loses nothing of it', async () => {
  const model = await modelServer()
  let app = await startApp()
  const { home } = app
  const project = makeRepository(path.join(home, 'project'))
  await openSession(app, model, project)
  const worktree = await openInWorktree(app, project, 'roses')
  const address = await app.page.evaluate(() => location.hash)
  const sessionId = address.split('/').at(-1) ?? ''
  // Gives back a check for `until`, which looks through the requests anew on each call.
  const isAsked = (text: string) => async () => model.requests.some(({ userText }) => userText.includes(text))
  await say(app.page, 'plant roses')
  await until('the agent to be asked', isAsked('plant roses'))
  await idle(app.page)
  fs.writeFileSync(path.join(worktree, 'plants.txt'), 'fern and roses\n')
  fs.writeFileSync(path.join(worktree, 'roses.txt'), 'red')

  // The function runs in the page and can't see this test's variables, so the id and status are
  // handed over as arguments.
  const setStatus = (status: 'active' | 'archived') =>
    app.page.evaluate(
      ([id, status]) => {
        const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
        return localDb.sessions.setStatus(id, status)
      },
      [sessionId, status] as const,
    )
  // The work has already begun when it is passed in, so the wait counts from its start. Afterwards
  // `app` is the new process, and the helpers here must read `app.page` afresh.
  const killAfter = async (ms: number, work: Promise<unknown>) => {
    work.catch(() => {}) // its host is gone
    await wait(ms)
    await app.kill()
    app = await startApp({ home })
  }
  // An early and a later kill meet the work at different points, and the outcome must be the same.
  // The second round starts from what the first one left.
  for (const ms of [20, 200]) {
    await setStatus('archived')
    await killAfter(ms, putAwayNow(app.page))
    await until('the worktree to be put away', async () => (await putAwayNow(app.page))[0] === 'saved null')
    expect(fs.existsSync(worktree)).toBe(false)
    await setStatus('active')
    const open = async (text: string) => {
      await openConversation(app.page, address)
      await say(app.page, text)
    }
    await killAfter(ms, open('are they there?'))
    // The number in the text keeps a request of the earlier round from satisfying the wait.
    await open(`and after ${ms} ms?`)
    await until('the agent to be asked', isAsked(`and after ${ms} ms?`))
    await idle(app.page)
    // The tracked file is still changed but not staged, and the new one still untracked, just as
    // before the first kill.
    expect([git(worktree, 'status', '--porcelain'), fs.readFileSync(path.join(worktree, 'roses.txt'), 'utf8')]).toEqual(
      [' M plants.txt\n?? roses.txt\n', 'red'],
    )
  }
  await model.close()
})
