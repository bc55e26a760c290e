/*
 * Runs the whole app against a small local site behind HTTP Basic authentication, with a scripted
 * model and a test message bus. The script opens the site, meets the login wall, hands the input
 * over to the user and reads the page again after the sign-in. The test plays the user, who is
 * away at first, comes back, and signs in once with a wrong password and once with the right one.
 * Last, what was sent to the model and the logs and JSON files on disk are searched for both
 * passwords.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { startTestBus } from '../src/shell/desktop/desktop.testing'
import { startApp, until } from './support/app'
import { openConversation, openSession, say } from './support/conversation'
import type { ScriptedRequest } from './support/modelRequests'
import { modelServer } from './support/modelServer'

const notices = { path: '/org/freedesktop/Notifications', interface: 'org.freedesktop.Notifications' }

test('an agent that meets a page for members calls the user, who signs in there, and learns nothing of it', async () => {
  const known = `Basic ${Buffer.from('ada:lovelace-1815').toString('base64')}`
  const site = http.createServer(({ headers }, response) => {
    const isKnown = headers.authorization === known
    response.writeHead(isKnown ? 200 : 401, {
      'content-type': 'text/html',
      ...(!isKnown && { 'www-authenticate': 'Basic realm="Members"' }),
    })
    // The page for members prints the credentials it was sent, so a page text handed on unchanged
    // would carry them to the model and fail the check at the end.
    response.end(
      isKnown ? `<title>Members</title><h1>Dues: 12</h1>${headers.authorization}` : '<title>Strangers</title>',
    )
  })
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`

  const bus = await startTestBus()
  const shown: string[] = []
  await bus.play(notices.interface, notices.path, (_interface, member, body) => {
    if (member !== 'Notify') return { signature: 'as', body: [['actions']] }
    // `push` returns the new length, so the first notification gets the id 1 and the next one 2.
    // Places 3 and 4 of a Notify call are its summary and its body.
    return { signature: 'u', body: [shown.push(`${body[3]}: ${body[4]}`)] }
  })
  let tab = ''
  const tool = (name: string, input: object) => ({
    toolCalls: [{ name: `mcp__marnu_browser__${name}`, input: { ...input } }],
  })
  // The rules stand from the last step of the talk to its first. The two answers that need `tab`
  // are functions, run when their request comes: the id is known only after the page has been
  // opened, and a plain object would have kept the empty string.
  const model = await modelServer([
    { toolResult: 'Dues: 12', answer: { text: 'You owe 12.' } },
    { toolResult: 'page_moved_on', answer: () => tool('browser_read', { tab }) },
    {
      toolResult: 'loginWall',
      answer: (request: ScriptedRequest) => {
        tab = /targetId":"([\w-]+)/.exec(request.toolResults.join())?.[1] ?? ''
        return tool('request_input_handoff', { tab, purpose: 'Your login for the members' })
      },
    },
    { user: 'my dues', answer: tool('browser_open', { url }) },
  ])
  const app = await startApp({ env: { DBUS_SESSION_BUS_ADDRESS: bus.address } })
  const { page } = app
  await openSession(app, model)
  const session = await page.evaluate(() => location.hash)
  await say(page, 'Look up my dues')
  // The user is elsewhere.
  await page.evaluate(() => {
    // Code that asks for the focus and code that listens for its loss are both told here, and the
    // hash leaves the conversation, so nothing of it is in view.
    location.hash = '#/cc-agent/new'
    document.hasFocus = () => false
    dispatchEvent(new Event('blur'))
  })
  await page.getByRole('treeitem', { name: /dues.*Waiting for you/ }).waitFor({ timeout: 60_000 })
  // Without a window manager the focus is told only sometimes.
  if (!process.env.CI) {
    await until('the notification', async () => shown.length)
    expect(shown).toEqual(['Marnu · Look up my dues: The agent needs you to type something'])
  }
  await openConversation(page, session)
  await page.getByRole('group', { name: 'The agent needs you to type something' }).getByText(url.slice(0, -1)).waitFor()
  await page.getByRole('button', { name: 'Show the page' }).click()

  const question = page.getByRole('alertdialog', { name: 'Sign in' })
  await question.getByText('shows this page only to those whom it knows').waitFor()
  // A page that waits for its user doesn't hang.
  await page.waitForTimeout(5000)
  expect(await page.getByText('The page doesn’t answer.').count()).toBe(0)
  await page.keyboard.type('ada')
  await page.keyboard.press('Tab')
  await page.keyboard.type('byron-1788')
  await page.keyboard.press('Enter')
  // The site answers a wrong password with the same 401 as none at all, so the question has to
  // stay and take a second try.
  await question.getByText('hasn’t accepted that').waitFor()
  await page.keyboard.type('ada')
  await page.keyboard.press('Tab')
  await page.keyboard.type('lovelace-1815')
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Members' }).waitFor()
  await page.getByRole('log').getByText('You owe 12.').waitFor({ timeout: 60_000 })

  // The work in the conversation leads to its page, also when that has closed since.
  await page.getByRole('tab', { name: 'Members' }).press('Delete')
  await page.getByRole('list', { name: 'Pages that it used' }).getByRole('button', { name: 'Members' }).click()
  await page.getByRole('tab', { name: 'Members', selected: true }).waitFor()

  // `slice(6)` cuts off `Basic ` and leaves the base64 form, which a search for the plain password
  // would miss.
  const secret = new RegExp(`lovelace-1815|byron-1788|${known.slice(6)}`)
  expect(JSON.stringify(model.requests.map(({ body }) => body))).not.toMatch(secret)
  const files = fs
    .readdirSync(app.dataDir, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.(?:log|jsonl?)$/.test(file))
  for (const file of files) expect(fs.readFileSync(`${app.dataDir}/${file}`, 'utf8'), file).not.toMatch(secret)
  await model.close()
  await bus.stop()
  site.close()
}, 240_000)
