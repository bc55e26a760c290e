/*
 * Drives the list of sessions through the real app: pinning, archiving, searching, marking,
 * arranging, selecting and what agents change in it. Tests that can live with a running app share
 * one, and those that need a restart or a crash start their own with a home that they keep for the
 * next start. The model server's scripted answers decide how long a turn works, which lets a test
 * act while it is still running. Rows are found by their accessible names, which also carry states
 * such as “Working” or “Finished”.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, type RunningApp, startApp, until } from './support/app'
import { holdRequests, idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { likeNew, ownFolder, sharedApp } from './support/sharedApp'
import { openMore } from './support/window'

// The list of sessions as somebody uses it who has many of them.

const openApp = sharedApp()

/**
 * The app is shared between tests, so it is brought back to a fresh state before a test relies on
 * what the list contains.
 */
async function openEmptyList(): Promise<RunningApp> {
  const app = await openApp()
  await likeNew(app)
  return app
}

/**
 * A string matches any part of the name, regardless of case, so a row is still found when its name
 * carries more than the title. Groups and projects are tree items as well and are found in the
 * same way.
 */
const session = (page: Page, name: string | RegExp) => page.getByRole('treeitem', { name })

test('a session is pinned, archived, found again by what was said in it, restored and deleted', async () => {
  // The accent, the phrase and the Chinese paragraph in this answer are there for the searches
  // further down.
  const model = await modelServer([
    {
      user: 'water the plants',
      answer: { text: 'The fern on the balcony of the château was thirsty.\n\n阳台上的蕨类植物需要浇水。' },
    },
    { user: 'sort the mail', answer: { text: 'Three letters, no bills.' } },
  ])
  const app = await openEmptyList()
  const { page } = app
  await openSession(app, model)
  await say(page, 'water the plants')
  await page.getByText('The fern on the balcony').waitFor()
  // The second session takes the first one out of view, so that the click on the first below
  // really has to switch.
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
  // Pressing on the locator moves the focus to the tree. The same “p” that was text in the
  // composer a moment ago now pins the session.
  await list.press('ArrowRight')
  await list.press('p')
  const pinned = session(page, 'Pinned')
  // A click folds a group, which outlives the page; the right arrow unfolds it.
  await pinned.click()
  await session(page, 'water the plants').waitFor({ state: 'detached' })
  await page.reload()
  // Both conditions have to hold for the same row, so this passes only if the group is still
  // folded after the reload.
  await pinned.and(page.locator('[aria-expanded="false"]')).waitFor()
  // Home goes to the first line, which is the pinned group, so the right arrow works on that one.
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
  // The words come in another order than in the answer, with the phrase in typographic quotes. The
  // session has to be found all the same.
  await page.getByRole('searchbox').fill('château “the balcony”')
  await page.getByRole('option', { name: /balcony of the château/ }).waitFor()
  // These two characters are the beginning of a longer run without spaces, so the search has to
  // match inside it.
  await page.getByRole('searchbox').fill('蕨类')
  await page.getByRole('option', { name: /蕨类植物/ }).click()
  // The search result shows the same words. Looking only in the log makes sure that the
  // conversation itself has opened.
  await page.getByRole('log').getByText('The fern on the balcony').waitFor()
  await page.getByRole('searchbox').press('Escape')

  await openMore(page, 'Archived')
  const archived = page.getByRole('option', { name: 'water the plants' })
  await archived.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Restore' }).click()
  await page.getByText('Nothing archived').waitFor()
  await page.getByRole('button', { name: 'Archived' }).last().click()
  await session(page, 'water the plants').click()
  await list.press('ArrowRight')
  // In the list, Delete only archives, which is why the session turns up under “Archived” next.
  // Pressed there, the same key asks first and then deletes for good.
  await list.press('Delete')
  await openMore(page, 'Archived')
  await archived.waitFor()
  await page.getByRole('listbox', { name: 'Archived' }).press('Home')
  await page.getByRole('listbox', { name: 'Archived' }).press('Delete')
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await page.getByText('Nothing archived').waitFor()
  // Asks the host's own search, archived sessions included, so a result of 0 means more than a row
  // that is no longer drawn.
  const left = await page.evaluate(async () => {
    const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    return (await localDb.conversations.search({ query: 'plants', includeArchived: true })).results.length
  })
  expect(left).toBe(0)

  // Whoever goes on from the archive sees the new session in the list, and may click beside it while writing.
  await page.keyboard.press('Control+n')
  await page.keyboard.type('sort the mail')
  // No click goes back into the text box after these two buttons. “sort the mail” and “box” become
  // “sort the mailbox” only if the typing still reaches the composer with its text intact.
  await page.getByRole('button', { name: 'Hide sidebar' }).click()
  await page.getByRole('button', { name: 'Show sidebar' }).click()
  await page.keyboard.type('box')
  await page.keyboard.press('Enter')
  await session(page, 'sort the mailbox').waitFor()
  await model.close()
})

