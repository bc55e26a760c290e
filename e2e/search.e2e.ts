/*
 * Tests the three searches of the app: over all sessions, within the open conversation and in the
 * settings. The tests share one app and one stock of written sessions, in which a few messages are
 * rewritten with rare words, so the expected hits are known. Since the state carries over, the
 * tests put back what they change, such as the window size, the search field and the language.
 * Found places are checked through the CSS highlights as well as the visible text.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { until } from './support/app'
import { RESULT_END, writeConversation } from './support/longConversation'
import { addSession, rewriteMessage, writeSessions, writeWorkingTurn } from './support/manySessions'
import { sharedApp } from './support/sharedApp'

// How somebody finds what they remember, in 3,000 sessions, in the open conversation and in the settings.

const openApp = sharedApp()
/**
 * Lives outside the tests, so the sessions are written once for all of them.
 */
let hasSessions = false

/**
 * The sessions are written behind the back of the running app, so the page is reloaded afterwards.
 * Two messages share "heron", "reeds" and "dawn", but only one contains "the heron left".
 */
async function openWithSessions() {
  const app = await openApp()
  if (!hasSessions) {
    writeSessions(app.home, 3000, 6)
    rewriteMessage(app.home, 's2500-3', 'At dawn the heron left the reeds. 苍鹭在黎明时离开了芦苇丛。')
    rewriteMessage(app.home, 's100-1', 'A heron and the reeds, but no dawn.')
    await app.page.reload()
    hasSessions = true
  }
  return app
}

/**
 * Counts all rows of the list, including "Show more" and "Too many to show", not just messages.
 */
const hits = (page: Page) => page.getByRole('listbox', { name: 'Search results' }).getByRole('option')

/** What the page has marked in its text. */
const marked = (page: Page, name: string) =>
  page.evaluate(
    (key) => [...((CSS.highlights.get(key) as Iterable<Range> | undefined) ?? [])].map((range) => range.toString()),
    name,
  )

test('one sentence among 3,000 sessions is found by words, a phrase and Chinese, and opens where it stands', async () => {
  const app = await openWithSessions()
  const { page } = app
  await page.keyboard.press('Control+k')
  await page.keyboard.type('heron dawn')
  await hits(page).getByText('At dawn the heron left').waitFor()
  const field = page.getByRole('searchbox', { name: 'Search sessions' })
  await field.fill('“the heron left”')
  await hits(page).getByText('At dawn the heron left').waitFor()
  // The phrase in curly quotes rules out the message that has the words in another order. Two rows
  // then remain in the list.
  await until('the other one to go', async () => (await hits(page).count()) === 2)
  await field.fill('苍鹭')
  await hits(page).getByText('苍鹭在黎明时离开').waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('log').getByText('At dawn the heron left the reeds.').waitFor()
  // The marked texts are joined, so this also fails if anything else is marked.
  await until('the word to be marked', async () => (await marked(page, 'found-text')).join() === '苍鹭')

  // What the agent said between its steps is folded up until somebody looks for it.
  writeWorkingTurn(app.home, 's42', 'The kingfisher dives first.')
  await field.fill('kingfisher')
  await hits(page).getByText('The kingfisher dives').click()
  await page.getByRole('log').getByText('The kingfisher dives first.').waitFor()

  // A small window puts the sidebar away with each session that opens, but not what was found.
  await page.setViewportSize({ width: 640, height: 600 })
  // Leaving the small window also takes the field away. Ctrl+K has to bring it back with the
  // earlier hits still in place.
  await field.waitFor({ state: 'detached' })
  await page.keyboard.press('Control+k')
  await hits(page).getByText('The kingfisher dives').waitFor()
  // Later tests use the same window and need the sidebar.
  await page.setViewportSize({ width: 1280, height: 840 })
})

