import axe from 'axe-core'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { bash, idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const openApp = sharedApp()

/** What stands in the way of a screen reader, the keyboard or weak eyes, in a light and in a dark window. */
async function findObstacles(page: Page, screen: string): Promise<readonly string[]> {
  const found: string[] = []
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' })
    await page.locator(`html${colorScheme === 'dark' ? '.dark' : ':not(.dark)'}`).waitFor({ state: 'attached' })
    await page.evaluate(axe.source)
    const violations = await page.evaluate(async () => {
      const { axe: checker } = globalThis as unknown as { axe: typeof axe }
      // An experimental rule: what is seen on a control is a part of its name, so that it can be said to it.
      const rules = { 'label-content-name-mismatch': { enabled: true } }
      return (await checker.run(document, { rules })).violations
    })
    found.push(
      ...violations.flatMap(({ id, nodes }) =>
        nodes.map(({ html, any }) => `${screen}, ${colorScheme}: ${id} ${html.slice(0, 160)} ${any[0]?.message ?? ''}`),
      ),
    )
  }
  return found
}

test('everybody can use the main screens, in both themes', async () => {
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
  await page.getByRole('alertdialog').waitFor()
  const obstacles = [...(await findObstacles(page, 'session'))]
  await page.getByRole('link', { name: /New session/ }).click()
  await page.getByRole('log').waitFor({ state: 'detached' })
  obstacles.push(...(await findObstacles(page, 'new session')))
  await page.getByRole('link', { name: /Settings/ }).click()
  for (const name of await page.getByRole('tab').allInnerTexts()) {
    await page.getByRole('tab', { name }).click()
    await page.getByRole('heading', { level: 1, name }).waitFor()
    obstacles.push(...(await findObstacles(page, `settings, ${name}`)))
  }
  expect(obstacles).toEqual([])
  await model.close()
}, 240_000)