test('a turn that a crash cut off is marked in the list until the session is looked at', async () => {
  const home = freshHome()
  // The many delayed pieces keep the turn running until the app is killed. Each word ends with a
  // space so that a pattern like “word5 ” doesn't match word50.
  const words = Array.from({ length: 400 }, (_, index) => `word${index} `)
  const model = await modelServer([{ user: 'talk long', answer: { text: words, delayMs: 50 } }])
  const app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, 'talk long')
  await app.page.getByText(/word5 /).waitFor()
  // The session must be out of view when the turn is cut off and at the next start, since looking
  // at it is what takes the mark away.
  await app.page.getByRole('link', { name: /New session/ }).click()
  await session(app.page, /talk long.*Working/).waitFor()
  // The next start opens the place that the host has written down last.
  const place = path.join(app.dataDir, 'main-window.json')
  // Killed before this is written, the app could come back with the session itself open, and the
  // mark would be gone before the test sees it.
  await until('the place to be written down', async () => fs.readFileSync(place, 'utf8').includes('/cc-agent/new'))
  await app.kill()

  const mark = (page: Page) => session(page, /talk long.*Stopped with an error/)
  const again = await startApp({ home })
  await mark(again.page).click()
  await mark(again.page).waitFor({ state: 'detached' })
  await again.page.getByRole('link', { name: /New session/ }).click()
  await again.quit()

  // The user still has to say whether it goes on.
  const third = await startApp({ home })
  await session(third.page, /talk long.*Waiting for you/).waitFor()
  // count() doesn't wait. It is meaningful only because the line before has already seen the row
  // in its new state.
  expect(await mark(third.page).count()).toBe(0)
  await model.close()
})

test('an end that nobody has seen stays marked over a restart, and one look takes the mark away in all windows', async () => {
  const home = freshHome()
  // Holds the second answer back until another session is open. Set any earlier, the turn could
  // end in view and would leave no mark to test.
  let isAway = false
  const model = await modelServer([
    { user: 'sort the mail', answer: { text: 'Three letters, no bills.' } },
    { user: 'water the plants', answer: { text: 'The fern was thirsty.', until: () => isAway } },
  ])
  const app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, 'sort the mail')
  await app.page.getByText('Three letters').waitFor()
  await idle(app.page)
  await openSession(app, model)
  await say(app.page, 'water the plants')
  await session(app.page, /water the plants.*Working/).waitFor()
  // Leaves the working session for the other one, and the log has to show that one before the
  // answer is let go.
  await session(app.page, 'sort the mail').click()
  await app.page.getByRole('log').getByText('Three letters').waitFor()
  isAway = true
  const mark = (page: Page) => session(page, /water the plants.*Finished/)
  await mark(app.page).waitFor()
  await app.quit()

  const again = await startApp({ home })
  const { page } = again
  await mark(page).waitFor()
  await session(page, 'sort the mail').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in new window' }).click()
  // A new window's address can still contain “/boot” while it starts. Such a page is passed over
  // until the address has changed.
  const second = await until('the second window', async () =>
    again.pages().find((one) => one.url().includes('secondary') && !one.url().includes('/boot')),
  )
  await second.getByRole('button', { name: 'Show sidebar' }).click()
  // The mark has to be seen in the second window first. Waiting for something to be detached
  // succeeds at once if it was never there.
  await mark(second).waitFor()
  await mark(page).click()
  await page.getByRole('log').getByText('The fern was thirsty.').waitFor()
  await Promise.all([page, second].map((one) => mark(one).waitFor({ state: 'detached' })))
  await model.close()
})

