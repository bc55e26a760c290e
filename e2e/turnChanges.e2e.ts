import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from './support/app'
import { bash, idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

test('what a turn changed is shown under it, taken back and put back, and savepoints hold it', async () => {
  const command = "sed -i s/old/changed/ old.txt && mkdir -p src && printf 'a\\nb\\n' > src/new.txt"
  const model = await modelServer([
    bash('change the files', command),
    { toolResult: /./, answer: { text: 'The files are changed.' } },
  ])
  const app = await startApp()
  const { page } = app
  const folder = await openSession(app, model)
  const environment = { PATH: process.env.PATH, HOME: app.home, GIT_CONFIG_NOSYSTEM: '1' }
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8', env: environment })
  git('init', '-q')
  const file = path.join(folder, 'old.txt')
  fs.writeFileSync(file, 'old\n')
  await say(page, 'change the files')
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('The files are changed.').waitFor()
  await idle(page)

  const card = page.getByRole('region', { name: '2 files changed' })
  await card.getByRole('button', { name: 'Take back' }).click()
  await card.getByRole('button', { name: 'Put back' }).waitFor()
  expect(fs.readFileSync(file, 'utf8')).toBe('old\n')
  expect(fs.existsSync(path.join(folder, 'src'))).toBe(false)

  fs.writeFileSync(file, 'mine\n')
  await card.getByRole('button', { name: 'Put back' }).click()
  await card.getByRole('alert').filter({ hasText: 'old.txt' }).waitFor()
  expect(fs.readFileSync(file, 'utf8')).toBe('mine\n')

  const ref = git('for-each-ref', '--format=%(refname)', 'refs/marnu/savepoints/').trim()
  expect(git('show', `${ref}:old.txt`)).toBe('changed\n')
  expect(git('show', `${ref}~:old.txt`)).toBe('old\n')
  await model.close()
})
