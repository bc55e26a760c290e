/*
 * Drives the app through two scripted answers: one with a code block that is copied and pasted
 * back, one with pictures and file names that are looked at and opened. Both tests follow one
 * order: script the model server, take an app from the shared opener, open a session in a folder
 * belonging to that app, say the prompt the script answers, and wait until the conversation is
 * idle. Only then do they act on the rendered answer.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { until } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const openApp = sharedApp()

test('a code block is copied and pasted', async () => {
  // Quotes, an indented line and characters outside ASCII are in here so that a copy which
  // escapes, trims or re-encodes the text fails the comparison at the end.
  const code = 'for (const a of b) {\n  say("ü → 好")\n}'
  const model = await modelServer([{ user: 'write it', answer: { text: `Here:\n\n\`\`\`js\n${code}\n\`\`\`` } }])
  const app = await openApp()
  await openSession(app, model, ownFolder(app))
  await say(app.page, 'write it')
  await idle(app.page)
  await app.page.locator('figure').getByRole('button', { name: 'Copy' }).click()
  // The click can return before the clipboard is filled, so it is read again until a character of
  // the second line is there.
  await until('the copy', () => app.page.evaluate(async () => (await navigator.clipboard.readText()).includes('好')))
  const composer = app.page.getByRole('main').getByRole('textbox')
  await composer.click()
  await app.page.keyboard.press('Control+V')
  const pasted = () => composer.innerText()
  await until('the pasted text', async () => (await pasted()).includes('好'))
  // An editor may show one line break as several in innerText, so runs of them count as one. The
  // indentation of the second line still has to match.
  expect((await pasted()).replace(/\n+/g, '\n').trim()).toBe(code)
  // On selected text the browser's own menu offers the same.
  const hasMenu = () =>
    app.page.evaluate(() => {
      const text = document.querySelector('figure code')
      const { x = 0, y = 0 } = text?.getBoundingClientRect() ?? {}
      const place = { clientX: x + 5, clientY: y + 5, bubbles: true, cancelable: true }
      // dispatchEvent gives false when a listener called preventDefault, so false means the
      // browser's menu was held back and true that it may open. Without a code block the result is
      // undefined, which passes neither check.
      return text?.dispatchEvent(new MouseEvent('contextmenu', place))
    })
  expect(await hasMenu()).toBe(false)
  // Its colours come a little later, and would take the selection away.
  await app.page.locator('figure code span').getByText('const', { exact: true }).waitFor()
  await app.page.locator('figure code').selectText()
  expect(await hasMenu()).toBe(true)
  await model.close()
})

test('the pictures and files of an answer are seen and open', async () => {
  // The `%20` has to lead to a file with a real space in its name, and the bare `App.tsx:2` to a
  // file two folders down. `later.svg` doesn't exist yet when the answer comes.
  const text = 'See `App.tsx:2` and `src/`.\n\n![The chart](out/my%20chart.svg)\n\n![Later](later.svg)'
  const model = await modelServer([{ user: 'draw it', answer: { text } }])
  const app = await openApp()
  const { page } = app
  const folder = await openSession(app, model, ownFolder(app))
  const write = (name: string, content: string) => {
    fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    fs.writeFileSync(path.join(folder, name), content)
  }
  // The width tells the pictures apart: naturalWidth is 70 or 90 once the right file has loaded,
  // and 0 while nothing has.
  const drawing = (width: number) => `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="50"/>`
  write('out/my chart.svg', drawing(70))
  write('src/deep/App.tsx', 'first line\nsecond line')
  await say(page, 'draw it')
  await idle(page)

  const widthOf = (name: string) =>
    page.getByRole('img', { name }).evaluateAll((found) => (found.at(-1) as HTMLImageElement | undefined)?.naturalWidth)
  await until('the picture', async () => (await widthOf('The chart')) === 70)
  // The second one is written after the answer; it comes when the user is back at the window.
  await page.getByText('Later').waitFor()
  // What is still missing takes no room while it is looked for again.
  const heights = await page.getByRole('log').evaluate(async (log) => {
    const found = new Set<number>()
    // The focus event sets off the new search for the missing picture. The height is then taken in
    // 20 frames, and a set of size 1 means that no frame differed from another.
    dispatchEvent(new Event('focus'))
    for (let frame = 0; frame < 20; frame++) {
      await new Promise(requestAnimationFrame)
      found.add(log.scrollHeight)
    }
    return found.size
  })
  expect(heights).toBe(1)
  write('later.svg', drawing(90))
  // The file has to be written before this event, or the search it sets off would find nothing
  // again.
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await until('the later picture', async () => (await widthOf('Later')) === 90)
  await page.getByRole('button', { name: 'Enlarge: The chart' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('img', { name: 'The chart' }).waitFor()
  await page.keyboard.press('ArrowRight')
  await dialog.getByRole('img', { name: 'Later' }).waitFor()
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })

  await page.getByRole('button', { name: 'src/' }).waitFor()
  await page.getByRole('button', { name: 'App.tsx:2' }).click()
  // Beside the conversation, in a panel that opens for it.
  await page.getByRole('complementary').getByText('second line').waitFor()
  // count() looks once and doesn't wait, so it is asked only after the panel shows the file.
  expect(await dialog.count()).toBe(0)
  expect(await page.getByText('This part of the window has stopped working').count()).toBe(0)
  await model.close()
})