test('somebody who only uses the keyboard starts sessions in a row, and no stray key stops them', async () => {
  const words = Array.from({ length: 400 }, (_, index) => `word${index} `)
  const model = await modelServer([{ user: /job/, answer: { text: words, delayMs: 100 } }])
  const app = await openEmptyList()
  const { page } = app
  await openSession(app, model)
  // The host hears of all that only later.
  await page.evaluate(holdRequests, 1000)
  const jobs = ['job one', 'job two', 'job three', 'job four']
  // Nothing is waited for between the rounds, so each new session begins while the host's requests
  // are still held back. The app has to keep the four texts apart by itself.
  for (const job of jobs) {
    await page.keyboard.press('Control+n')
    await page.keyboard.type(job)
    await page.keyboard.press('Enter')
  }
  // What follows at once belongs to the last one.
  await page.keyboard.type('and then')
  await page.keyboard.press('Enter')
  // Four rows at work show that no job was lost, merged with another or stopped by the next one.
  for (const job of jobs) await session(page, new RegExp(`${job}.*Working`)).waitFor()
  await page.getByRole('listitem').getByText('and then').waitFor()

  await page.keyboard.press('Control+k')
  await page.keyboard.press('Escape')
  // Focus is part of the result: after Escape, somebody without a mouse must be able to go on
  // typing at once.
  await page.getByRole('main').getByRole('textbox').and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Control+k')
  await page.keyboard.press('ArrowDown')
  // Shift+F10 opens the context menu from the keyboard. Archiving a session that still works asks
  // first, and Escape has to count as a no.
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Archive' }).press('Enter')
  await page.getByRole('alertdialog').press('Escape')
  await page.getByRole('tree').and(page.locator(':focus')).waitFor()
  // Checked after the stray keys: a job that was archived would give 0 here, and so would one that
  // had stopped.
  for (const job of jobs) expect(await session(page, new RegExp(`${job}.*Working`)).count()).toBe(1)
  await model.close()
})

/** Sessions without a word in them, by the name of their project's folder. */
async function addSessions(app: RunningApp, titles: Readonly<Record<string, readonly string[]>>): Promise<void> {
  // Goes through the host and not through the page's controls. One session is awaited after the
  // other because the order of creation decides the order in the list: w1, w2, w3 are shown as w3,
  // w2, w1.
  for (const [name, own] of Object.entries(titles)) {
    const workingDir = path.join(app.home, 'work', name)
    fs.mkdirSync(workingDir, { recursive: true })
    for (const title of own) {
      await app.page.evaluate(
        async (options) => {
          const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
          // These sessions are only lines in the list and never run a turn, so they need no real
          // model or provider.
          const model = { model: 'none', providerId: null, effort: null, permissionMode: 'ask' }
          await maker.createSession({ agentKind: 'claude-code', workspaceKind: 'project', ...model, ...options })
        },
        { title, workingDir },
      )
    }
  }
}

/**
 * Gives groups, projects and sessions in one flat array, from top to bottom, so a comparison
 * covers both the order and the grouping.
 */
const lines = (page: Page) => page.getByRole('treeitem').allInnerTexts()
/**
 * Reading the texts doesn't wait for anything, so the comparison is repeated until it holds. It
 * joins with commas, so the names used here must not contain one.
 */
const shows = (page: Page, expected: readonly string[]) =>
  until(`the list to be ${expected}`, async () => (await lines(page)).join() === expected.join())

