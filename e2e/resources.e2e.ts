/*
 * Has an agent run an endless shell loop and follows it through the view of resources: its row
 * shows the load, a separate window shows the same row, and after it is ended from the tab, both
 * the row and the sign of work must stay away.
 */
import { test } from 'vitest'
import { startApp, until } from './support/app'
import { bash, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

test('an agent that keeps the processor busy is seen, with its session, and can be ended for good', async () => {
  const model = await modelServer([bash('Count forever', 'touch x; while true; do :; done')])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  await say(page, 'Count forever')
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.keyboard.press('Control+Shift+Backslash')
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Resources' }).click()
  // The load in this row must lie between 30% and 199%: "[3-9]" and a digit cover 30 to 99, "1\d"
  // and a digit 100 to 199. A value such as 7% keeps the test waiting.
  const agent = page.getByRole('row', { name: /Claude Code Count forever/ })
  // Nothing else does as much as the endless loop.
  await agent.getByText(/^([3-9]|1\d)\d%$/).waitFor()
  await page.getByRole('button', { name: 'Open usage in a window of its own' }).click()
  const usage = await until('the window of usage', async () =>
    app.pages().find((one) => one.url().includes('view=resource-usage')),
  )
  await usage.getByRole('row', { name: /Claude Code Count forever/ }).waitFor()
  await usage.close()
  await agent.getByRole('button', { name: 'End Claude Code' }).click()
  // The button in the row only asks; this one confirms.
  await page.getByRole('button', { name: 'End', exact: true }).click()
  await agent.waitFor({ state: 'detached' })
  // It doesn't go on by itself.
  await page.waitForTimeout(3000)
  await page.getByText('No agent is running.').waitFor()
  await page.getByText('Working', { exact: true }).waitFor({ state: 'detached' })
  await model.close()
})
