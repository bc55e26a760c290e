/*
 * Takes plug-ins through the app as a user meets them: packages opened or dropped, the question
 * before an installation, use in a conversation, an update, removal and return, and the pages that
 * a plug-in shows. Packages are made during the tests by pack and packGhost, while installGhost
 * puts a plug-in into the home before the app starts. In the first test the steps depend on each
 * other: the version that is installed is the one called, switched off, updated and at last
 * removed. Reloading the session's address leads back from the plug-in pages to the conversation.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { zip } from '../src/main/foundation/zip'
import { freshHome, spawnHost, startApp } from './support/app'
import { openSession, say } from './support/conversation'
import { drop } from './support/drop'
import { installGhost, packGhost } from './support/ghosts'
import { modelServer } from './support/modelServer'
import { openMore } from './support/window'

const SHOTS = process.env.SHOTS

/**
 * The version is part of the file name, so two versions can lie side by side in one home. What
 * `more` contains wins over the defaults, as it is spread last.
 */
async function pack(home: string, version: string, more: Partial<GhostManifest> = {}): Promise<string> {
  const file = path.join(home, `notes ${version}.marnu`)
  const manifest = {
    ...{ schemaVersion: 3, id: 'notes', name: 'Notes', version, command: 'notes', description: 'Keeps notes.' },
    tools: [{ name: 'add', description: 'Adds a note.' }],
    ...more,
  }
  // server.js is in the archive either way; it is a manifest with a `node` entry that makes it a
  // program to run.
  const files = { 'ghost.json': JSON.stringify(manifest), 'main.js': '', 'server.js': '' }
  fs.writeFileSync(file, await zip(Object.entries(files).map(([name, content]) => ({ name, content }))))
  return file
}

async function openPlugin(page: Page, name: string): Promise<void> {
  await page.evaluate(() => {
    location.hash = '#/plugins'
  })
  // The name of the button goes on after that of the plug-in, so only its beginning is compared.
  // `name` goes into the pattern as it is and must not contain characters with a meaning there.
  await page
    .getByRole('main')
    .getByRole('button', { name: new RegExp(`^${name}`) })
    .click()
  // Callers work on the page of the plug-in right away, so it has to be there first.
  await page.getByRole('article', { name }).waitFor()
}

test('a package is read, installed, called, switched off in a project, updated and removed', async () => {
  const home = freshHome()
  const model = await modelServer([{ user: /buy milk/, answer: { text: 'Noted.' } }])
  const app = await startApp({ home })
  const { page } = app
  await openSession(app, model)
  const session = page.url()

  // Opened from the file manager: nothing comes of it without the user.
  const first = await pack(home, '1.0.0')
  // The second process ends with 0, and the question appears in the window of the app that was
  // already running.
  expect(await (await spawnHost(home, { args: [first] })).ended).toBe(0)
  const question = page.getByRole('dialog')
  await question.getByText('Gives agents the tool “add”').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/pluginQuestion.png` })
  await question.getByRole('button', { name: 'Don’t' }).click()
  await question.waitFor({ state: 'detached' })
  // count() does not wait for anything, so it is asked again until the number fits.
  await expect.poll(() => page.getByRole('button', { name: /^Notes/ }).count()).toBe(0)

  await drop(page, { x: 700, y: 400 }, { files: [first] })
  await question.getByRole('button', { name: 'Install' }).click()
  await page.getByText('“Notes” is installed').waitFor()
  await page.getByRole('navigation').getByRole('link', { name: 'Plug-ins' }).waitFor()

  await page.goto(session)
  // A locator is looked up anew with each use, so this one still works after the page is loaded
  // again further down.
  const text = page
    .getByRole('textbox', { name: /message/i })
    .or(page.locator('main [role="textbox"]'))
    .first()
  await text.click()
  await page.keyboard.type('/not')
  await page.getByRole('option', { name: /\/notes/ }).click()
  await page.keyboard.type('buy milk')
  await page.keyboard.press('Enter')
  await page.getByText('Noted.').waitFor()
  const asked = JSON.stringify(model.requests.map(({ body }) => body))
  // The backslashes are there because the text is searched in JSON. It shows that the chosen
  // command reaches the model as a note with the id of the plug-in, in front of what the user
  // typed.
  expect(asked).toContain('[plug-in to use \\"Notes\\" (ghost_id: _root__notes)] buy milk')

  await openPlugin(page, 'Notes')
  await page.getByRole('switch', { name: 'In a project' }).click()
  await expect.poll(() => page.getByRole('switch', { name: 'In a project' }).isChecked()).toBe(false)
  await page.goto(session)
  await text.click()
  await page.keyboard.type('@Notes')
  // There is no event for a suggestion that does not come. Without the pause, zero matches would
  // also be found before the list had time to open.
  await page.waitForTimeout(500)
  expect(await page.getByRole('option', { name: /Keeps notes/ }).count()).toBe(0)
  await page.keyboard.press('Escape')

  await openPlugin(page, 'Notes')
  // The same id with a higher version, so the dialog offers an update. The `node` entry is new and
  // has to be pointed out before the user agrees.
  await drop(page, { x: 700, y: 400 }, { files: [await pack(home, '1.1.0', { node: { entry: 'server.js' } })] })
  await question.getByText('Runs a program of its own').waitFor()
  await question.getByRole('button', { name: 'Update' }).click()
  await page.getByText('“Notes” is now version 1.1.0').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/plugin.png` })
  await page.getByRole('button', { name: 'More about “Notes”' }).click()
  await page.getByRole('menuitem', { name: 'Remove' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  await page.getByText('“Notes” is removed').waitFor()
  // The button that had the focus is gone with its plug-in. The focus has to land on an entry that
  // remains, or somebody who uses the keyboard would lose their place.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toMatch(/^Marnu GitHub/)
  await expect.poll(() => page.getByRole('button', { name: /^Notes/ }).count()).toBe(0)
  await model.close()
})

