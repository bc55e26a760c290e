/*
 * Walks from a first start to a finished answer: connect a provider by its address, choose a
 * folder, type a prompt, allow the command. The model server has two replies, a command for the
 * prompt and a text for whatever tool result comes back, so the closing sentence appears only
 * after the command's result has reached the model.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from './support/app'
import { bash } from './support/conversation'
import { modelServer } from './support/modelServer'
import { chooseFolder } from './support/window'

test('a person who has never seen the app comes from the first start to the first answer', async () => {
  const model = await modelServer([
    bash('make a file', 'echo hello > greeting.txt'),
    { toolResult: /./, answer: { text: ['I made **greeting.txt**', ' for you.'] } },
  ])
  const app = await startApp()
  const { page } = app
  const folder = path.join(app.home, 'my project')
  fs.mkdirSync(folder)

  await page.getByRole('button', { name: 'Add a provider' }).click()
  await page.getByRole('button', { name: 'Other address' }).click()
  await page.getByLabel('Address').fill(model.url)
  await page.getByLabel(/^API key/).fill('dummy-key')
  await page.getByRole('button', { name: 'Connect' }).click()
  await page.getByRole('heading', { name: 'New session' }).waitFor()

  await chooseFolder(app, folder)

  await page.getByRole('textbox').click()
  await page.keyboard.type('make a file')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('I made greeting.txt for you.').waitFor()
  // The folder was made empty above, so the allowed command wrote this file; echo adds the line
  // break.
  expect(fs.readFileSync(path.join(folder, 'greeting.txt'), 'utf8')).toBe('hello\n')
  await model.close()
})
