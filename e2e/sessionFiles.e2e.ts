/*
 * Takes one session with a picture out of an app as a password-protected file and into a second
 * app that has a home of its own. The two share only the saved file and the scripted model server,
 * so what the second app shows of the old conversation has come through the file. The last turn
 * looks at the request that reached the model, and so checks what the agent was given as well as
 * what the page displays. The first app quits before the second starts.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { addProviderForAll } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, leadToConversation, openSession, say } from './support/conversation'
import { drop } from './support/drop'
import { modelServer } from './support/modelServer'

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('a session with a picture goes to a fresh app as a file, and its agent goes on with it there', async () => {
  const model = await modelServer([{ user: 'remember the riddle', answer: { text: 'I will.' } }])
  const home = freshHome()
  const there = await startApp({ home })
  const folder = await openSession(there, model)
  const file = path.join(folder, 'dot.png')
  fs.writeFileSync(file, Buffer.from(PICTURE, 'base64'))
  const { page } = there
  // The drop lands 5 pixels inside the corner of the text box. Without a box, the fallback makes
  // it the point 5, 5 of the page.
  const text = await page.getByRole('main').getByRole('textbox').boundingBox()
  await drop(page, { x: (text?.x ?? 0) + 5, y: (text?.y ?? 0) + 5 }, { files: [file] })
  // The message is sent only once the attachment is listed; sent earlier, it could go without the
  // picture.
  await page.getByRole('list', { name: 'Attachments' }).getByRole('listitem').waitFor()
  await say(page, 'remember the riddle')
  await page.getByText('I will.').waitFor({ timeout: 60_000 })
  await idle(page)

  await page.getByRole('treeitem', { name: /remember the riddle/ }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Save as a file…' }).click()
  await page.getByRole('textbox', { name: 'Password' }).fill('open sesame')
  await page.getByRole('button', { name: 'Save…' }).click()
  // The file dialog is a page of its own, so it is found as the one that isn't the main page. That
  // works because the app has no second window open here.
  const dialog = await until('the file dialog', async () => there.pages().find((other) => other !== page))
  await dialog.getByLabel('Folder', { exact: true }).fill(home)
  await dialog.getByLabel('Folder', { exact: true }).press('Enter')
  await dialog.getByLabel('Name', { exact: true }).fill('riddle.tovrashare')
  await dialog.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByText('The session was saved as “riddle.tovrashare”.').waitFor({ timeout: 60_000 })
  const saved = path.join(home, 'riddle.tovrashare')
  // The word was in the user's message, so it would be found in the bytes if the conversation were
  // stored as plain text.
  expect(fs.readFileSync(saved).includes('riddle')).toBe(false)
  await there.quit()

  const here = await startApp({ home: freshHome() })
  // The fresh home needs a provider of its own, or the turn at the end would have no model to go
  // to.
  await addProviderForAll(here.page, model)
  await here.page.evaluate(() => {
    location.hash = '#/settings?tab=import'
  })
  await here.page.getByRole('button', { name: 'Open a session file…' }).waitFor()
  await drop(here.page, { x: 600, y: 300 }, { files: [saved] })
  // The wrong password comes first, to show that the form survives a refusal and still takes the
  // right one.
  await here.page.getByRole('textbox', { name: 'Password' }).fill('wrong')
  await here.page.getByRole('button', { name: 'Unlock' }).click()
  await here.page.getByText('The password is wrong, or the file is damaged.').waitFor({ timeout: 60_000 })
  await here.page.getByRole('textbox', { name: 'Password' }).fill('open sesame')
  await here.page.getByRole('button', { name: 'Unlock' }).click()
  await here.page.getByText('Messages: 2, Pictures and recordings: 1').waitFor({ timeout: 60_000 })
  await leadToConversation(here.page, () => here.page.getByRole('button', { name: 'Open', exact: true }).click())
  await here.page.getByText('I will.').waitFor({ timeout: 60_000 })
  // An img element can exist without its data. naturalWidth stays 0 until the picture has loaded,
  // so a value above 0 shows that its bytes came along.
  await until('the picture', () =>
    here.page.evaluate(() => (document.querySelector<HTMLImageElement>('article img')?.naturalWidth ?? 0) > 0),
  )
  await say(here.page, 'and now')
  await here.page.getByText('ok', { exact: true }).waitFor({ timeout: 60_000 })
  // The model server has recorded the requests of both apps, hence the search from the end. The
  // picture belonged to the earlier message, so an image count of 1 shows that the history was
  // sent again with it.
  const asked = model.requests.findLast(({ userText }) => userText.includes('and now'))
  expect(asked?.imageCount).toBe(1)
  expect(JSON.stringify(asked?.body)).toContain('remember the riddle')
  await model.close()
}, 240_000)
