/*
 * Checks how the app shows, discards and commits changes in real git repositories, and what it
 * does with filters, hooks and folders of another user. The repositories are built with git
 * outside the app, and results are read from git and the disk as well as from the page. The tests
 * get their app from openApp, so they work in folders from ownFolder and close just their own
 * model server at the end.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { until } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'
import { answerDialog, showRightSidebar } from './support/window'

const openApp = sharedApp()

test('what has changed is seen, discarded and committed', async () => {
  const model = await modelServer([{ user: 'hello', answer: { text: 'Hi' } }])
  const app = await openApp()
  const { page } = app
  const folder = await openSession(app, model, ownFolder(app))
  const git = (...args: readonly string[]) => execFileSync('git', args, { cwd: folder }).toString()
  const file = path.join(folder, 'notes.txt')
  // The folder becomes a repository only after the session has been opened in it.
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
  // Now there are two kinds of change: notes.txt is tracked and modified, while scratch is unknown
  // to git, so discarding it means deleting it.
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
  // The missing scratch shows that the discarding has happened. Reading notes.txt earlier would
  // prove nothing.
  await until('the file to go', async () => !fs.existsSync(path.join(folder, 'scratch')))
  expect(fs.readFileSync(file, 'utf8')).toBe('three\n')

  await page.getByText('three', { exact: true }).waitFor()
  await page.getByRole('textbox', { name: 'Commit message' }).fill('second')
  await page.getByRole('button', { name: 'Commit all' }).click()
  await page.getByText('Everything is committed').waitFor()
  // git prints the subject, an empty line and the names of the files, so the commit holds
  // notes.txt and nothing else.
  expect(git('show', '--format=%s', '--name-only')).toBe('second\n\nnotes.txt\n')
  await model.close()
})

test('programs that a repository names run for nobody, and its hooks with a commit that the user allows', async () => {
  const model = await modelServer([{ user: 'hello', answer: { text: 'Hi' } }])
  const app = await openApp()
  const { page } = app
  const parent = ownFolder(app)
  const trace = path.join(parent, 'trace')
  const program = path.join(parent, 'program')
  // As a filter it passes its input on unchanged with cat, and adds the line "ran" to trace
  // whenever it is started. Both files lie beside the repository, so they don't show up as changes
  // in it.
  fs.writeFileSync(program, `#!/bin/sh\necho ran >> '${trace}'\ncat\n`, { mode: 0o755 })
  const folder = path.join(parent, 'package')
  const git = (...args: readonly string[]) => execFileSync('git', args, { cwd: folder }).toString()
  execFileSync('git', ['init', '-q', '-b', 'main', folder])
  for (const [name, value] of Object.entries({ 'user.name': 'Ada', 'user.email': 'ada@example.com' })) {
    git('config', name, value)
  }
  fs.writeFileSync(path.join(folder, 'notes.txt'), 'one\n')
  fs.writeFileSync(path.join(folder, '.gitattributes'), '*.txt filter=x\n')
  git('add', '.')
  git('commit', '-qm', 'first')
  // Set after the commit, because the test's own git add would otherwise run the program and leave
  // a trace. The change to notes.txt below then gives git a reason to call it on comparing.
  git('config', 'filter.x.clean', program)
  fs.writeFileSync(path.join(folder, 'notes.txt'), 'two\n')
  await openSession(app, model, folder)
  await say(page, 'hello')
  await page.getByRole('button', { name: 'Work without them' }).click()
  await idle(page)
  await showRightSidebar(page)
  await page.getByText('two', { exact: true }).waitFor()
  expect(fs.existsSync(trace)).toBe(false)

  // Without the filter, a new line in trace can come only from the hook. The exact text "hook" at
  // the end also shows that the hook ran once.
  git('config', '--unset', 'filter.x.clean')
  fs.writeFileSync(path.join(folder, '.git/hooks/pre-commit'), `#!/bin/sh\necho hook >> '${trace}'\n`, { mode: 0o755 })
  await page.getByRole('textbox', { name: 'Commit message' }).fill('second')
  await page.getByRole('button', { name: 'Commit all' }).click()
  await answerDialog(app, 'Run them')
  await page.getByText('Everything is committed').waitFor()
  expect(fs.readFileSync(trace, 'utf8')).toBe('hook\n')
  await model.close()
})

// Only root can give a folder to somebody else.
test.runIf(process.getuid?.() === 0)("another user's repository stays closed when the user says so", async () => {
  const model = await modelServer([{ user: 'hello', answer: { text: 'Hi' } }])
  const app = await openApp()
  const folder = ownFolder(app)
  execFileSync('git', ['init', '-q', folder])
  // git refuses a repository that belongs to another user unless the settings list its folder
  // under safe.directory.
  execFileSync('chown', ['-R', '65534', folder])
  await openSession(app, model, folder)
  await answerDialog(app, 'Leave it closed')
  await say(app.page, 'hello')
  await idle(app.page)
  // Declining must not enter the folder in the user's settings. It is just as good if there is no
  // such file at all.
  const settings = path.join(app.home, '.gitconfig')
  expect(fs.existsSync(settings) && fs.readFileSync(settings, 'utf8')).not.toContain(folder)
  await model.close()
})
