/*
 * Tests what plug-ins show inside the app: panels beside the conversation, in tabs and in a window
 * of their own, a main view, and cards below a tool call. Plug-ins are installed into a fresh home
 * before the app starts, while gallery pictures and cards are written straight into the database
 * of the running app. Such a row has to be there before the page reads it, so the picture comes
 * before the panel opens, and the card before a reload. Plug-in pages live in iframes, which is
 * why the checks go through frame locators.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { openWithPragmas } from '../src/main/localDb/dbConnection'
import { createMediaFiles } from '../src/main/media/mediaStore'
import { freshHome, type RunningApp, startApp, until } from './support/app'
import { bash, idle, openSession, say } from './support/conversation'
import { installGhost } from './support/ghosts'
import { modelServer, type Rule } from './support/modelServer'

const SHOTS = process.env.SHOTS
const shoot = async ({ page }: RunningApp, name: string) => {
  if (SHOTS) await page.screenshot({ path: path.join(SHOTS, `${name}.png`) })
}

/** Writes past the app, which reads it when it is asked for next. */
function write(home: string, sql: string, values: readonly unknown[]): void {
  // A second connection to the database of the running app. It is closed at once, so that it holds
  // nothing the app may be waiting for.
  const connection = openWithPragmas(path.join(home, 'data/marnu-local.db'))
  connection.prepare(sql).run(...values)
  connection.close()
}

/**
 * Plug-ins must be installed in `home` before this is called, since it starts the app.
 */
async function open(home: string, rules: readonly Rule[] = []) {
  const model = await modelServer(rules)
  onTestFinished(() => model.close())
  const app = await startApp({ home })
  await openSession(app, model)
  return { app, model }
}

/** A picture that a plug-in may show. */
async function givePicture({ page, home }: RunningApp, ghostKey: string): Promise<string> {
  const drawn = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 120, height: 80 })
    const context = canvas.getContext('2d')
    if (context) context.fillStyle = 'teal'
    context?.fillRect(0, 0, 120, 80)
    return canvas.toDataURL().split(',')[1] ?? ''
  })
  // The file goes into the app's own data folder through the same store code. The name it returns
  // is the hash with an extension, so the part before the dot fills the `hash` column below.
  const { filename } = await createMediaFiles(path.join(home, 'data')).keep(Buffer.from(drawn, 'base64'), 'image/png')
  // The row ties the stored file to the plug-in's gallery. The key stands in it twice, as the
  // owner of the gallery and as the origin of the picture.
  write(
    home,
    `INSERT INTO media_refs (id, hash, ref_kind, ref_id, origin_kind, origin_id, created_at)
     VALUES (?, ?, 'ghost-gallery', ?, 'ghost', ?, 1)`,
    [randomUUID(), filename.split('.')[0], ghostKey, ghostKey],
  )
  return filename
}

/**
 * The panel shows each gallery picture under the name "a sketch" and has one link to the outside.
 * The test drags the former and clicks the latter.
 */
const PANEL = `<!doctype html><title>Notes</title><style>body { font: 14px sans-serif }</style><h1>My notes</h1>
<a href="https://example.org/more">More</a><div id="pictures"></div><script src="/marnu.js"></script><script>
marnu.gallery().then((all) => all.forEach(({ src }) => {
  const picture = Object.assign(new Image(), { src, alt: 'a sketch' })
  document.querySelector('#pictures').append(picture)
}))
</script>`

