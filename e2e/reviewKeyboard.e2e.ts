/*
 * Takes a change from the working folder to the remote repository using keys alone, and compares
 * each stage with what git and the disk say. makeRepository prepares a pushed first commit with
 * two changed lines and a new file on top. The test then stages one change, deletes the new file,
 * tries to stage a line that is out of date, and commits and pushes. The key sequences count on
 * the order of rows in the list, so they depend on exactly these files.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { openSession } from './support/conversation'
import { modelServer } from './support/modelServer'

/** A repository with a remote one, and changes that nobody has staged. */
function makeRepository(home: string) {
  const root = path.join(home, 'shop')
  const remote = path.join(home, 'remote.git')
  fs.writeFileSync(path.join(home, '.gitconfig'), '[user]\nname = Ada\nemail = ada@example.com\n')
  const git = (...args: readonly string[]) => {
    // This replaces the whole environment: git reads the settings in this home and skips those of
    // the system, so the machine's own configuration has no say.
    const env = { PATH: process.env.PATH ?? '', HOME: home, GIT_CONFIG_NOSYSTEM: '1' }
    return execFileSync('git', args, { cwd: root, env, stdio: 'pipe' }).toString()
  }
  // Each argument becomes a line with its line break. A call replaces the whole file.
  const write = (name: string, ...lines: readonly string[]) =>
    fs.writeFileSync(path.join(root, name), lines.map((line) => `${line}\n`).join(''))
  fs.mkdirSync(root)
  git('init', '-qb', 'main')
  git('init', '-q', '--bare', remote)
  git('remote', 'add', 'origin', remote)
  write('prices.ts', 'export const tea = 2', 'export const milk = 1', 'export const cake = 4')
  git('add', '-A')
  git('commit', '-qm', 'Begin')
  git('push', '-qu', 'origin', 'main')
  // Tea and cake change while milk between them stays the same, so there are two separate changes,
  // and staging one can be told from staging both.
  write('prices.ts', 'export const tea = 3', 'export const milk = 1', 'export const cake = 5')
  write('notes.txt', 'call the baker')
  return { root, git, write }
}

test('changes are staged by the line, discarded after a question, committed and pushed, all with the keyboard', async () => {
  const home = freshHome()
  const { root, git, write } = makeRepository(home)
  const app = await startApp({ home })
  await openSession(app, await modelServer(), root)
  const { page } = app
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  await page.getByRole('button', { name: 'Show right sidebar' }).press('Enter')
  const list = page.getByRole('tree', { name: 'Changed files' })
  const row = (name: string | RegExp) => list.getByRole('treeitem', { name })
  await row('notes.txt, New, lines added: 1, removed: 0').waitFor()
  await row(/tea = 3/).waitFor()

  // The focus goes with what opens, and back with what closes.
  await list.and(page.locator(':focus')).waitFor()
  // Closes the sidebar again, after which the focus must be back on the button, ready for the next
  // Enter.
  await press('Control+Shift+Backslash')
  await page.getByRole('button', { name: 'Show right sidebar' }).and(page.locator(':focus')).waitFor()
  await press('Enter')
  await list.and(page.locator(':focus')).waitFor()

  // The cursor begins at the heading "Changes"; below it are notes.txt with its line and prices.ts.
  await press('ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Space', 'ArrowDown', 'Space', 's')
  // Four steps down pass notes.txt, its line and prices.ts and reach the removed line with tea =
  // 2; the fifth reaches tea = 3. Space marks both, and s stages them together.
  await until('the lines to be staged', async () => git('diff', '--cached').includes('+export const tea = 3'))
  expect(git('diff', '--cached')).not.toContain('cake = 5')
  await row(/^Staged, files: 1/).waitFor()

  // End goes to the line with cake = 5, ArrowLeft to its file prices.ts, and two steps up pass the
  // line of notes.txt to reach the file itself.
  await press('End', 'ArrowLeft', 'ArrowUp', 'ArrowUp', 'Delete')
  const question = page.getByRole('alertdialog', { name: 'Discard the changes in notes.txt?' })
  await question.getByText('file is deleted').waitFor()
  expect(fs.existsSync(path.join(root, 'notes.txt'))).toBe(true)
  await page.waitForTimeout(1000)
  await question.getByRole('button', { name: 'Discard' }).press('Enter')
  await until('the file to be gone', async () => !fs.existsSync(path.join(root, 'notes.txt')))

  // What the user sees is no longer true.
  await row(/^prices\.ts.*removed: 1/)
    .last()
    .waitFor()
  // The file changes behind the list, and the keys follow without waiting for the new content to
  // show. Staging a line that no longer exists must end in an alert.
  write('prices.ts', 'nothing left')
  await list.focus()
  await press('End', 's')
  await page.getByRole('alert').filter({ hasText: 'nothing was done' }).waitFor()
  await row(/nothing left/).waitFor()

  await page.getByRole('textbox', { name: 'Commit message' }).fill('Tea costs more')
  await press('Control+Enter')
  await page.getByRole('status').filter({ hasText: 'Committed as' }).waitFor({ state: 'attached' })
  await page.getByRole('button', { name: 'Push' }).press('Enter')
  // git moves origin/main in this repository once a push has succeeded, so its subject tells when
  // that is done.
  await until(
    'the commit to be pushed',
    async () => git('log', '-1', '--format=%s', 'origin/main').trim() === 'Tea costs more',
  )
  // Only the tea line was staged, so the pushed file still has the cake price of the first commit,
  // neither 5 nor the later text.
  expect(git('show', 'origin/main:prices.ts')).toContain('cake = 4')
})
