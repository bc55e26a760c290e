/*
 * Checks the window around the conversations: a view that fails to draw, the sidebar in a small
 * window, the mark on a waiting session, and the narrow sidebar with its panels. The tests take
 * their app from one shared opener, so what a test changes in the page or the window is put back
 * by it, or cleared at the start of a test that needs a clean list. Keyboard steps wait for the
 * focus to arrive first, because typed keys go to whatever holds it.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { until } from './support/app'
import { bash, openSession, say } from './support/conversation'
import { writeSessions } from './support/manySessions'
import { modelServer } from './support/modelServer'
import { likeNew, ownFolder, sharedApp } from './support/sharedApp'

// What holds around every conversation.

const openApp = sharedApp()

test('a view that can’t be drawn takes no other with it, and the log tells why', async () => {
  const model = await modelServer([{ user: 'hello', answer: { text: 'Good morning.' } }])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'hello')
  await page.getByRole('log').getByText('Good morning.').waitFor()

  // No view with an editor can be drawn without it.
  await page.evaluate(() => {
    const scope = window as unknown as Record<string, unknown>
    // The real class is parked on window because the page is the only thing this call and the
    // later one that puts it back have in common.
    scope.realObserver = scope.MutationObserver
    // An arrow function can't be called with `new`: it would throw a TypeError of its own, and the
    // log is searched for the message below.
    scope.MutationObserver = function broken() {
      throw new Error('nothing to observe with')
    }
  })
  await page.getByRole('link', { name: /New session/ }).click()
  await page.getByRole('heading', { name: 'This view can’t be shown' }).waitFor()
  await page.evaluate(() => {
    const scope = window as unknown as Record<string, unknown>
    // This has to come before the way back to the conversation, which has an editor too, and
    // before the next test that gets this page.
    scope.MutationObserver = scope.realObserver
  })
  await page.getByRole('treeitem', { name: 'hello' }).click()
  await page.getByRole('log').getByText('Good morning.').waitFor()

  const folder = path.join(app.dataDir, 'logs')
  // The `\s+at` at the end asks for a stack frame after the message, so a log with the message
  // alone doesn't pass.
  const trace = /a view could not be drawn: Error: nothing to observe with\s+at /
  await until('the stack in the log', async () =>
    fs
      .readdirSync(folder)
      .some((name) => /^main/.test(name) && trace.test(fs.readFileSync(path.join(folder, name), 'utf8'))),
  )
  await model.close()
})

test('in a small window the sidebar comes when it is called and leaves when it has led somewhere', async () => {
  // Nobody answers the request for permission in this test, so the session keeps waiting while the
  // window shrinks and the sidebar comes and goes.
  const model = await modelServer([bash('clean up', 'rm -rf old')])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'clean up')
  await page.getByText('Run this command?').waitFor()
  await until('the name of the window', async () => (await page.title()) === 'Waiting for you – clean up – Marnu')
  await expect.poll(() => spokenNames(page, 'treeitem')).toContain('clean up Waiting for you')

  const sidebar = page.getByRole('navigation')
  const devTools = await page.context().newCDPSession(page)
  // Registered before the size is changed, so that a failing test gives up the override as well:
  // it ends with the DevTools session that set it.
  onTestFinished(() => devTools.detach())
  await devTools.send('Emulation.setDeviceMetricsOverride', {
    width: 560,
    height: 700,
    deviceScaleFactor: 1,
    mobile: false,
  })
  await sidebar.waitFor({ state: 'detached' })
  await page.keyboard.press('Control+Backslash')
  // The sidebar itself must hold the focus, not something inside it. The same pattern further down
  // shows that the composer gets the focus once the link has been followed.
  await sidebar.and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Escape')
  await sidebar.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Show sidebar' }).click()
  await sidebar.getByRole('link', { name: /New session/ }).click()
  await sidebar.waitFor({ state: 'detached' })
  await page.getByRole('main').getByRole('textbox').and(page.locator(':focus')).waitFor()
  await model.close()
})

test('a session that waits for the user is marked whatever the list shows', async () => {
  const model = await modelServer([bash('tidy up', 'rm -rf old')])
  const app = await openApp()
  const { page } = app
  await likeNew(app)
  await openSession(app, model, ownFolder(app))
  await say(page, 'tidy up')
  await page.getByText('Run this command?').waitFor()
  const waiting = page.getByRole('treeitem', { name: /tidy up/ })
  // Leaves the submenu open for the caller. The first visit makes the tag, the second ticks it for
  // this session.
  const tags = async () => {
    await waiting.click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Tags' }).click()
  }
  await tags()
  await page.getByRole('menuitem', { name: 'Edit tags' }).click()
  // The keyboard types into whatever has the focus, so without this wait the first letters could
  // be lost.
  await page.getByRole('dialog').getByRole('textbox').and(page.locator(':focus')).waitFor()
  await page.keyboard.type('Release')
  await page.keyboard.press('Enter')
  await page.getByRole('textbox', { name: 'Name of “Release”' }).waitFor()
  await page.getByRole('button', { name: 'Done' }).click()
  await tags()
  await page.getByRole('menuitemcheckbox', { name: 'Release' }).click()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Arrange the list' }).click()
  await page.getByRole('menuitem', { name: 'Only with tag' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Release' }).click()
  await page.getByRole('button', { name: 'Stop filtering by “Release”' }).waitFor()
  await waiting.waitFor()

  // The conversation itself says it, too.
  await page.keyboard.press('Control+Backslash')
  // Exact, because the name has no mark as long as the waiting conversation is itself on the
  // screen; `Show sidebar – Waiting for you` would match otherwise.
  await page.getByRole('button', { name: 'Show sidebar', exact: true }).waitFor()
  // Leaves the waiting conversation while the sidebar is folded. Neither the list nor the
  // conversation can show the mark now, so the button has to carry it.
  await page.evaluate(() => {
    location.hash = '#/cc-agent/new'
  })
  await page.getByRole('button', { name: 'Show sidebar – Waiting for you' }).waitFor()
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/folded.png` })
  // The sidebar and the filter are put back for whoever gets the app next.
  await page.keyboard.press('Control+Backslash')
  await page.getByRole('button', { name: 'Stop filtering by “Release”' }).click()
  await model.close()
})

test('a narrow sidebar leads to every session from its panels, by pointer and by keyboard', async () => {
  const app = await openApp()
  const { page } = app
  await likeNew(app)
  // The sessions are written to the home folder while the app is running; the reload makes the
  // page ask for its list anew.
  writeSessions(app.home, 60, 2)
  await page.reload()
  await page.getByRole('treeitem', { name: 'project-1' }).first().waitFor()
  await page.getByRole('button', { name: 'Make the sidebar narrow' }).click()
  await page.getByRole('tree').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Make the sidebar wide' }).and(page.locator(':focus')).waitFor()

  const sessions = page.getByRole('button', { name: 'Sessions', exact: true })
  await sessions.hover()
  await page.getByRole('option', { name: 'project-7', exact: true }).hover()
  await page.getByRole('option', { name: /^Task 7 / }).click()
  await page.getByRole('log').waitFor()
  await until('the session', async () => page.url().endsWith('/s7'))
  await page.getByRole('option').first().waitFor({ state: 'detached' })

  // press() focuses the button before it sends the key, so the way by keyboard starts here. From
  // now on each panel must take the focus when it opens and hand it back on Escape: from project-0
  // to the groups, from there to this button.
  await sessions.press('Enter')
  const groups = page.getByRole('listbox', { name: 'Sessions' })
  await groups.and(page.locator(':focus')).waitFor()
  // Home goes to the first group, so the arrow opens the panel of project-0 wherever the list
  // stood before.
  await page.keyboard.press('Home')
  await page.keyboard.press('ArrowRight')
  await page.getByRole('listbox', { name: 'project-0' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Escape')
  await groups.and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Escape')
  await sessions.and(page.locator(':focus')).waitFor()

  // What needs more room comes over the content, and leaves again.
  await page.keyboard.press('Control+k')
  await page.keyboard.type('Task 12 ')
  await page
    .getByRole('listbox', { name: 'Search results' })
    .getByRole('option', { name: /^Task 12 / })
    .click()
  await until('the found session', async () => page.url().endsWith('/s12'))
  await page.getByRole('searchbox').waitFor({ state: 'detached' })
  // The sidebar is still narrow here. That the button to widen it is there after the reload shows
  // that the choice was kept.
  await page.reload()
  await page.getByRole('button', { name: 'Make the sidebar wide' }).click()
  await page.getByRole('tree').waitFor()
})

/** As the browser tells them to a screen reader, which is not how Playwright works them out. */
async function spokenNames(page: Page, role: string): Promise<readonly string[]> {
  // The caller polls this, so each try opens a DevTools session of its own and detaches it instead
  // of piling them up.
  const devTools = await page.context().newCDPSession(page)
  const { nodes } = await devTools.send('Accessibility.getFullAXTree')
  await devTools.detach()
  // A node of this role without a name isn't dropped: String turns the missing value into
  // `undefined` as text, which matches no expected name.
  return nodes.flatMap((node) => (node.role?.value === role ? [String(node.name?.value)] : []))
}
