/*
 * Uses the browser in the right sidebar the way a user and an agent do, against small local sites
 * and files that report through their titles what happened to them. A title shows up as the name
 * of a tab, so most checks wait for a tab. The page itself is reached by clicking at positions in
 * the element with the role application and by typing. A scripted model plays the agent. Most
 * tests borrow one shared app with a folder of their own, while the one that restarts the app
 * starts a private one.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { openConversation, openSession, say } from './support/conversation'
import { drop } from './support/drop'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'
import { showRightSidebar } from './support/window'

/**
 * Since the app is shared, a test can find the sidebar open or closed by the one before it. Some
 * of them therefore look before they click its button.
 */
const openApp = sharedApp()

test('a page beside the conversation is opened, written in and gone through', async () => {
  // One address with two faces: without a name it gives the form, with one the greeting. The form
  // has no action, so sending it loads the same address with ?name=Ada and the title becomes
  // "Hello Ada".
  const site = http.createServer((request, response) => {
    response.setHeader('content-type', 'text/html')
    const name = new URL(request.url ?? '/', 'http://site').searchParams.get('name')
    response.end(
      name === null
        ? // It has its name once it can be written in.
          `<body onload="document.title = 'Who are you?'"><form><input name="name" style="width:90%;height:60px;font-size:40px"></form>`
        : `<title>Hello ${name}</title><h1>Hello ${name}</h1>`,
    )
  })
  // Port 0 lets the system choose a free one. The number can be read once the server listens, so
  // the address is put together after this.
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const address = `127.0.0.1:${(site.address() as AddressInfo).port}`
  const app = await openApp()
  const { page } = app
  const link = `http://${address}/?name=Eva`
  const model = await modelServer([{ user: 'where', answer: { text: `See [her page](${link}).` } }])
  await openSession(app, model, ownFolder(app))
  await page.getByRole('button', { name: 'Show right sidebar' }).click()
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Browser' }).click()
  await page.getByRole('textbox', { name: 'Address' }).fill(address)
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Who are you?' }).waitFor()
  const view = page.getByRole('application')
  // The field is 60 pixels high and begins just below the page's margin, so this point lies inside
  // it and the typed name lands there.
  await view.click({ position: { x: 60, y: 40 } })
  await page.keyboard.type('Ada')
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Hello Ada' }).waitFor()
  // More than one button can go by this name; the last one is taken as that of the browser.
  await page.getByRole('button', { name: 'Back' }).last().click()
  await page.getByRole('tab', { name: 'Who are you?' }).waitFor()
  await until('the address', async () =>
    (await page.getByRole('textbox', { name: 'Address' }).inputValue()).startsWith(`http://${address}/`),
  )
  // Going back has renamed the same tab, so no tab with the greeting is left beside it.
  expect(await page.getByRole('tab', { name: 'Hello Ada' }).count()).toBe(0)

  await say(page, 'where')
  await page.getByRole('log').getByRole('link', { name: 'her page' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open beside the conversation' }).click()
  await page.getByRole('tab', { name: 'Hello Eva', selected: true }).waitFor()
  await model.close()
  site.close()
})

test('a page that an agent opens waits behind, follows its changes and outlives the app', {
  timeout: 240_000,
}, async () => {
  const home = freshHome()
  const folder = path.join(home, 'project')
  const file = path.join(folder, 'index.html')
  fs.mkdirSync(folder)
  fs.writeFileSync(file, '<title>First try</title>')
  const outside = path.join(home, 'copy.html')
  fs.writeFileSync(outside, '<title>A copy</title>')
  // The script of the agent. It gives its two links after a tool result that contains "First try",
  // so the opened page must have reported its title to the model.
  const model = await modelServer([
    {
      toolResult: /First try/,
      answer: { text: `It stands at [the page](file://${file}) and in [a copy](file://${outside}).` },
    },
    { toolResult: /updated|has been/, answer: { text: 'It is better now.' } },
    { user: 'show it', answer: { toolCalls: [{ name: 'mcp__marnu_browser__browser_open', input: { url: file } }] } },
    {
      user: 'mend it',
      answer: { toolCalls: [{ name: 'Bash', input: { command: `echo '<title>Second try</title>' > index.html` } }] },
    },
  ])
  let app = await startApp({ home })
  await openSession(app, model, folder)
  await app.page.getByRole('button', { name: 'Show right sidebar' }).click()
  await say(app.page, 'show it')
  // Reads the variable at each call, so it also works for the app that is started after the
  // restart.
  const tab = (name: string) => app.page.getByRole('tab', { name: new RegExp(`^${name}`) })
  // It comes behind the one being read, and says that it is new.
  await app.page
    .getByRole('tab', { name: /First try.*not opened by you/, selected: false })
    .waitFor({ timeout: 60_000 })
  // Opening the tab is what makes it seen: the note that somebody else opened it has to disappear
  // afterwards.
  await tab('First try').click()
  await until('the address', async () =>
    (await app.page.getByRole('textbox', { name: 'Address' }).inputValue()).endsWith('/project/index.html'),
  )
  await app.page.getByRole('tab', { name: /not opened by you/ }).waitFor({ state: 'detached' })

  // Beside the conversation stand the pages of the project.
  for (const [link, count] of [
    ['the page', 1],
    ['a copy', 0],
  ] as const) {
    await app.page.getByRole('log').getByText(link, { exact: true }).click({ button: 'right' })
    // Both files offer this entry, so it proves that the menu is open. Without it, the count of
    // zero for the copy would also hold for a menu that hasn't come yet.
    await app.page.getByRole('menuitem', { name: 'Show in folder' }).waitFor()
    expect(await app.page.getByRole('menuitem', { name: 'Open beside the conversation' }).count()).toBe(count)
    // Closes the menu before the next link is clicked.
    await app.page.keyboard.press('Escape')
  }

  await say(app.page, 'mend it')
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click({ timeout: 60_000 })
  // Nobody loads the page again in this test; the changed file alone has to bring the new title.
  await tab('Second try').waitFor({ timeout: 60_000 })

  const session = String(await app.page.evaluate('location.hash'))
  await app.quit()
  // Written while no app is running. The new title can thus come from nowhere but a fresh look at
  // the file, not from something remembered.
  fs.writeFileSync(file, '<title>After the restart</title>')
  app = await startApp({ home })
  await openConversation(app.page, session)
  const closed = app.page.getByRole('button', { name: 'Show right sidebar' })
  if (await closed.isVisible()) await closed.click()
  await tab('After the restart').waitFor({ timeout: 60_000 })
  await model.close()
})

test('what the user says about a page, and tries out on it, goes to the agent with the next message', async () => {
  // The button fills the corner from 0,0 to 200,60, and its own handler would change the title to
  // "clicked". The title therefore tells whether a click got through to the page.
  const site = http.createServer(({ url }, response) => {
    response.setHeader('content-type', 'text/html')
    if (url === '/elsewhere') return void response.end('<title>Elsewhere</title>')
    response.end(`<title>Shop</title><body style="margin:0"><button id="buy" style="width:200px;height:60px">Buy</button>
      <script>document.querySelector('button').onclick = () => { document.title = 'clicked' }</script>`)
  })
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  const app = await openApp()
  const { page } = app
  const model = await modelServer([{ user: 'Please mend', answer: { text: 'Mended.' } }])
  await openSession(app, model, ownFolder(app))
  const closed = page.getByRole('button', { name: 'Show right sidebar' })
  if (await closed.isVisible()) await closed.click()
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Browser' }).click()
  await page.getByRole('textbox', { name: 'Address' }).fill(address)
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Shop' }).waitFor()
  const point = page.getByRole('button', { name: 'Comment on the page' })
  // Goes round until the form for the comment is there. The button is a toggle, so it is pressed
  // just when it is off; pressing it each time would switch pointing off again on every second
  // round. The point 40,30 lies inside the page's button.
  const pointAtButton = () =>
    until('the page', async () => {
      if ((await point.getAttribute('aria-pressed')) !== 'true') await point.click()
      await page.getByRole('application').click({ position: { x: 40, y: 30 } })
      return page.getByRole('form', { name: 'Comment on the page' }).isVisible()
    })
  await pointAtButton()
  await page.getByRole('textbox', { name: 'What should be different here?' }).fill('Too loud')
  // Besides the remark, the user tries out another text and background. Both must reach the agent
  // as values it can use.
  await page.getByRole('textbox', { name: 'Text', exact: true }).fill('Add to cart')
  await page.getByLabel('Background').fill('#00ff00')
  await page.getByRole('button', { name: 'Add to message' }).click()
  await page.getByRole('list', { name: 'Comments on pages' }).getByText('1. Too loud').waitFor()

  // The next one is written while the page goes on.
  await pointAtButton()
  // The click was none on the page.
  expect(await page.getByRole('tab', { name: 'Shop' }).count()).toBe(1)
  // The page moves on while the second comment is still open. The form has to survive that, and
  // the comment still belongs to the page it was begun on.
  await page.getByRole('textbox', { name: 'Address' }).fill(`${address}elsewhere`)
  await page.getByRole('textbox', { name: 'Address' }).press('Enter')
  await page.getByRole('tab', { name: 'Elsewhere' }).waitFor()
  await page.getByRole('textbox', { name: 'What should be different here?' }).fill('Too small')
  await page.getByRole('button', { name: 'Add to message' }).click()
  await page.getByRole('list', { name: 'Comments on pages' }).getByText('2. Too small').waitFor()

  await say(page, 'Please mend')
  await page.getByRole('log').getByText('Mended.').waitFor()
  const request = model.requests.find(({ userText }) => userText.includes('Please mend'))
  expect(request?.userText).toMatch(/# Browser comments:\s+> 1\. Too loud\n/)
  // Both comments name the first address, although the second was finished when the browser was
  // already at the other one.
  expect(request?.userText.match(/> Page: .*/g)).toEqual([`> Page: ${address}`, `> Page: ${address}`])
  expect(request?.userText).toContain('> Target: element button "Buy"')
  expect(request?.userText).toContain('> Selector: #buy')
  // The wish is told together with what stands there now, so the agent can find the place in its
  // source.
  expect(request?.userText).toMatch(/background-color: #00ff00 .*text: "Add to cart" \(now "Buy"\)/)
  // Two comments were made, and two pictures went with them.
  expect(request?.imageCount).toBe(2)
  // Sending has used the comments up; otherwise the next message would carry them again.
  expect(await page.getByRole('list', { name: 'Comments on pages' }).count()).toBe(0)
  await model.close()
  site.close()
})

test('the address stands there before its page has come, and a page that hung is whole again once it is loaded anew', async () => {
  // Holds back every answer of the site, so the test can look at the browser while it is still
  // loading.
  let isHeld = true
  const site = http.createServer(async (_, response) => {
    await until('the server', async () => !isHeld)
    response.setHeader('content-type', 'text/html')
    // The button covers the whole page, so a click anywhere hits it and starts a loop that never
    // ends.
    response.end('<title>Trap</title><button onclick="while (true) {}" style="position:fixed;inset:0">Hang</button>')
  })
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  const app = await openApp()
  const { page } = app
  const model = await modelServer([])
  await openSession(app, model, ownFolder(app))
  await showRightSidebar(page)
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Browser' }).click()
  const field = page.getByRole('textbox', { name: 'Address', exact: true })
  await field.fill(address)
  await field.press('Enter')
  await page.getByRole('button', { name: 'Stop loading' }).waitFor()
  // The page hasn't answered at this point, so the address can't have come from it.
  expect(await field.inputValue()).toBe(address)
  isHeld = false
  await page.getByRole('tab', { name: 'Trap' }).waitFor()

  const strip = page.getByRole('alert').filter({ hasText: 'The page doesn’t answer.' })
  // Clicks again on each round until the alert is seen. Once a click has landed, the page is stuck
  // in its loop and further ones change nothing.
  await until('the page to hang', async () => {
    await page.getByRole('application').click()
    return strip.isVisible()
  })
  // The fresh page hasn't been clicked yet, so its loop isn't running and the alert has to go.
  await strip.getByRole('button').click()
  await strip.waitFor({ state: 'detached' })
  await model.close()
  site.close()
})

test('a page gets the files that are chosen for it or dropped there, and is dark with the app', async () => {
  const site = http.createServer((_, response) => {
    response.setHeader('content-type', 'text/html')
    // The title tells both things at once: the names of the files joined with "and", followed by
    // "at night" when the page is dark. The file field is 60 pixels high at the upper edge, so a
    // click at 30,30 opens the choice of files.
    response.end(`<title>Letter</title><body style="margin:0"><input type="file" multiple style="display:block;height:60px">
      <script>const dark = matchMedia('(prefers-color-scheme: dark)')
        const tell = (what) => { document.title = what + (dark.matches ? ' at night' : '') }
        dark.onchange = () => tell('Letter')
        document.querySelector('input').onchange = ({ target }) => tell([...target.files].map(({ name }) => name).join(' and '))
      </script>`)
  })
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const app = await openApp()
  const { page } = app
  const model = await modelServer([])
  const folder = await openSession(app, model, ownFolder(app))
  const files = ['a.txt', 'b.txt', 'c.txt'].map((name) => path.join(folder, name))
  // Empty files are enough, because the page reports nothing but their names.
  for (const file of files) fs.writeFileSync(file, '')
  const closed = page.getByRole('button', { name: 'Show right sidebar' })
  if (await closed.isVisible()) await closed.click()
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Browser' }).click()
  await page.getByRole('textbox', { name: 'Address' }).fill(`127.0.0.1:${(site.address() as AddressInfo).port}`)
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Letter' }).waitFor()

  await page.getByRole('application').click({ position: { x: 30, y: 30 } })
  // The choice of files is a page of the app, known by its address, so it can be operated like any
  // other page.
  const dialog = await until('the dialog', async () => app.pages().find((one) => one.url().includes('/dialog/')))
  await dialog.getByRole('textbox', { name: 'Folder', exact: true }).fill(folder)
  await dialog.keyboard.press('Enter')
  await dialog.getByRole('option', { name: 'c.txt' }).waitFor()
  // Two that aren't neighbours: taking the whole range would bring b.txt into the title as well.
  await dialog.getByRole('listbox', { name: 'Content' }).selectOption(['a.txt', 'c.txt'])
  await dialog.getByRole('button', { name: 'Open' }).click()
  await page.getByRole('tab', { name: 'a.txt and c.txt' }).waitFor()

  // The drop is given in coordinates of the app's window, so the corner of the view is added to
  // the point. That puts it on the file field, as with the click before.
  const { x = 0, y = 0 } = (await page.getByRole('application').boundingBox()) ?? {}
  // The last two files, so the expected title differs from the one the dialog left behind.
  await drop(page, { x: x + 30, y: y + 30 }, { files: files.slice(1) })
  await page.getByRole('tab', { name: 'b.txt and c.txt' }).waitFor()
  // They were meant for the page alone.
  expect(await page.getByRole('main').getByText('b.txt').count()).toBe(0)

  // Set for the app's page alone; the page in the browser has to hear of it and change its title
  // without being loaded again.
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.getByRole('tab', { name: 'Letter at night' }).waitFor()
  await page.emulateMedia({ colorScheme: 'light' })
  // Back in the light the title is plain "Letter" again, so the tab with the longer name
  // disappears.
  await page.getByRole('tab', { name: 'Letter at night' }).waitFor({ state: 'detached' })
  await model.close()
  site.close()
})
