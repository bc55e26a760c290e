/*
 * Drives the app through its menus, panels, dialogs and main screens and has axe look for
 * accessibility violations on each. findObstacles checks what is on the screen in both colour
 * schemes and returns one line of text per offending element. The tests collect these lines and
 * compare them with an empty list only at the end, so one run shows the obstacles of many screens.
 * Answers of the agent come from a scripted model server.
 */
import fs from 'node:fs'
import path from 'node:path'
import axe from 'axe-core'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { bash, idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const openApp = sharedApp()

/**
 * What stands in the way of a screen reader, the keyboard or weak eyes, in a light and in a dark window. A part can be
 * looked at alone, such as a menu: the page behind it is hidden, and nobody gets there.
 */
async function findObstacles(page: Page, screen: string, part?: string): Promise<readonly string[]> {
  const found: string[] = []
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' })
    // The page follows the emulated scheme with a class on its root element. Checking before the
    // class has changed would judge the old theme's colours.
    await page.locator(`html${colorScheme === 'dark' ? '.dark' : ':not(.dark)'}`).waitFor({ state: 'attached' })
    // Running the source defines a global axe in the page, which the next evaluate picks up from
    // globalThis.
    await page.evaluate(axe.source)
    const violations = await page.evaluate(async (only) => {
      // Colours fade from one theme to the other.
      const passing = document.getAnimations().filter(({ effect }) => effect?.getTiming().iterations !== Infinity)
      await Promise.allSettled(passing.map(({ finished }) => finished))
      const { axe: checker } = globalThis as unknown as { axe: typeof axe }
      // An experimental rule: what is seen on a control is a part of its name, so that it can be said to it.
      const rules = { 'label-content-name-mismatch': { enabled: true }, region: { enabled: !only } }
      return (await checker.run(only ?? document, { rules })).violations
    }, part)
    // Each element gets a line such as "models, dark: color-contrast <button …" followed by the
    // first message, if there is one. The HTML is cut after 160 characters to keep the list
    // readable.
    found.push(
      ...violations.flatMap(({ id, nodes }) =>
        nodes.map(({ html, any }) => `${screen}, ${colorScheme}: ${id} ${html.slice(0, 160)} ${any[0]?.message ?? ''}`),
      ),
    )
  }
  return found
}

test('everybody can use the menus, panels and dialogs of a session, in both themes', async () => {
  const model = await modelServer([{ user: 'hello', answer: { text: 'Hi' } }])
  const app = await openApp()
  const { page } = app
  const folder = await openSession(app, model, ownFolder(app))
  fs.writeFileSync(path.join(folder, 'notes.txt'), 'one')
  await say(page, 'hello')
  await idle(page)
  const obstacles: string[] = []
  // Checks an open popup and closes it with Escape. Waiting until it has left the page matters,
  // because the next step clicks on what it may have covered and may open another popup with the
  // same selector.
  const look = async (popup: string, name: string) => {
    await page.locator(popup).waitFor()
    obstacles.push(...(await findObstacles(page, name, popup)))
    await page.keyboard.press('Escape')
    await page.locator(popup).waitFor({ state: 'detached' })
  }
  const row = page.getByRole('treeitem', { name: 'hello' })
  await row.click({ button: 'right' })
  await page.locator('[role="menu"]').waitFor()
  // The key is pressed only once the menu is there; earlier it would go to whatever had the focus
  // before.
  await page.keyboard.press('ArrowDown')
  await look('[role="menu"]', 'menu of a session')
  await page.getByRole('button', { name: 'Model: Scripted model' }).click()
  await look('[role="dialog"]', 'models')
  await page.getByRole('button', { name: /^Permissions/ }).click()
  await page.locator('[role="menu"]').waitFor()
  await page.keyboard.press('ArrowDown')
  await look('[role="menu"]', 'permissions')
  await page.getByRole('main').getByRole('textbox').click()
  // These letters match notes.txt, which was written to the session's folder above. Without a
  // matching file there might be no list to look at.
  await page.keyboard.type('@no')
  await look('main [role="listbox"]', 'files to mention')
  await page.getByRole('button', { name: 'Show right sidebar' }).click()
  const panels = page.getByRole('complementary').getByRole('tab')
  await panels.first().waitFor()
  obstacles.push(...(await findObstacles(page, 'session with its right sidebar')))
  // The names are read once, before the first click. Each panel is then awaited under its own
  // name, so the check does not see the previous one.
  for (const name of await panels.allInnerTexts()) {
    await page.getByRole('tab', { name }).click()
    await page.getByRole('tabpanel', { name }).waitFor()
    obstacles.push(...(await findObstacles(page, name, 'aside')))
  }
  // The loop ends on the last tab, so the file tree has to be brought back first.
  await page.getByRole('tab', { name: 'Files' }).click()
  await page.getByRole('treeitem', { name: 'notes.txt' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: /^Move to trash/ }).click()
  await look('[role="alertdialog"]', 'dialog')
  expect(obstacles).toEqual([])
  await model.close()
}, 240_000)

test('everybody can use the main screens, in both themes', async () => {
  // Heading, bold text, code, link, highlighted block and quote in one answer, so that the colours
  // of each are checked in both themes.
  const answer =
    '# Title\n\nSome **words**, `code`, [a link](https://a.test) and\n\n```js\nconst a = 1 // one\n```\n\n> quote'
  const model = await modelServer([
    { user: 'tell me', answer: { text: answer } },
    bash('make a file', 'touch made.txt'),
  ])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'tell me')
  await idle(page)
  await say(page, 'make a file')
  // The command is left unanswered on purpose: the question has to be on the screen while the
  // session is checked. That is also why idle is not awaited here.
  await page.getByRole('group', { name: 'Run this command?' }).waitFor()
  const obstacles = [...(await findObstacles(page, 'session'))]
  await page.getByRole('link', { name: /New session/ }).click()
  // The log of the old session must be gone, or the check would still find its content.
  await page.getByRole('log').waitFor({ state: 'detached' })
  obstacles.push(...(await findObstacles(page, 'new session')))
  await page.getByRole('link', { name: /Settings/ }).click()
  await page.getByRole('tab', { name: 'General' }).waitFor()
  for (const name of await page.getByRole('tab').allInnerTexts()) {
    await page.getByRole('tab', { name }).click()
    // The tab's name returns as the main heading, which shows that the page behind the tab has
    // come.
    await page.getByRole('heading', { level: 1, name }).waitFor()
    obstacles.push(...(await findObstacles(page, `settings, ${name}`)))
  }
  expect(obstacles).toEqual([])
  await model.close()
}, 240_000)