test('a plug-in’s panel stands beside the conversation, moves to a window, and gives its pictures to messages', async () => {
  const home = freshHome()
  const key = await installGhost(
    home,
    { id: 'notes', name: 'Notes', panel: { html: 'panel.html' } },
    { 'panel.html': PANEL },
  )
  await installGhost(
    home,
    { id: 'board', name: 'Board', panel: { html: 'b.html', position: 'tab' }, mainView: { html: 'b.html' } },
    { 'b.html': '<h1>The board</h1>' },
  )
  // Its page is sound but its `main.js` throws when it runs, so the panel can still be seen while
  // the plug-in itself fails.
  await installGhost(
    home,
    { id: 'broken', name: 'Broken', panel: { html: 'b.html', position: 'tab' } },
    { 'b.html': '<h1>Old numbers</h1>', 'main.js': 'throw new Error("no")' },
  )
  const { app } = await open(home)
  const { page } = app
  // Done before the Notes panel is opened, because the panel asks for its gallery once, when it
  // loads.
  await givePicture(app, key)
  await page.getByRole('button', { name: 'Show right sidebar' }).click()
  const choose = async (name: string) => {
    await page.getByRole('button', { name: 'New tab' }).click()
    await page.getByRole('menuitem', { name }).click()
  }
  await choose('Board')
  await page.getByRole('tabpanel').frameLocator('iframe').getByRole('heading', { name: 'The board' }).waitFor()
  await choose('Notes')
  const pane = page.getByRole('complementary', { name: 'Notes' })
  const frame = pane.frameLocator('iframe')
  await frame.getByRole('heading', { name: 'My notes' }).waitFor()
  await frame.getByRole('img').waitFor()
  await shoot(app, 'panels')

  // Out of the plug-in's page, into the message.
  const from = await frame.getByRole('img').boundingBox()
  // Playwright gives boxes relative to the main window even for elements inside an iframe, so both
  // can be used for the same mouse.
  const to = await page.getByRole('main').getByRole('textbox').boundingBox()
  if (!from || !to) throw new Error('nothing to drag')
  await page.mouse.move(from.x + 20, from.y + 20)
  await page.mouse.down()
  // A browser starts a drag only after the pressed mouse has moved a little. These small steps
  // within the panel bring that about before the way to the message field begins.
  await page.mouse.move(from.x + 60, from.y + 40, { steps: 10 })
  await page.mouse.move(to.x + 30, to.y + 10, { steps: 8 })
  await page.mouse.up()
  await page
    .getByRole('main')
    .getByText(/^notes-.*\.png$/)
    .waitFor()
  await shoot(app, 'dropped')

  // A link in a plug-in's page must ask before it leads out of the app. Cancel ends it here, so no
  // browser opens.
  await frame.getByRole('link', { name: 'More' }).click()
  const question = page.getByRole('alertdialog', { name: 'Open example.org?' })
  await question.getByText('https://example.org/more').waitFor()
  await question.getByRole('button', { name: 'Cancel' }).click()

  await pane.getByRole('button', { name: 'Open in a window of its own' }).click()
  // The new window is known by its address, as the app's pages come without names.
  const window = await until('the window', async () =>
    app.pages().find((one) => one.url().includes('ghostPanelWindow')),
  )
  await window.frameLocator('iframe').getByRole('heading', { name: 'My notes' }).waitFor()
  // The panel is in one place at a time: it leaves the main window while it has its own, and
  // returns when that one closes.
  await pane.waitFor({ state: 'detached' })
  await window.getByRole('button', { name: 'Back to the main window' }).click()
  await frame.getByRole('heading', { name: 'My notes' }).waitFor()
  await until('the window to close', async () => app.pages().length === 1)
  await pane.getByRole('button', { name: 'Close panel' }).click()
  await pane.waitFor({ state: 'detached' })

  await choose('Broken')
  await page.getByRole('tabpanel').frameLocator('iframe').getByRole('heading', { name: 'Old numbers' }).waitFor()
  // The new start is expected to fail. Its rejection is swallowed because it would otherwise end
  // the test here, before the alert can be checked.
  await page.evaluate(async () => {
    const { ghostPages } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    await ghostPages.startAgain('_root__broken').catch(() => {})
  })
  const failure = page.getByRole('alert').filter({ hasText: '“Broken” has stopped working' })
  await failure.getByRole('button', { name: 'Start again' }).waitFor()
  await shoot(app, 'failed')

  await page.evaluate(() => (location.hash = '#/plugins/_root__board'))
  await page.getByRole('main').frameLocator('iframe').getByRole('heading', { name: 'The board' }).waitFor()
  const board = page.getByRole('main').frameLocator('iframe').locator('html')
  // `b.html` sets no style of its own, so a value for this property must have been put on the page
  // by the app.
  await until('the colours', () => board.evaluate(({ style }) => style.getPropertyValue('--marnu-text') !== ''))
})

test('a card stands below its call, and its button speaks in the plug-in’s name', async () => {
  const home = freshHome()
  const key = await installGhost(home, { id: 'notes', name: 'Notes', card: {} }, { 'main.js': '' })
  const { app, model } = await open(home, [
    { toolResult: /./, answer: { text: 'There it is.' } },
    { user: 'Tell me more', answer: { text: 'More of it.' } },
    bash('look', 'echo here'),
  ])
  const { page } = app
  const file = await givePicture(app, key)
  await say(page, 'look')
  await page.getByText('There it is.').waitFor({ timeout: 60_000 })
  await idle(page)
  // The card's key needs both ids: the session is the last part of the hash, and the call is read
  // from the stored `tool_use` message.
  const [sessionId, toolUseId] = await page.evaluate(async () => {
    const id = location.hash.split('/').at(-1) ?? ''
    const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const { messages } = await localDb.messages.list(id, { limit: 50 })
    return [id, messages.find(({ role }) => role === 'tool_use')?.toolUseId]
  })
  // The card has no script. What its button does is described by data attributes alone, and the
  // tall empty block is there to outgrow the stored height.
  const html = `<style>p { color: rgb(1, 2, 3) }</style><p>Three notes</p><img src="marnu-media://blobs/${file}" alt="sketch" />
    <div style="height: 120px"></div><button data-ghost-action="more" data-ghost-prompt="Tell me more">More</button>`
  // `call_id` joins session and call with a colon, which is how the card finds its place. The
  // height is stored as 60, less than the content needs.
  write(
    home,
    `INSERT INTO ghost_cards (call_id, ghost_id, session_id, html, height, v, updated_at) VALUES (?, ?, ?, ?, 60, 1, 1)`,
    [`${sessionId}:${toolUseId}`, key, sessionId, html],
  )
  await page.reload()
  const card = page.getByRole('log').getByRole('region', { name: 'Card of Notes' })
  const content = card.frameLocator('iframe')
  await content.getByText('Three notes').waitFor()
  await until('the picture', () =>
    content.getByRole('img').evaluate((image: HTMLImageElement) => image.naturalWidth === 120),
  )
  // The spacer and the picture alone take 120 + 80 = 200 pixels, and the text and the button bring
  // it above 230. The stored 60 would fail, so the frame must follow its content.
  await until('its whole height', async () => ((await card.locator('iframe').boundingBox())?.height ?? 0) > 230)
  await shoot(app, 'card')
  await content.getByRole('button', { name: 'More' }).click()
  await page.getByText('More of it.').waitFor({ timeout: 60_000 })
  // Over the card, and over what its button says.
  await page.getByText('From a plug-in: Notes').nth(1).waitFor()
  await shoot(app, 'card pressed')
  // The model learns of it too: its last request carries the Chinese words for "by a plug-in", not
  // just the prompt of the button.
  expect(JSON.stringify(model.requests.at(-1))).toContain('由插件')
})
