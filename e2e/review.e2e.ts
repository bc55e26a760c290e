import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { until } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const openApp = sharedApp()

test('what has changed is seen, discarded and committed', async () => {
  const model = await modelServer([{ user: 'hello', answer: { text: 'Hi' } }])
  const app = await openApp()
  const { page } = app
  const folder = await openSession(app, model, ownFolder(app))
  const git = (...args: readonly string[]) => execFileSync('git', args, { cwd: folder }).toString()
  const file = path.join(folder, 'notes.txt')
  git('init', '-q')
  for (const [name, value] of [
    ['user.name', 'Ada'],
    ['user.email', 'ada@example.com'],
  ] as const)
    git('config', name, value)
  fs.writeFileSync(file, 'one\n')
  git('add', '.')
  git('commit', '-qm', 'first')
  fs.writeFileSync(file, 'two\n')
  fs.writeFileSync(path.join(folder, 'scratch'), 'gone soon\n')
  await say(page, 'hello')
  await idle(page)

  await page.getByRole('button', { name: 'Show right sidebar' }).click()
  await page.getByText('gone soon').waitFor()
  await page.getByRole('button', { name: 'Discard all' }).click()
  const dialog = page.getByRole('alertdialog')
  await dialog.getByText('scratch').waitFor()
  // What is written while the question stands is not discarded with the rest.
  fs.writeFileSync(file, 'three\n')
  await dialog.getByRole('button', { name: 'Discard' }).click()
  await until('the file to go', async () => !fs.existsSync(path.join(folder, 'scratch')))
  expect(fs.readFileSync(file, 'utf8')).toBe('three\n')

  await page.getByText('three', { exact: true }).waitFor()
  await page.getByRole('textbox', { name: 'Commit message' }).fill('second')
  await page.getByRole('button', { name: 'Commit all' }).click()
  await page.getByText('Everything is committed').waitFor()
  expect(git('show', '--format=%s', '--name-only')).toBe('second\n\nnotes.txt\n')
  await model.close()
})
