/*
 * Exercises the message box: extra folders, quotes, pasted text, input methods, and messages sent
 * while the page or the session is not ready yet. The tests type with real key presses, then
 * compare what the model received with what the page shows and what is left in the box. Some tests
 * take the app from openApp and a folder of their own; those that change how the page loads or
 * sends start a separate app. addFolder serves the first test and returns only when the folder is
 * listed.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { type RunningApp, startApp, until } from './support/app'
import { holdRequests, idle, openSession, say, transcript } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'
import { answerFolderDialog } from './support/window'

/**
 * Tests that use this must leave the page usable for the next one.
 */
const openApp = sharedApp()

test('a session writes in one more folder that the user has picked, and reads in another one', async () => {
  const model = await modelServer()
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  const [notes, site] = ['notes', 'site'].map((name) => path.join(app.home, name)) as [string, string]
  for (const folder of [notes, site]) fs.mkdirSync(folder)
  fs.writeFileSync(path.join(notes, 'wish.txt'), 'a blue page')
  const write = { file_path: path.join(site, 'index.html'), content: 'blue' }
  // The turn runs from the last rule upwards: the message leads to Read, its result "a blue page"
  // leads to Write, and the result of that matches /./ and ends the turn. The specific result has
  // to stand before /./, or the page would never be written.
  model.script(
    { toolResult: 'a blue page', answer: { toolCalls: [{ name: 'Write', input: write }] } },
    { toolResult: /./, answer: { text: 'The page is there.' } },
    {
      user: 'shows my wish',
      answer: { toolCalls: [{ name: 'Read', input: { file_path: path.join(notes, 'wish.txt') } }] },
    },
  )

  await page.keyboard.press('Control+N')
  await page.getByRole('button', { name: 'Build a small page' }).click()
  await addFolder(app, 'Add a folder to read', notes)
  await addFolder(app, 'Add a folder to write in', site)
  // What has been opened so far outlives the page.
  await page.reload()
  await page.getByRole('list', { name: 'More folders for the agent' }).getByText('site').waitFor()
  await page.getByRole('button', { name: /^Permissions/ }).click()
  await page.getByRole('menuitemradio', { name: 'Edit freely' }).click()
  // Closing the menu gives the focus back to the text box. Keys pressed before that would miss it.
  await page.getByRole('main').getByRole('textbox').and(page.locator(':focus')).waitFor()
  await page.keyboard.type('be blue; it shows my wish')
  await page.keyboard.press('Enter')
  await page.getByText('The page is there.').waitFor()
  // The site folder lies outside the project, so the file can exist only if the added folder was
  // opened for writing.
  expect(fs.readFileSync(write.file_path, 'utf8')).toBe('blue')

  // What was opened once can be closed again.
  await page.getByRole('button', { name: 'Conversation menu' }).click()
  await page.getByRole('menuitem', { name: 'More folders for the agent…' }).click()
  const dialog = page.getByRole('dialog', { name: 'More folders for the agent' })
  await dialog.getByRole('button', { name: 'Remove site' }).click()
  // Waits for the entry to go, so that the later wait for "site" can only find the one added anew.
  await dialog.getByText('site').waitFor({ state: 'detached' })
  await dialog.getByText('notes').waitFor()
  await dialog.getByRole('button', { name: 'Add a folder to write in' }).click()
  await answerFolderDialog(app, site)
  await dialog.getByText('site').waitFor()
  await model.close()
}, 150_000)

test('quotes and long pasted texts go to the agent in full, and stay short in the chat', async () => {
  const model = await modelServer([
    { user: 'why?', answer: { text: 'Because of the list.' } },
    { user: 'explain', answer: { text: 'Only commas count.' } },
  ])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'explain')
  // Three clicks select the whole paragraph, which brings up the Quote button; the ">" key below
  // then quotes the selection.
  await page.getByText('Only commas count.').click({ clickCount: 3 })
  await page.getByRole('button', { name: 'Quote' }).waitFor()
  await page.keyboard.press('>')
  await page.keyboard.type('why?')
  // Runs from "entry 0" to "entry 39", which gives the 40 lines named on the button further down.
  const list = Array.from({ length: 40 }, (_, line) => `entry ${line}`).join('\n')
  await page.evaluate((text) => navigator.clipboard.writeText(text), list)
  await page.keyboard.press('Control+V')
  await page.keyboard.press('Enter')
  await page.getByText('Because of the list.').waitFor()
  const asked = model.requests.map(({ userText }) => userText)
  // The agent gets the quote as a Markdown quote, a blank line, the typed words and then the full
  // list, though the chat shows both only as buttons.
  expect(asked.find((text) => text.includes('why?'))).toContain(`> Only commas count.\n\n why?\n${list}`)

  await idle(page)
  // After the reload the message is built from what was stored, so the short form has to survive
  // that too.
  await page.reload()
  const sent = page.getByRole('article').filter({ hasText: 'why?' })
  await sent.getByRole('button', { name: 'Only commas count.' }).waitFor()
  expect(await sent.innerText()).not.toContain('entry 7')
  await sent.getByRole('button', { name: 'Pasted text, 40 lines' }).click()
  await page.getByRole('dialog').getByText('entry 7').waitFor()
  await model.close()
})

