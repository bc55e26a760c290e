/*
 * Tests several sessions shown in panes of one window: where keys and dropped files go, how panes
 * are dragged, resized, restored and closed, and that a draft stays in its pane. The tests start
 * sessions one after the other, then use the context menu of the session list to put an earlier
 * one beside the current one. Panes are found by the title of their session, which comes from its
 * first prompt, so the prompts "first" and "second" double as names.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { bash, openSession, say } from './support/conversation'
import { drop } from './support/drop'
import { modelServer } from './support/modelServer'

test('sessions stand side by side, and each key goes to the one in use', async () => {
  // The commands for "second" and "again" both ask for permission, so that later each pane has an
  // open question and a key could reach the wrong one.
  const model = await modelServer([
    { user: 'first', answer: { text: 'I am the first.' } },
    bash('second', 'touch second'),
    bash('again', 'touch again'),
    { toolResult: /./, answer: { text: 'Done.' } },
  ])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  await say(page, 'first')
  await page.getByText('I am the first.').waitFor()
  await openSession(app, model)
  await say(page, 'second')
  await page.getByText('Run this command?').waitFor()

  // Locators look for their element at each use, so the one for "first" can be made before its
  // pane is there.
  const [first, second] = [pane(page, 'first'), pane(page, 'second')]
  await openBeside(page, 'first')
  await first.locator(':focus').waitFor()
  expect((await boxOf(second)).width).toBeGreaterThanOrEqual(360)
  expect((await boxOf(first)).x).toBeGreaterThan((await boxOf(second)).x)
  await until('the name of the window', async () => (await page.title()).startsWith('first'))

  // What would answer the question of the other session, or stop it, does neither.
  await page.waitForTimeout(600)
  // All of these go to "first", which has the focus. If the 1 lands in its text box, Backspace
  // takes it out again, so that the box holds exactly "again" below.
  for (const key of ['1', 'Backspace', 'Enter', 'Escape']) await page.keyboard.press(key)
  await first.getByRole('log').click()
  // The log was clicked, not the text box, and typing must still end up in the box of that pane.
  await page.keyboard.type('again')
  expect(await first.getByRole('textbox').innerText()).toBe('again')
  // An empty editable box may still report a line break, hence the trim.
  expect((await second.getByRole('textbox').innerText()).trim()).toBe('')
  await first.getByRole('log').focus()
  await page.keyboard.press('Control+A')
  expect(await page.evaluate(() => String(getSelection()))).toContain('I am the first.')
  await first.getByRole('textbox').focus()
  await page.keyboard.press('Enter')
  await first.getByText('Run this command?').waitFor()
  await page.keyboard.press('F6')
  await second.locator(':focus').waitFor()
  await page.waitForTimeout(600)
  await page.keyboard.press('Enter')
  await second.getByText('Done.').waitFor()
  // Both questions were open, and Enter after F6 may answer just the one in "second".
  await first.getByText('Run this command?').waitFor()

  // What is dropped belongs to the session below it, whichever is in use.
  const { x, y } = await boxOf(first.getByRole('log'))
  // "second" is in use since F6, but the point lies 50 pixels right and 20 down from the corner of
  // the log of "first". This test's own source serves as the file.
  await drop(page, { x: x + 50, y: y + 20 }, { files: [import.meta.filename] })
  await first.getByRole('list', { name: 'Attachments' }).getByText('panes.e2e.ts').waitFor()
  await model.close()
})

test('panes are moved and resized, the layout is there again, and a small window shows one of them', async () => {
  // A rule without a condition answers whatever is said.
  const model = await modelServer([{ answer: { text: 'Hello.' } }])
  const home = freshHome()
  const app = await startApp({ home })
  const { page } = app
  await page.setViewportSize({ width: 1280, height: 800 })
  for (const title of ['first', 'second']) {
    await openSession(app, model)
    await say(page, title)
    await page.getByRole('log').getByText('Hello.').waitFor()
  }
  const [first, second] = [pane(page, 'first'), pane(page, 'second')]
  await openBeside(page, 'first')

  const from = await boxOf(second.getByRole('heading', { name: 'second' }))
  const to = await boxOf(first)
  await page.mouse.move(from.x + 5, from.y + 5)
  await page.mouse.down()
  // The pointer moves in small steps, so that the page sees a drag and not a jump. It ends 20
  // pixels above the lower edge of "first", which asks for a place below it.
  await page.mouse.move(to.x + to.width / 2, to.y + to.height / 2, { steps: 5 })
  await page.mouse.move(to.x + to.width / 2, to.y + to.height - 20, { steps: 5 })
  await page.mouse.up()
  await until('one above the other', async () => (await boxOf(second)).y > (await boxOf(first)).y)
  await second.locator(':focus').waitFor()
  const { height } = await boxOf(first)
  await page.getByRole('separator', { name: 'Resize panes' }).press('ArrowUp')
  // One press moves the separator by 16 pixels, so an upper pane of 400 would become 384. The
  // height is read before the press for this reason.
  await until('the new height', async () => (await boxOf(first)).height === height - 16)
  // The second start uses the same home, where the layout must have been kept, so the first app
  // has to be gone by then.
  await app.quit()

  const { page: again } = await startApp({ home })
  // The same size as before the restart, or the heights could not be compared.
  await again.setViewportSize({ width: 1280, height: 800 })
  await until('the same height', async () => (await boxOf(pane(again, 'first'))).height === height - 16)
  await pane(again, 'second').locator(':focus').waitFor()
  // Too low for two panes above each other. The one in use, "second", is the one that stays.
  await again.setViewportSize({ width: 1000, height: 420 })
  await pane(again, 'first').waitFor({ state: 'detached' })
  await again.getByRole('heading', { name: 'second' }).waitFor()
  // The other one is not lost.
  await again.getByRole('button', { name: 'Show another pane (2/2)' }).click()
  await again.getByRole('menuitemcheckbox', { name: 'first' }).click()
  await again.getByRole('heading', { name: 'first' }).waitFor()
  // With a single pane in view, F6 changes which one that is.
  await again.keyboard.press('F6')
  await again.getByRole('heading', { name: 'second' }).waitFor()
  await again.setViewportSize({ width: 1280, height: 800 })
  await pane(again, 'second').getByRole('button', { name: 'Close pane' }).click()
  // The last pane can't be closed, so no pane offers the button any more.
  await again.getByRole('button', { name: 'Close pane' }).waitFor({ state: 'detached' })
  await again.getByRole('heading', { name: 'first' }).waitFor()
  // Takes the text box that also has the focus: closing a pane must hand the focus to the one that
  // is left.
  await again.getByRole('main').getByRole('textbox').and(again.locator(':focus')).waitFor()
  await model.close()
})

test('a new session keeps its pane while the user looks at another one', async () => {
  const model = await modelServer([{ answer: { text: 'Hello.' } }])
  const app = await startApp()
  const { page } = app
  await page.setViewportSize({ width: 1280, height: 800 })
  for (const title of ['first', 'second']) {
    await openSession(app, model)
    await say(page, title)
    await page.getByRole('log').getByText('Hello.').waitFor()
  }
  await openBeside(page, 'first')
  await page.getByRole('link', { name: 'New session' }).click()
  const begun = pane(page, 'New session')
  await begun.getByRole('textbox').click()
  await page.keyboard.type('third')
  await pane(page, 'second').getByRole('log').click()
  await until('the other pane in use', async () => (await page.title()).startsWith('second'))
  // The unsent text must outlast the change to another pane.
  expect(await begun.getByRole('textbox').innerText()).toBe('third')

  await begun.getByRole('textbox').click()
  await page.keyboard.press('Enter')
  // Sending renames the session from "New session" to "third", so the locator in begun no longer
  // fits and a new one is needed.
  await pane(page, 'third').getByText('Hello.').waitFor()
  await pane(page, 'second').waitFor()
  await model.close()
})

/**
 * The start is anchored and ", pane" must follow, so a title that is merely part of another does
 * not match. The title goes into the pattern as it is, so it should be plain words. Defined below
 * the tests, but set before they run, since test only registers them.
 */
const pane = (page: Page, title: string): Locator => page.getByLabel(new RegExp(`^${title}, pane`))
/**
 * An element that is not visible has no box. Zeros in its place let a polling check go on instead
 * of throwing.
 */
const boxOf = async (part: Locator) => (await part.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 }

async function openBeside(page: Page, title: string): Promise<void> {
  await page.getByRole('treeitem', { name: new RegExp(`^${title}`) }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open beside' }).click()
}
