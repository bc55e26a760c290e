import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { bash, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const pane = (page: Page, title: string): Locator => page.getByRole('group', { name: new RegExp(`^${title}, pane`) })
const inSight = async (part: Locator) => (await part.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 }
const hasFocus = (part: Locator) => part.locator(':focus').waitFor()

test('sessions stand side by side, each key goes to the one in use, and the layout is there again', async () => {
  const model = await modelServer([
    { user: 'first', answer: { text: 'I am the first.' } },
    bash('second', 'touch second'),
    bash('again', 'touch again'),
    { toolResult: /./, answer: { text: 'Done.' } },
  ])
  const home = freshHome()
  const app = await startApp({ home })
  const { page } = app
  await page.setViewportSize({ width: 1280, height: 800 })
  await openSession(app, model)
  await say(page, 'first')
  await page.getByText('I am the first.').waitFor()
  await openSession(app, model)
  await say(page, 'second')
  await page.getByText('Run this command?').waitFor()

  // From the list's menu: the session that was open stays in its place.
  await page.getByRole('treeitem', { name: /^first/ }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open beside' }).click()
  const [first, second] = [pane(page, 'first'), pane(page, 'second')]
  await hasFocus(first)
  expect((await inSight(first)).x).toBeGreaterThan((await inSight(second)).x)
  expect((await inSight(second)).width).toBeGreaterThanOrEqual(360)
  await until('the name of the window', async () => (await page.title()).startsWith('first'))

  // A key that would answer the question of the other session, or stop it, stays here.
  await page.waitForTimeout(600)
  await page.keyboard.press('1')
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  await first.getByRole('log').click()
  await page.keyboard.type('again')
  expect(await first.getByRole('textbox').innerText()).toBe('again')
  expect((await second.getByRole('textbox').innerText()).trim()).toBe('')
  await page.keyboard.press('Enter')
  await first.getByText('Run this command?').waitFor()
  await page.keyboard.press('F6')
  await hasFocus(second)
  await page.keyboard.press('1')
  await second.getByText('Done.').waitFor()
  await first.getByText('Run this command?').waitFor()

  // A pane is dragged by its header.
  const from = await inSight(second.getByRole('heading', { name: 'second' }))
  const to = await inSight(first)
  await page.mouse.move(from.x + 5, from.y + 5)
  await page.mouse.down()
  await page.mouse.move(to.x + to.width / 2, to.y + to.height / 2, { steps: 5 })
  await page.mouse.move(to.x + to.width / 2, to.y + to.height - 20, { steps: 5 })
  await page.mouse.up()
  await until('one above the other', async () => (await inSight(second)).y > (await inSight(first)).y)
  const divider = page.getByRole('separator', { name: 'Resize panes' })
  const height = (await inSight(first)).height
  await divider.press('ArrowUp')
  await until('the new height', async () => (await inSight(first)).height === height - 16)
  await app.quit()

  const again = await startApp({ home })
  await again.page.setViewportSize({ width: 1280, height: 800 })
  const back = pane(again.page, 'first')
  await back.getByText('I am the first.').waitFor()
  expect((await inSight(back)).height).toBe(height - 16)

  // A small window shows the one in use; a closed pane leaves its room to the other.
  await hasFocus(pane(again.page, 'second'))
  await again.page.setViewportSize({ width: 1000, height: 420 })
  await back.waitFor({ state: 'detached' })
  await again.page.getByRole('main').getByText('Done.').waitFor()
  await again.page.setViewportSize({ width: 1280, height: 800 })
  await pane(again.page, 'second').getByRole('button', { name: 'Close pane' }).click()
  await again.page.getByRole('main').getByText('I am the first.').waitFor()
  expect(await again.page.getByRole('button', { name: 'Close pane' }).count()).toBe(0)
  await again.page.getByRole('main').getByRole('textbox').and(again.page.locator(':focus')).waitFor()
  await model.close()
})
