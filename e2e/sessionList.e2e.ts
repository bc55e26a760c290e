import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { holdRequests, idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

// The list of sessions as somebody uses it who has many of them.

const session = (page: Page, name: string | RegExp) => page.getByRole('treeitem', { name })

test('a session is pinned, archived, found again by what was said in it, restored and deleted', async () => {
  const model = await modelServer([
    {
      user: 'water the plants',
      answer: { text: 'The fern on the balcony of the château was thirsty.\n\n阳台上的蕨类植物需要浇水。' },
    },
    { user: 'sort the mail', answer: { text: 'Three letters, no bills.' } },
  ])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  await say(page, 'water the plants')
  await page.getByText('The fern on the balcony').waitFor()
  await openSession(app, model)
  await say(page, 'sort the mail')
  await page.getByText('Three letters').waitFor()
  await idle(page)

  const list = page.getByRole('tree')
  await session(page, 'water the plants').click()
  await page.getByText('The fern on the balcony').waitFor()
  // Whoever clicks a session goes on typing in it; the keys of the list are for the keyboard.
  await page.keyboard.type('p')
  await page.getByRole('main').getByRole('textbox').getByText('p', { exact: true }).waitFor()
  await page.keyboard.press('Backspace')
  await list.press('ArrowRight')
  await list.press('p')
  const pinned = session(page, 'Pinned')
  // A click folds a group, which outlives the page; the right arrow unfolds it.
  await pinned.click()
  await session(page, 'water the plants').waitFor({ state: 'detached' })
  await page.reload()
  await pinned.and(page.locator('[aria-expanded="false"]')).waitFor()
  await list.press('Home')
  await list.press('ArrowRight')
  await session(page, 'water the plants').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Archive' }).click()
  await session(page, 'water the plants').waitFor({ state: 'detached' })

  // The shortcut brings a hidden sidebar back, and not one letter gets lost.
  await page.keyboard.press('Control+Backslash')
  await page.keyboard.press('Control+k')
  await page.keyboard.type('balcony fern')
  await page.getByRole('option', { name: /fern on the balcony/ }).waitFor()
  await page.getByRole('searchbox').fill('château “the balcony”')
  await page.getByRole('option', { name: /balcony of the château/ }).waitFor()
  await page.getByRole('searchbox').fill('蕨类')
  await page.getByRole('option', { name: /蕨类植物/ }).click()
  await page.getByRole('log').getByText('The fern on the balcony').waitFor()
  await page.getByRole('searchbox').press('Escape')

  await page.getByRole('button', { name: 'Archived' }).click()
  const archived = page.getByRole('option', { name: 'water the plants' })
  await archived.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Restore' }).click()
  await page.getByText('Nothing archived').waitFor()
  await page.getByRole('button', { name: 'Archived' }).last().click()
  await session(page, 'water the plants').click()
  await list.press('ArrowRight')
  await list.press('Delete')
  await page.getByRole('button', { name: 'Archived' }).click()
  await archived.waitFor()
  await page.getByRole('listbox', { name: 'Archived' }).press('Home')
  await page.getByRole('listbox', { name: 'Archived' }).press('Delete')
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await page.getByText('Nothing archived').waitFor()
  const left = await page.evaluate(async () => {
    const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    return (await localDb.conversations.search({ query: 'plants', includeArchived: true })).results.length
  })
  expect(left).toBe(0)

  // Whoever goes on from the archive sees the new session in the list, and may click beside it while writing.
  await page.keyboard.press('Control+n')
  await page.keyboard.type('sort the mail')
  await page.getByRole('button', { name: 'Hide sidebar' }).click()
  await page.getByRole('button', { name: 'Show sidebar' }).click()
  await page.keyboard.type('box')
  await page.keyboard.press('Enter')
  await session(page, 'sort the mailbox').waitFor()
  await model.close()
})

test('a turn that a crash cut off is marked in the list until the session is looked at', async () => {
  const home = freshHome()
  const words = Array.from({ length: 400 }, (_, index) => `word${index} `)
  const model = await modelServer([{ user: 'talk long', answer: { text: words, delayMs: 50 } }])
  const app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, 'talk long')
  await app.page.getByText(/word5 /).waitFor()
  await app.page.getByRole('link', { name: /New session/ }).click()
  await session(app.page, /talk long.*Working/).waitFor()
  await app.kill()

  const mark = (page: Page) => session(page, /talk long.*Stopped with an error/)
  const again = await startApp({ home })
  await mark(again.page).click()
  await mark(again.page).waitFor({ state: 'detached' })
  await again.page.getByRole('link', { name: /New session/ }).click()
  await again.quit()

  const third = await startApp({ home })
  await session(third.page, 'talk long').waitFor()
  await until('the host to be asked', () =>
    third.page.evaluate(() => localStorage.getItem('marnu.sessions.toldErrors.local')),
  )
  expect(await mark(third.page).count()).toBe(0)
  await model.close()
})

test('somebody who only uses the keyboard starts sessions in a row, and no stray key stops them', async () => {
  const words = Array.from({ length: 400 }, (_, index) => `word${index} `)
  const model = await modelServer([{ user: /job/, answer: { text: words, delayMs: 100 } }])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  // The host hears of all that only later.
  await page.evaluate(holdRequests, 1000)
  const jobs = ['job one', 'job two', 'job three', 'job four']
  for (const job of jobs) {
    await page.keyboard.press('Control+n')
    await page.keyboard.type(job)
    await page.keyboard.press('Enter')
  }
  // What follows at once belongs to the last one.
  await page.keyboard.type('and then')
  await page.keyboard.press('Enter')
  for (const job of jobs) await session(page, new RegExp(`${job}.*Working`)).waitFor()
  await page.getByRole('listitem').getByText('and then').waitFor()

  await page.keyboard.press('Control+k')
  await page.keyboard.press('Escape')
  await page.getByRole('main').getByRole('textbox').and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Control+k')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Archive' }).press('Enter')
  await page.getByRole('alertdialog').press('Escape')
  await page.getByRole('tree').and(page.locator(':focus')).waitFor()
  for (const job of jobs) expect(await session(page, new RegExp(`${job}.*Working`)).count()).toBe(1)
  await model.close()
})
