/*
 * Follows pictures, files and folders from the clipboard, the at-sign or a drop into the draft and
 * on to the model. Each test checks what the page shows, and the first and third also read the
 * requests the scripted server got. The picture test starts its own app because it has to restart
 * it on the same home, while the others share one and work in folders of their own.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { drop } from './support/drop'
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
  // The list entry can be there before its picture has loaded, so the preview is checked by its
  // real width.
  await until('the preview', () => isShown(app.page, '[data-attachment] img'))
  await say(app.page, 'what is this')
  await app.page.getByText('A red square.').waitFor()
  // Sending has to empty the list of attachments, or the picture would go out again with the next
  // message.
  expect(await attached.count()).toBe(0)
  const asked = model.requests.filter(({ userText }) => userText.includes('what is this'))
  expect(asked.map(({ imageCount }) => imageCount)).toContain(1)
  await until('the picture', () => isShown(app.page, 'article img'))
  // The turn should be over before the app quits, as the restart has to find the picture in the
  // stored chat.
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
  // The folder and the file are made after the session was opened, so the list must not depend on
  // what was there at the start.
  fs.mkdirSync(path.join(folder, 'src'))
  fs.writeFileSync(path.join(folder, 'src/needle.ts'), '')
  await app.page.getByRole('textbox').click()
  await app.page.keyboard.type('look at @need')
  // The option has to be up before Enter is pressed, as Enter is also the key that sends a
  // message.
  await app.page.getByRole('option', { name: 'needle.ts' }).waitFor()
  await app.page.keyboard.press('Enter')
  await app.page.getByRole('textbox').getByText('needle.ts').waitFor()
  await model.close()
})

test('what is dropped on a message lands where it was dropped, and nothing of the draft is lost', async () => {
  const model = await modelServer([{ answer: { text: 'I see them.' } }])
  const app = await openApp()
  const { page } = app
  const folder = await openSession(app, model, ownFolder(app))
  const elsewhere = ownFolder(app, 'my notes')
  fs.mkdirSync(path.join(folder, 'src'))
  fs.writeFileSync(path.join(folder, 'list.txt'), '')
  const text = page.getByRole('main').getByRole('textbox')
  await text.click()
  // Two spaces after "compare": offset 8 lies between them, after the seven letters and the first
  // space, so the folder lands with a space on either side.
  await page.keyboard.type('compare  with the plan')
  const { x, y, height } = (await text.boundingBox()) ?? { x: 0, y: 0, height: 0 }
  // An empty range has no width, but its box still gives the x of the spot between two characters.
  const afterCompare = await text.evaluate((element) => {
    const words = document.createTreeWalker(element, NodeFilter.SHOW_TEXT).nextNode()
    const range = document.createRange()
    if (words) range.setStart(words, 8)
    return range.getBoundingClientRect().x
  })
  const inText = { x: afterCompare, y: y + height / 2 }
  // One drop, two outcomes: the folder becomes part of the text at that spot, and the file becomes
  // an attachment.
  await drop(page, inText, { files: [path.join(folder, 'src'), path.join(folder, 'list.txt')] })
  const attachments = page.getByRole('list', { name: 'Attachments' })
  await attachments.getByText('list.txt').waitFor()
  await text.getByText('src/').waitFor()
  // The editor may set its own white space around the folder, so only its presence is checked.
  await expect.poll(() => text.innerText()).toMatch(/^compare\s+src\/\s+with the plan$/)

  // A passage from elsewhere comes as plain text, and nothing that is marked gives way to it.
  await page.keyboard.press('Control+a')
  // Dropped near the start of the text while all of it is marked. Had it replaced the marked text,
  // the draft would be lost.
  await drop(page, { x: x + 14, y: inText.y }, { text: 'Please ', html: '<h1>Please </h1>' })
  await expect.poll(() => text.innerText()).toMatch(/^Please compare\s+src\/\s+with the plan$/)

  // Beside the text files are taken, too; a folder then stands where the user was writing.
  await page.keyboard.press('Control+End')
  const log = await page.getByRole('log').boundingBox()
  await drop(page, { x: (log?.x ?? 0) + 40, y: (log?.y ?? 0) + 40 }, { files: [elsewhere] })
  await text.getByText('my notes/').waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('I see them.').waitFor()
  // The page shows short names, but the model must be told the full paths of the second folder and
  // the file.
  const said = model.requests.at(-1)?.userText
  expect(said).toMatch(/Please compare\s+\S*src\/\S*\s+with the plan/)
  expect(said).toContain(`${elsewhere}/`)
  expect(said).toContain(path.join(folder, 'list.txt'))
  await model.close()
})

/** As another program does it: the clipboard then holds a picture without a file. */
async function copyPicture(page: Page): Promise<void> {
  // Runs inside the page, since the clipboard belongs to the browser. The picture is drawn there
  // and never has a path on disk.
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(60, 40)
    const context = canvas.getContext('2d')
    if (!context) throw new Error('no canvas')
    context.fillStyle = 'red'
    context.fillRect(0, 0, 60, 40)
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })])
  })
}

/**
 * The width is 0 while the picture is missing, still loading or broken. 60 is the width
 * copyPicture draws, so the two numbers have to change together.
 */
const isShown = (page: Page, selector: string) =>
  page.evaluate((wanted) => (document.querySelector<HTMLImageElement>(wanted)?.naturalWidth ?? 0) === 60, selector)
