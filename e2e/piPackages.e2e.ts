/*
 * Takes packages of pi through the settings of the running app: two from a registry of the test
 * and one from a folder, with the question that comes before a package may run. An agent then uses
 * a tool of the first package and loses it after the removal. The registry, its packages and the
 * .npmrc that points to it are ready before the app starts. The parts build on each other, since
 * the turn needs the package approved earlier, and the last request to the model shows what the
 * agent was given.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { installPi, openSessionWith } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { idle, openConversation, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { packageRegistry, writeFiles } from './support/packageRegistry'

/**
 * Source text and not code of the test, so that it can be published, written to a folder, or given
 * another tool name by a replacement.
 */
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
  // Holds the installation open until the file `closed` exists and then fails it, so the test
  // decides when the error comes.
  const scripts = { postinstall: `until [ -e ${home}/closed ]; do sleep 0.1; done; exit 1` }
  registry.publish('pi-broken', '1.0.0', { 'extensions/broken.ts': GREETER }, { scripts })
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
  await page.getByRole('switch', { name: 'pi-greeter', checked: true }).waitFor()

  await source.fill('pi-broken')
  await source.press('Enter')
  const broken = page.getByRole('dialog', { name: 'May pi-broken run?' })
  await broken.getByRole('button', { name: 'Approve' }).click()
  await page.keyboard.press('Escape')
  await broken.waitFor({ state: 'detached' })
  // Only now may the script fail. The dialog is gone by then, so the error has to show on the page
  // itself.
  fs.writeFileSync(path.join(home, 'closed'), '')
  await page.getByText(/^pi-broken: /).waitFor()

  const folder = path.join(home, 'mine')
  const file = path.join(folder, 'extensions/mine.ts')
  // The quotes belong to the search: they hit the name 'greet' and leave the label 'Greet' as it
  // is.
  writeFiles(folder, { 'extensions/mine.ts': GREETER.replace("'greet'", "'first'") })
  await source.fill(folder)
  await source.press('Enter')
  const own = page.getByRole('dialog', { name: 'May mine run?' })
  await own.getByText('Tools: first').waitFor()
  // Changes the code between what the dialog shows and the click. The approval was meant for
  // “first”, so it must not count for “second”; the dialog has to show the new tool and be
  // answered again.
  fs.writeFileSync(file, GREETER.replace("'greet'", "'second'"))
  const approve = own.getByRole('button', { name: 'Approve' })
  await approve.click()
  await own.getByRole('alert').getByText('has changed meanwhile').waitFor()
  await own.getByText('Tools: second').waitFor()
  await approve.click()
  await own.waitFor({ state: 'detached' })

  const project = await openSessionWith('pi', app, model)
  const session = new URL(page.url()).hash
  await say(page, 'greet Ada')
  await page.getByText('She was greeted.').waitFor()
  await idle(page)

  writeFiles(project, { '.pi/skills/tidy-up/SKILL.md': '---\nname: tidy-up\ndescription: Tidies up.\n---' })
  await say(page, 'tidy up')
  const question = page.getByRole('group', { name: 'This folder brings instructions for the agent' })
  await question.getByText('.pi/skills', { exact: true }).waitFor()
  // While the question is open, the skill must not have reached the model. After “Use them” the
  // same check is turned round.
  expect(JSON.stringify(model.requests.at(-1)?.body)).not.toContain('tidy-up')
  await question.getByRole('button', { name: 'Use them' }).click()
  await page.getByText('ok', { exact: true }).waitFor()
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('tidy-up')

  await openPackages()
  await page.getByRole('button', { name: 'More actions for pi-greeter' }).click()
  await page.getByRole('menuitem', { name: 'Remove' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  await page.getByRole('button', { name: 'More actions for pi-greeter' }).waitFor({ state: 'detached' })
  await openConversation(page, session)
  await say(page, 'and now?')
  // The second “ok” in this conversation; the first answered “tidy up”.
  await page.getByText('ok', { exact: true }).nth(1).waitFor()
  // Looks at the tools alone, as the conversation in the same body still contains “greet Ada”. The
  // package from the folder does not disturb this: its label and description begin with a capital
  // G.
  expect(JSON.stringify(model.requests.at(-1)?.body.tools)).not.toContain('greet')
  await registry.close()
  await model.close()
}, 180_000)
