import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { installPi, openSessionWith } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { idle, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { packageRegistry } from './support/packageRegistry'

const GREETER = `export default function (pi) {
  pi.registerTool({
    name: 'greet',
    label: 'Greet',
    description: 'Greets somebody.',
    parameters: { type: 'object', required: ['who'], properties: { who: { type: 'string' } } },
    execute: async (id, { who }) => ({ content: [{ type: 'text', text: 'Hello ' + who }], details: undefined }),
  })
}`

test('a package of pi is added, seen, approved, used in a turn and removed', async () => {
  const home = freshHome()
  installPi(home)
  const registry = await packageRegistry(home)
  fs.writeFileSync(path.join(home, '.npmrc'), `registry=${registry.url}\n`)
  registry.publish('pi-greeter', '1.0.0', { 'extensions/greeter.ts': GREETER })
  const model = await modelServer([
    { user: 'greet Ada', answer: { toolCalls: [{ name: 'greet', input: { who: 'Ada' } }] } },
    { toolResult: 'Hello Ada', answer: { text: 'She was greeted.' } },
  ])
  const app = await startApp({ home })
  const { page } = app
  const openPackages = () => page.evaluate(() => location.replace('#/settings?tab=pi-packages'))
  await openPackages()
  const source = page.getByLabel('Package', { exact: true })
  await source.fill('./greeter')
  await source.press('Enter')
  await page.getByRole('alert').getByText('Enter the whole path of the folder.').waitFor()
  await source.fill('pi-greeter')
  await source.press('Enter')
  const dialog = page.getByRole('dialog', { name: 'May pi-greeter run?' })
  await dialog.getByText('Tools: greet').waitFor()
  await dialog.getByRole('button', { name: 'Approve' }).click()
  await dialog.waitFor({ state: 'detached' })
  expect(await page.getByRole('switch', { name: 'pi-greeter' }).isChecked()).toBe(true)

  await openSessionWith('pi', app, model)
  const session = new URL(page.url()).hash
  await say(page, 'greet Ada')
  await page.getByText('She was greeted.').waitFor()
  await idle(page)

  await openPackages()
  await page.getByRole('button', { name: 'More actions for pi-greeter' }).click()
  await page.getByRole('menuitem', { name: 'Remove' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  await page.getByText('No packages yet').waitFor()
  await page.evaluate((hash) => location.replace(hash), session)
  await say(page, 'and now?')
  await page.getByText('ok', { exact: true }).waitFor()
  expect(JSON.stringify(model.requests.at(-1)?.body.tools)).not.toContain('greet')
  await registry.close()
  await model.close()
}, 180_000)
