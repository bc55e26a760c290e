import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const openApp = sharedApp()

test('a pasted picture reaches the model and is still in the chat after a restart', async () => {
  const home = freshHome()
  const model = await modelServer([{ user: 'what is this', answer: { text: 'A red square.' } }])
  const app = await startApp({ home })
  await openSession(app, model)
  await app.page.getByRole('textbox').click()
  await copyPicture(app.page)
  await app.page.keyboard.press('Control+V')
  const attached = app.page.getByRole('list', { name: 'Attachments' }).getByRole('listitem')
  await attached.waitFor()
  await until('the preview', () => isShown(app.page, '[data-attachment] img'))
  await say(app.page, 'what is this')
  await app.page.getByText('A red square.').waitFor()
  expect(await attached.count()).toBe(0)
  const asked = model.requests.filter(({ userText }) => userText.includes('what is this'))
  expect(asked.map(({ imageCount }) => imageCount)).toContain(1)
  await until('the picture', () => isShown(app.page, 'article img'))
  await idle(app.page)
  await app.quit()

  const again = await startApp({ home })
  await until('the picture after the restart', () => isShown(again.page, 'article img'))
  await model.close()
})

test('the files of the folder are offered behind an at-sign', async () => {
  const model = await modelServer([])
  const app = await openApp()
  const folder = await openSession(app, model, ownFolder(app))
  fs.mkdirSync(path.join(folder, 'src'))
  fs.writeFileSync(path.join(folder, 'src/needle.ts'), '')
  await app.page.getByRole('textbox').click()
  await app.page.keyboard.type('look at @need')
  await app.page.getByRole('option', { name: 'needle.ts' }).waitFor()
  await app.page.keyboard.press('Enter')
  await app.page.getByRole('textbox').getByText('needle.ts').waitFor()
  await model.close()
})

/** As another program does it: the clipboard then holds a picture without a file. */
async function copyPicture(page: Page): Promise<void> {
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(60, 40)
    const context = canvas.getContext('2d')
    if (!context) throw new Error('no canvas')
    context.fillStyle = 'red'
    context.fillRect(0, 0, 60, 40)
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })])
  })
}

const isShown = (page: Page, selector: string) =>
  page.evaluate((wanted) => (document.querySelector<HTMLImageElement>(wanted)?.naturalWidth ?? 0) === 60, selector)