test('the list is as the user has arranged it, in every window and after a restart', async () => {
  const home = freshHome()
  const app = await startApp({ home })
  const { page } = app
  await addSessions(app, { api: ['a1'], museum: ['m1'], web: ['w1', 'w2', 'w3'] })
  // The newest project is on top as well: web was created last and api first.
  await shows(page, ['web', 'w3', 'w2', 'w1', 'museum', 'm1', 'api', 'a1'])
  // The whole name has to match here, unlike in the session helper.
  const line = (name: string) => page.getByRole('treeitem', { name, exact: true })

  // Projects by drag and by keys, and a name of their own.
  await line('api').dragTo(line('web'))
  await shows(page, ['api', 'a1', 'web', 'w3', 'w2', 'w1', 'museum', 'm1'])
  await page.getByRole('tree').press('Home')
  // The cursor is on api, the first line. One step down takes the project past web and all its
  // sessions, and F2 then renames the same project because the cursor has moved with it.
  await page.keyboard.press('Alt+ArrowDown')
  await page.keyboard.press('F2')
  await page.getByRole('tree').getByRole('textbox').and(page.locator(':focus')).waitFor()
  await page.keyboard.type('Gateway')
  await page.keyboard.press('Enter')
  // Only the name shown in the list has changed; a1 still stands below its project.
  await shows(page, ['web', 'w3', 'w2', 'w1', 'Gateway', 'a1', 'museum', 'm1'])

  // Pins have an order, too.
  for (const name of ['w1', 'w2', 'w3']) {
    await line(name).click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Pin', exact: false }).first().click()
  }
  // Each new pin goes on top, so pinning w1, w2, w3 gives w3, w2, w1. The web project has no
  // unpinned session left, and its line disappears.
  await shows(page, ['Pinned', 'w3', 'w2', 'w1', 'Gateway', 'a1', 'museum', 'm1'])
  await line('w1').dragTo(line('w3'))
  await shows(page, ['Pinned', 'w1', 'w3', 'w2', 'Gateway', 'a1', 'museum', 'm1'])

  // A tag of the user's own for two sessions at once, and only those in the list.
  await line('m1').click({ modifiers: ['Control'] })
  await line('w2').click({ modifiers: ['Control'] })
  // The right click falls on a row that is already selected, so the menu works on both selected
  // sessions and not on w2 alone.
  await line('w2').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Tags' }).click()
  await page.getByRole('menuitem', { name: 'Edit tags' }).click()
  await page.getByRole('dialog').getByRole('textbox').and(page.locator(':focus')).waitFor()
  await page.keyboard.type('Release')
  await page.keyboard.press('Enter')
  await page.getByRole('textbox', { name: 'Name of “Release”' }).waitFor()
  await page.getByRole('button', { name: 'Done' }).click()
  const view = page.getByRole('button', { name: 'Arrange the list' })
  await view.click()
  await page.getByRole('menuitem', { name: 'Only with tag' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Release' }).click()
  // Groups stay only where they hold a tagged session: w2 keeps “Pinned”, m1 keeps “museum”, and
  // “Gateway” is left out.
  const tagged = ['Pinned', 'w2', 'museum', 'm1']
  await shows(page, tagged)
  await page.getByRole('button', { name: 'Clear selection' }).click()

  await session(page, /m1/).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in new window' }).click()
  const second = await until('the second window', async () =>
    app.pages().find((one) => one.url().includes('secondary')),
  )
  await second.getByRole('button', { name: 'Show sidebar' }).click()
  // The new window has to open with the filter that was set in the first one.
  await shows(second, tagged)
  await second.getByRole('button', { name: 'Stop filtering by “Release”' }).click()
  await second.getByRole('treeitem', { name: 'museum' }).click({ button: 'right' })
  await second.getByRole('menuitem', { name: 'Remove from sidebar' }).click()
  // Both changes are made in the second window, yet both windows must show this: the filter is
  // lifted, and museum is gone with its m1.
  const arranged = ['Pinned', 'w1', 'w3', 'w2', 'Gateway', 'a1']
  await Promise.all([page, second].map((one) => shows(one, arranged)))
  await app.quit()

  const again = await startApp({ home })
  await shows(again.page, arranged)
  await again.page.getByRole('button', { name: 'Arrange the list' }).click()
  await again.page.getByRole('menuitem', { name: 'Bring a project back' }).click()
  await again.page.getByRole('menuitem', { name: 'museum' }).click()
  // A project that is brought back goes to the end and has its session again.
  await shows(again.page, [...arranged, 'museum', 'm1'])
})

test('many sessions are archived, restored and deleted at once, and a session dragged out gets a window', async () => {
  // Enough delayed words to keep this session working through the whole test, since the question
  // before deleting has to name it as still at work.
  const words = Array.from({ length: 2000 }, (_, index) => `word${index} `)
  const model = await modelServer([{ user: 'talk long', answer: { text: words, delayMs: 100 } }])
  const app = await openEmptyList()
  const { page } = app
  // The same folder that addSessions uses for “shop”, so this session and the five others stand
  // under one project.
  await openSession(app, model, path.join(app.home, 'work/shop'))
  await addSessions(app, { garden: ['g1', 'g2'], shop: ['one', 'two', 'three', 'four', 'five'] })
  await say(page, 'talk long')
  await page.getByText(/word5 /).waitFor({ timeout: 60_000 })
  const line = (name: string) => page.getByRole('treeitem', { name })

  // By clicks, and what is archived comes back.
  await line('four').click()
  // Its composer takes the focus once it is there.
  await page.getByRole('button', { name: 'Model: none' }).waitFor()
  // Shift extends from the clicked row to this one. The list runs five, four, three, two, one, so
  // the range is four, three and two.
  await line('two').click({ modifiers: ['Shift'] })
  await page.getByText('3 selected').waitFor()
  await page.keyboard.press('Delete')
  await page.getByText('3 sessions were archived.').waitFor()
  await shows(page, ['shop', 'talk long', 'five', 'one', 'garden', 'g2', 'g1'])
  // The keys go on with what came after them.
  await line('one').and(page.locator('[data-cursor]')).waitFor()
  await page.getByRole('button', { name: 'Undo' }).click()
  await line('three').waitFor()

  // By keys alone, with one that still works among them, and one that can't be deleted.
  const list = page.getByRole('tree')
  await list.press('Home')
  // The first step goes from the project to “talk long”. The four that follow add five, four,
  // three and two, which makes 5 selected and leaves “one” out.
  await list.press('ArrowDown')
  for (let count = 0; count < 4; count++) await list.press('Shift+ArrowDown')
  await page.getByText('5 selected').waitFor()
  await page.evaluate(() => {
    // Replaced on the prototype, so a socket that is already open is affected too. The first
    // message with “deleted” in it gets a status that the host can't accept, which makes exactly
    // one of the five deletions fail.
    const { send } = WebSocket.prototype
    let isFirst = true
    WebSocket.prototype.send = function (data) {
      const isRefused = isFirst && String(data).includes('"deleted"')
      if (isRefused) isFirst = false
      send.call(this, isRefused ? String(data).replace('"deleted"', '"nowhere"') : data)
    }
  })
  await list.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Delete 5 sessions' }).press('Enter')
  const question = page.getByRole('alertdialog', { name: 'Delete 5 sessions?' })
  await question.getByText('Still working, and stopped by this: “talk long”.').waitFor()
  await question.getByRole('button', { name: 'Delete' }).click()
  // Which of the five is refused depends on the order of sending, so the pattern takes any of
  // their titles.
  await page.getByText(/^Could not be deleted: “[a-z ]+”\.$/).waitFor()
  // The six lines are shop with “one” and the refused session, and garden with g2 and g1.
  await until('two of them to be left', async () => (await lines(page)).length === 6)

  const left = session(page, 'one')
  await left.locator('[draggable=true]').evaluate((row) => {
    // A point to the right of the screen, and so outside the window. The event is dispatched by
    // hand with this place in it, and it bubbles so that a handler further up hears it too.
    const place = { screenX: screen.width + 500, screenY: 40 }
    row.dispatchEvent(new DragEvent('dragend', { bubbles: true, dataTransfer: new DataTransfer(), ...place }))
  })
  await until('a window for it', async () => app.pages().some((one) => one.url().includes('secondary')))
  await model.close()
})

test('an agent gives a project a name, and the list has it', async () => {
  const app = await openApp()
  const folder = ownFolder(app, 'shop')
  // The agent calls one general tool, whose input names the real tool and carries its arguments.
  // That explains the name inside args and the second args within.
  const args = { name: 'rename_project', args: { working_dir: folder, name: 'Flower shop' } }
  const model = await modelServer([
    { toolResult: /Flower shop/, answer: { text: 'It is called so now.' } },
    { user: 'name it', answer: { toolCalls: [{ name: 'mcp__marnu_helper__call_tool', input: args }] } },
  ])
  await openSession(app, model, folder)
  await say(app.page, 'name it')
  await session(app.page, 'Flower shop').waitFor()
  await model.close()
})

test('a project that an agent adds stands in the list without sessions, and one begins there', async () => {
  const app = await openEmptyList()
  const { page } = app
  const folder = ownFolder(app, 'greenhouse')
  const args = { name: 'create_project', args: { working_dir: folder } }
  const model = await modelServer([
    { toolResult: /greenhouse/, answer: { text: 'You have it now.' } },
    { user: 'add it', answer: { toolCalls: [{ name: 'mcp__marnu_helper__call_tool', input: args }] } },
    { user: 'plant a fern', answer: { text: 'It stands in the shade.' } },
  ])
  // This session is opened without the greenhouse folder, so the project can get into the list
  // only through the agent's tool call.
  await openSession(app, model)
  await say(page, 'add it')
  const project = session(page, 'greenhouse')
  await project.waitFor()
  await idle(page)
  // Without any session to derive it from, the project has to be remembered in its own right to
  // survive the reload.
  await page.reload()
  await project.waitFor()
  await session(page, 'New session here').click()
  await page.getByRole('main').getByText('greenhouse').first().waitFor()
  await page.keyboard.type('plant a fern')
  await page.keyboard.press('Enter')
  await page.getByText('in the shade').waitFor()
  await idle(page)
  // The line “New session here” stands in for the sessions of an empty project. It goes away with
  // the first one and comes back below, once that one is archived.
  await session(page, 'New session here').waitFor({ state: 'detached' })

  await project.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Archive its sessions' }).click()
  await session(page, 'New session here').waitFor()
  await project.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Remove from sidebar' }).click()
  await project.waitFor({ state: 'detached' })
  await model.close()
})