test('an input method writes what is mentioned and what is searched', async () => {
  const model = await modelServer()
  const app = await startApp()
  const { page } = app
  const folder = await openSession(app, model, ownFolder(app))
  fs.writeFileSync(path.join(folder, '笔记.txt'), '')
  // Ordinary key presses don't produce a composition, so the browser's debugging protocol is used
  // to act as an input method.
  const keyboard = await page.context().newCDPSession(page)
  // First shows the letters as an unfinished composition, then replaces them with the finished
  // word, as when "bi" becomes 笔.
  const compose = async (letters: string, word: string) => {
    await keyboard.send('Input.imeSetComposition', { text: letters, selectionStart: 0, selectionEnd: letters.length })
    await keyboard.send('Input.insertText', { text: word })
  }
  await page.keyboard.press('Control+n')
  await page.keyboard.type('read @')
  await page.getByRole('option', { name: '笔记.txt' }).waitFor()
  await compose('bi', '笔')
  await page.getByRole('option', { name: '笔记.txt' }).waitFor()
  // The first Enter takes the file from the list, the second sends the message.
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await page.getByText('ok', { exact: true }).waitFor()
  expect(model.requests.some(({ userText }) => userText.includes('笔记.txt'))).toBe(true)

  await page.keyboard.press('Control+k')
  await compose('biji', '笔记')
  // Several entries may match, and waiting on more than one element would fail, hence first().
  await page.getByRole('option', { name: /笔记/ }).first().waitFor()
  await model.close()
})

/**
 * Opens the folder menu, chooses the entry and answers the system dialog. It waits until the
 * folder's name is listed, so a following call or a reload doesn't come too early.
 */
async function addFolder(app: RunningApp, entry: string, folder: string): Promise<void> {
  await app.page.getByRole('button', { name: /^Folder/ }).click()
  await app.page.getByRole('menuitem', { name: entry }).click()
  await answerFolderDialog(app, folder)
  await app.page
    .getByRole('listitem')
    .filter({ hasText: path.basename(folder) })
    .waitFor()
}

test('a page that reloads before the first message of a session has left leaves the message and no empty session', async () => {
  const model = await modelServer([{ user: 'hello there', answer: { text: 'I am here.' } }])
  const app = await startApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'an older one')
  await idle(page)
  await page.keyboard.press('Control+n')
  // The log belongs to the older session. Once it is gone the new, empty one is on the page, and
  // the typed text can't land in the old one.
  await page.getByRole('log').waitFor({ state: 'detached' })
  // Reloads the page in place of sending the first message, so that the message is lost on its way
  // while other traffic passes. The reload also brings back the original send, which is why the
  // second Enter below goes through.
  await page.evaluate(() => {
    const { send } = WebSocket.prototype
    WebSocket.prototype.send = function (data) {
      if (String(data).includes('"maker:send"')) location.reload()
      else send.call(this, data)
    }
  })
  await page.keyboard.type('hello there')
  // Set up before Enter, because the load event could otherwise be over before anyone waits for
  // it.
  const reloaded = page.waitForEvent('load')
  await page.keyboard.press('Enter')
  await reloaded
  await page.getByRole('textbox').getByText('hello there').waitFor()
  await until('the empty session to go', async () => (await page.getByText('Untitled').count()) === 0)
  await page.getByRole('textbox').click()
  await page.keyboard.press('Enter')
  await page.getByText('I am here.').waitFor()
  await idle(page)
  // Exactly one, so the message kept in the box was not also sent by the first attempt.
  expect((await transcript(page)).filter(({ role }) => role === 'user')).toHaveLength(1)
  await model.close()
})

test('what is sent while the page still loads goes as soon as it can, without what was typed after it', async () => {
  const model = await modelServer([{ user: 'early', answer: { text: 'Good morning.' } }])
  const app = await startApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  // Takes effect from the next load on, so it has to come before the reload, and it would also
  // reach later tests if this app were shared.
  await page.addInitScript(holdRequests, 1500)
  const text = page.getByRole('main').getByRole('textbox')
  await page.reload()
  await text.click()
  await page.keyboard.type('early')
  await page.keyboard.press('Enter')
  await page.keyboard.type('late')
  await page.getByText('Good morning.').waitFor()
  // "late" was typed after Enter but before the message could leave, so it has to stay in the box
  // and not be joined to "early".
  expect(await text.innerText()).toBe('late')
  expect((await transcript(page)).find(({ role }) => role === 'user')?.content).toBe('early')
  await model.close()
})

test('who types on while the session is made takes every letter along', async () => {
  const model = await modelServer([{ user: 'a wish', answer: { text: 'Granted.' } }])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'an older one')
  await idle(page)
  await page.keyboard.press('Control+n')
  await page.getByRole('log').waitFor({ state: 'detached' })
  await page.keyboard.type('a wish')
  await page.keyboard.press('Enter')
  const letters = 'and one more, which comes to mind while the first one is on its way'
  // 67 characters at 20 ms take about 1.3 seconds, so the typing goes on while the session is made
  // and the page changes to it.
  await page.keyboard.type(letters, { delay: 20 })
  await page.getByText('Granted.').waitFor()
  // Exact equality shows that no letter was lost and that nothing of the sent message stayed
  // behind.
  expect(await page.getByRole('main').getByRole('textbox').innerText()).toBe(letters)
  await model.close()
})