test('more sessions than fit at first are shown when the user wants them, and too many are said to be too many', async () => {
  const { page } = await openWithSessions()
  await page.keyboard.press('Control+k')
  const field = page.getByRole('searchbox', { name: 'Search sessions' })
  // The arrow key leads to what is found for these words, not to what the last search has left.
  await field.fill('task')
  await page.keyboard.press('ArrowDown')
  await page.getByRole('listbox', { name: 'Search results' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.press('End')
  // The End key moves the cursor to the last row, so "Show more" must be inside the row that
  // carries the cursor.
  await hits(page).getByText('Show more').and(page.locator('[data-cursor] *')).waitFor()
  await page.keyboard.press('Enter')
  // The old last row must be gone before End is pressed again, or the key would lead back to it.
  await hits(page).getByText('Show more').waitFor({ state: 'detached' })
  await page.keyboard.press('End')
  await hits(page).getByText('Too many to show').waitFor()
  await field.press('Escape')
})

test('a search is narrowed by project, agent, state and time, with the keyboard alone', async () => {
  const { page } = await openWithSessions()
  await page.keyboard.press('Control+k')
  await page.getByRole('searchbox', { name: 'Search sessions' }).fill('heron')
  await hits(page).getByText('no dawn').waitFor()
  // Uses key presses alone, as the test promises. The exact name matters because "project-4" is
  // also the beginning of a name such as "project-40".
  const choose = async (group: string, name: string) => {
    await page.getByRole('button', { name: 'Narrow the search' }).press('Enter')
    await page.getByRole('menuitem', { name: group }).press('ArrowRight')
    await page.getByRole('menuitemcheckbox', { name, exact: true }).press('Enter')
  }
  // Session 2500 is of project 4 and 208 days old.
  await choose('Project', 'project-4')
  await hits(page).getByText('no dawn').first().waitFor()
  await choose('Last used', 'Last 30 days')
  // At 208 days the session lies outside the last 30 days. The filters add up, so asking for
  // archived sessions as well leaves nothing.
  await hits(page).getByText('At dawn').waitFor({ state: 'detached' })
  await choose('State', 'Archived')
  await page.getByText('Nothing found').waitFor()
  // Lifts all three filters at once while the word in the field stays, so the hit returns.
  await page.getByRole('button', { name: 'Search everywhere' }).press('Enter')
  await hits(page).getByText('At dawn').waitFor()
  // The next letter is meant for the field.
  await page.keyboard.type('s')
  await page.getByRole('searchbox', { name: 'Search sessions' }).press('Escape')
})

test('Ctrl+F finds what was said in the open conversation, also far above what is loaded, and none of the page’s own words', async () => {
  const app = await openWithSessions()
  const { page } = app
  const count = 2000
  addSession(app.home, 'long')
  writeConversation(app.home, 'long', count)
  // The words are split by code marks and bold type, yet must be found as "the bittern". The
  // quoted "Show more" is text that was said, unlike the label on a button.
  rewriteMessage(app.home, 'long-901', 'Now `the` **bittern** booms: "Show more", says the page.')
  rewriteMessage(app.home, 'long-1999', 'The bittern is silent. The bittern sleeps.')
  await page.evaluate(() => {
    location.hash = '#/cc-agent/long'
  })
  await page.getByText('The bittern is silent').waitFor()
  // Remembers where the focus was, because closing the search has to return it there.
  const before = page.getByRole('main').getByRole('textbox')
  await before.focus()
  await page.keyboard.press('Control+f')
  // Capitals and the double space must not matter. There are three places: one in message 901 and
  // two in message 1999.
  await page.keyboard.type('THE  bittern')
  const bar = page.getByRole('search')
  // The search starts at what is in sight, near the end of the conversation. The place in message
  // 901 comes first in order, so the first one in sight is number 2.
  await bar.getByText('2 of 3').waitFor()
  // The current place and the others have separate highlights, so both lists are needed to see the
  // two places on the screen.
  await until('all places in sight to be marked', async () => {
    const all = [...(await marked(page, 'found-text-current')), ...(await marked(page, 'found-text'))]
    return all.join() === 'The bittern,The bittern'
  })
  // Going back leads to message 901, which is far above and has to be loaded before it can be
  // shown and marked.
  await page.keyboard.press('Shift+Enter')
  await bar.getByText('1 of 3').waitFor()
  await page.getByRole('log').getByText('booms').waitFor()
  await until('the place to be marked', async () => (await marked(page, 'found-text-current')).join() === 'the bittern')
  // Going back from the first place wraps round to the third.
  await page.keyboard.press('Shift+Enter')
  await bar.getByText('3 of 3').waitFor()
  await page.getByText('The bittern is silent').waitFor()

  // What stands on buttons and what tools have answered was not said.
  for (const [text, places] of [
    ['show more', '1 of 1'],
    ['Jump to latest', 'Not found'],
    [RESULT_END, 'Not found'],
  ] as const) {
    await bar.getByRole('textbox').fill(text)
    await bar.getByText(places).waitFor()
  }
  await page.keyboard.press('Escape')
  await bar.waitFor({ state: 'detached' })
  expect(await marked(page, 'found-text')).toEqual([])
  await before.and(page.locator(':focus')).waitFor()
})

test('a setting is found by its name in the user’s language and in English, and shown', async () => {
  const { page } = await openWithSessions()
  await page.keyboard.press('Control+,')
  await page.getByRole('combobox', { name: 'Language' }).click()
  await page.getByRole('option', { name: '简体中文' }).click()
  const field = page.getByRole('searchbox', { name: '搜索设置' })
  // The first round searches with English words in reverse order while the page is in Chinese, the
  // second with the Chinese name. Both must lead to the same switch.
  for (const name of ['log detailed', '详细日志']) {
    await page.keyboard.press('Control+f')
    await field.and(page.locator(':focus')).waitFor()
    await page.keyboard.type(name)
    await page
      .getByRole('listbox')
      .getByRole('option', { name: /详细日志/ })
      .waitFor()
    await page.keyboard.press('Enter')
    // The next key is for the setting itself.
    await page
      .getByRole('switch', { name: /详细日志/ })
      .and(page.locator(':focus'))
      .waitFor()
    // Returns to the general tab, so that the second round has to find its way to the setting
    // again.
    await page.getByRole('tab', { name: '通用' }).click()
  }
  // Sets the language back to English, since the app is shared and other tests look for English
  // labels.
  await page.keyboard.press('Control+f')
  await page.keyboard.type('language')
  await page.keyboard.press('Enter')
  await page.getByRole('combobox', { name: '语言' }).press('Enter')
  await page.getByRole('option', { name: 'English' }).click()
  await page.getByRole('searchbox', { name: 'Search settings' }).press('Escape')
  await page.keyboard.press('Escape')
  await page.getByRole('link', { name: /New session/ }).waitFor()
})