test('a plug-in that came with the app goes, stays away, and comes back', async () => {
  const home = freshHome()
  const app = await startApp({ home })
  await openMore(app.page, 'Plug-ins')
  await openPlugin(app.page, 'Marnu GitHub')
  await app.page.getByRole('button', { name: 'More about “Marnu GitHub”' }).click()
  await app.page.getByRole('menuitem', { name: 'Remove' }).click()
  await app.page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  await app.page.getByRole('button', { name: 'Bring back' }).waitFor()
  await app.quit()

  // Started with the same home: the removal has to last beyond the run in which it was made, and
  // so does the offer to undo it.
  const { page } = await startApp({ home })
  await openMore(page, 'Plug-ins')
  await page.getByRole('button', { name: 'Bring back' }).click()
  await page.getByRole('switch', { name: 'Use “Marnu GitHub”' }).waitFor()
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toContain('Marnu GitHub')
  await page.getByRole('button', { name: 'Bring back' }).waitFor({ state: 'detached' })
})

test('what a plug-in shows waits behind the work, and a package that is dropped on its page goes to the app', async () => {
  const home = freshHome()
  // The plug-in passes on the `ok` that the app gave to its preview-request, so the result of the
  // tool depends on whether the preview was accepted.
  const show = `marnu.onHostMessage(async ({ type, callId }) => {
    if (type !== 'tool-call') return
    const { ok } = await marnu.send({ type: 'preview-request', url: 'https://example.org/garden' })
    await marnu.send({ type: 'tool-result', callId, ok, result: 'it is there' })
  })`
  const tools = [{ name: 'show', description: 'Shows the garden.' }]
  const abilities = { command: 'garden', preview: { hosts: ['example.org'] }, settingsHtml: 'own.html' }
  const files = { 'main.js': show, 'own.html': '<h1>Beds</h1>' }
  await installGhost(home, { id: 'garden', name: 'Garden', tools, ...abilities }, files)
  const input = { ghost_id: 'garden', tool: 'show' }
  const model = await modelServer([
    { toolResult: /it is there/, answer: { text: 'Look beside.' } },
    { user: 'show it', answer: { toolCalls: [{ name: 'mcp__marnu__ghost_call', input }] } },
  ])
  const app = await startApp({ home })
  const { page } = app
  await openSession(app, model)
  // Plug-ins learn of a session once the user has settled there.
  await page.waitForTimeout(2500)
  await say(page, 'show it')
  await page.getByRole('button', { name: 'Allow', exact: true }).click({ timeout: 60_000 })
  await page.getByText('Look beside.').waitFor({ timeout: 60_000 })
  await page.getByRole('button', { name: 'Show right sidebar – something new' }).click()
  // Not selected: the page of the plug-in waits in the background and is marked as not opened by
  // the user.
  await page.getByRole('tab', { name: /example\.org.*not opened by you/, selected: false }).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/pluginPreview.png` })

  await openPlugin(page, 'Garden')
  const frame = page.locator('iframe')
  await frame.contentFrame().getByText('Beds').waitFor()
  const { x, y } = (await frame.boundingBox()) ?? { x: 0, y: 0 }
  // Drops 60 pixels inside the frame; the last point lies 20 pixels to the left of it, outside.
  // What happens over a frame goes to the document in it and not to the page around it, which is
  // why this is tried apart from a drop on the page.
  const dropOnFrame = async (...files: string[]) => drop(page, { x: x + 60, y: y + 60 }, { files }, { x: x - 20, y })
  // “Garden” and the installed “garden” differ only in the capital, and that has to count as the
  // same command.
  await dropOnFrame(await packGhost(home, { id: 'taken', name: 'Taken', command: 'Garden' }, { 'main.js': '' }))
  await page.getByText('Another plug-in has the same command: /Garden – Garden').waitFor()
  await dropOnFrame(
    await packGhost(home, { id: 'flowers', name: 'Garden', tools }, { 'main.js': '' }),
    await packGhost(home, { id: 'pond', name: 'Pond' }, { 'main.js': '' }),
  )
  // Garden is already the name of an installed plug-in with another id, so the title adds the id
  // of the new one.
  const question = page.getByRole('dialog', { name: 'Install “Garden (flowers)” 1.0.0?' })
  await question.waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/pluginOverFrame.png` })
  await question.getByRole('button', { name: 'Don’t' }).click()
  // Both files came with one drop. Their questions are put one after the other, and a refusal of
  // the first does not take the second away.
  await page.getByRole('dialog', { name: 'Install “Pond” 1.0.0?' }).waitFor()
  await model.close()
})
