/*
 * Lets an agent look up a type with the app's own code tool, then switches that tool off and has
 * the same session try again. The scripted model makes the same call both times, so a different
 * result can come from the app alone. Its closing sentences depend on the tool's result, and
 * waiting for them on the page is how the test checks what the tool returned.
 */
import fs from 'node:fs'
import path from 'node:path'
import { test } from 'vitest'
import { startApp } from './support/app'
import { idle, openConversation, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('an agent looks up a type in the project, until the user switches that off there', async () => {
  // Points at the name "add", counted from 1: "export " has 7 characters and "function " 9, so the
  // name starts at character 17.
  const input = { file: 'src/add.ts', line: 1, character: 17 }
  const model = await modelServer([
    { toolResult: /a: number/, answer: { text: 'It adds numbers.' } },
    { user: 'what does add take', answer: { toolCalls: [{ name: 'mcp__marnu_lsp__lsp_hover', input }] } },
    { toolResult: /No such tool/, answer: { text: 'I can no longer look it up.' } },
    { user: 'look again', answer: { toolCalls: [{ name: 'mcp__marnu_lsp__lsp_hover', input }] } },
  ])
  const app = await startApp()
  const { page } = app
  const folder = await openSession(app, model)
  // The project has to be on disk before the prompt, because the scripted call comes right after
  // it and needs the file to find the type.
  fs.mkdirSync(path.join(folder, 'src'))
  fs.writeFileSync(path.join(folder, 'tsconfig.json'), '{ "include": ["src"] }')
  fs.writeFileSync(path.join(folder, 'src/add.ts'), 'export function add(a: number, b: number) {\n  return a + b\n}\n')
  await say(page, 'what does add take')
  await page.getByText('It adds numbers.').waitFor({ timeout: 60_000 })
  await idle(page)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/lookedUp.png` })

  const session = await page.evaluate(() => location.hash)
  await page.evaluate(() => {
    location.hash = '#/settings?tab=tools'
  })
  const own = page.getByRole('region', { name: 'Marnu’s own tools' })
  await own.getByRole('switch', { name: 'Code' }).click()
  // The session is resumed once the switch shows as off, so that the second call can't overtake
  // the change.
  await own.getByRole('switch', { name: 'Code', checked: false }).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/ownTools.png` })
  if (SHOTS) {
    await page.emulateMedia({ colorScheme: 'dark' })
    await page.screenshot({ path: `${SHOTS}/ownToolsDark.png` })
  }
  // Goes back to the old session rather than a new one: the switch must also hold for a
  // conversation that had the tool before.
  await openConversation(page, session)
  await say(page, 'look again')
  await page.getByText('I can no longer look it up.').waitFor({ timeout: 60_000 })
  await model.close()
})
