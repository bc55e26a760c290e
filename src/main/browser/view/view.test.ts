/*
 * Plays the user on a real browser: a small local site serves the pages, the engine shows them,
 * and a WebSocket per window carries clicks, keys and answers in, news and pictures out. Pages
 * report what reached them by changing their title, which comes back as a `page` event in
 * `events`; there the tests poll for it, since nothing sent over a socket is acknowledged. Engine,
 * browser profile, downloads folder and `events` are shared by the whole run, so tests use tab ids
 * of their own. The first test counts opened tabs from zero, so no test that opens any may come
 * before it.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import type { ViewInput, ViewNews } from '@marnu/maker-shared/webBrowserView'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { browserProgram } from '../../../shell/findBrowser'
import { createPageEngine } from '../engine'
import type { EngineEvent } from '../engine/protocol'
import { heldBackTexts } from '../guard'
import { buildPageScripts } from './pageScripts.testing'

// People's half of the engine, on the real browser.

const home = fs.mkdtempSync(path.join(os.tmpdir(), 'view-'))
/**
 * In the order of their coming, and never emptied: `findLast` finds the present state of a tab,
 * while a count includes what earlier tests have caused.
 */
const events: EngineEvent[] = []
/**
 * Fixed places let a test click by height alone. `place(40)` covers 40 to 70, so `click(50)`, at x
 * 20, lands in it whatever fonts the machine has.
 */
const place = (y: number) => `style="position:absolute;left:0;top:${y}px;width:200px;height:30px"`
/**
 * Moving an element here means changing the heights in the tests that click on it.
 */
const PAGES: Readonly<Record<string, string>> = {
  '/': `<title>Start</title><body style="margin:0">
    <select ${place(0)} onchange="document.title = 'chose ' + value"><option>one<option>two</select>
    <input ${place(40)} oninput="document.title = 'typed ' + value">
    <button ${place(80)} onclick="document.title = 'answered ' + prompt('Name?')">ask</button>
    <a ${place(120)} href="/other" target="_blank" rel="noopener">other</a>
    <p ${place(160)}>Some words, and more <b>wor</b>ds</p>
    <a ${place(200)} href="/other">leave</a>`,
  '/other': '<title>Other</title><link rel="icon" href="/icon.svg">',
  '/icon.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16"><rect width="9" height="9"/></svg>',
  '/files': `<title>Files</title><body style="margin:0"><input type="file" multiple ${place(0)} onchange="tell(files)">
    <input type="file" webkitdirectory ${place(100)} onchange="tell(files)">
    <div ${place(40)} ondragover="event.preventDefault()" ondrop="event.preventDefault(); tell(event.dataTransfer.files)"></div>
    <script>const tell = async (files) => {
      document.title = (await Promise.all([...files].map(async (one) => one.name + '=' + (await one.text())))).join()
    }</script>`,
  '/room': `<script>const tell = () => { document.title = innerWidth + ' wide' }
    onresize = tell
    tell()</script>`,
  '/many': `<title>Many</title><button ${place(0)} onclick="for (const link of document.links) link.click()">Get</button>
    ${[1, 2, 3].map((number) => `<a download="${number}.exe" href="/other?${number}"></a>`).join('')}`,
  '/look': `<script>const dark = matchMedia('(prefers-color-scheme: dark)')
    const tell = () => { document.title = dark.matches ? 'dark' : 'light' }
    dark.onchange = tell
    tell()</script>`,
}
/**
 * What a browser sends for the right name and password. The server compares with it, and the
 * members' test later searches an agent's snapshot for its encoded part.
 */
const KNOWN = `Basic ${Buffer.from('ada:lovelace').toString('base64')}`
const site = http.createServer(({ url = '', headers }, response) => {
  response.setHeader('content-type', url.endsWith('.svg') ? 'image/svg+xml' : 'text/html')
  // By prefix, so that `/members/more` asks for a login too.
  if (url.startsWith('/members')) {
    // Name and password come with the request or not at all; the server keeps no session. A 401
    // with this header makes the browser ask, and its body is what somebody sees who gives no
    // answer.
    const isKnown = headers.authorization === KNOWN
    if (!isKnown) response.writeHead(401, { 'www-authenticate': 'Basic realm="Members"' })
    // The page repeats the header and the password on purpose: a snapshot of it would give both
    // away if nothing held them back.
    return void response.end(
      isKnown ? `<title>Members</title>You are ${headers.authorization}, lovelace` : '<title>Strangers</title>',
    )
  }
  // The query is cut off first: `/other?2` serves `/other`, and `/?action=email` the start page.
  response.end(PAGES[url.split('?')[0] ?? ''])
})
/**
 * Known once the server listens, so it can be used within tests but not while the file loads.
 */
let address = ''
let engine: ReturnType<typeof createPageEngine>

beforeAll(async () => {
  // Port 0 lets the system pick a free one, which is read back on the next line.
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  engine = createPageEngine({
    ...{ program: await browserProgram(process.env), profileDir: path.join(home, 'profile') },
    downloadsDir: path.join(home, 'Downloads'),
    artifactsDir: path.join(home, 'files'),
    texts: heldBackTexts((key) => key),
    scripts: await buildPageScripts(),
    tell: (event) => events.push(event),
  })
})
afterAll(async () => {
  // The browser has its profile below `home`, so it ends before the folder is deleted. The retries
  // are for files that are still held for a moment.
  await engine.end()
  site.close()
  fs.rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
})

/**
 * Opens one more window on a tab. Calling it twice for the same tab gives two viewers of one page,
 * each with its own `news`.
 */
async function look(tabId: string) {
  const { port, path: place } = await (engine.viewPort as () => Promise<{ port: number; path: string }>)()
  const socket = new WebSocket(`ws://127.0.0.1:${port}${place}?tab=${tabId}`)
  const news: ViewNews[] = []
  let picture: Buffer | undefined
  // Listens before the socket is open, because a new viewer is at once sent the state so far, and
  // that would otherwise be missed. Binary messages are pictures, the others JSON.
  socket.on('message', (data, isBinary) => {
    if (isBinary) picture = data as Buffer
    else news.push(JSON.parse(String(data)))
  })
  await new Promise((resolve) => socket.once('open', resolve))
  const say = (input: ViewInput) => socket.send(JSON.stringify(input))
  say({ type: 'size', width: 400, height: 300, density: 2, zoom: 1 })
  const click = (y: number) => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      say({ type: 'mouse', event: { type, x: 20, y, button: 'left', clickCount: 1 } })
    }
  }
  // Looks at the latest news of a type, which may be an old one. Who expects the same value twice
  // has to wait for a different one in between, or the second check passes on the first answer.
  const heard = <Type extends ViewNews['type']>(type: Type) =>
    expect.poll(() => news.findLast((one) => one.type === type), { timeout: 15_000 })
  return { say, click, heard, news, picture: () => picture, leave: () => socket.close() }
}

const title = (tabId: string) =>
  expect.poll(
    () => {
      const facts = events.findLast((event) => event.event === 'page' && event.tabId === tabId)
      return facts?.event === 'page' ? facts.title : undefined
    },
    { timeout: 15_000 },
  )
const ask = (call: 'show' | 'renew' | 'dress' | 'giveFiles', tab: object) =>
  (engine[call] as (tab: object) => Promise<void>)(tab)

test('people use a page as in any browser', async () => {
  await ask('show', { tabId: 'a', url: address })
  await title('a').toBe('Start')
  // This window is 400 points wide at a density of 2, so its picture must have 800 pixels. A PNG
  // holds its width in the four bytes from offset 16, the highest first.
  const { say, click, heard, news, picture } = await look('a')
  await heard('course').toMatchObject({ isLoading: false, canGoBack: false })
  // Sharp to the point: twice as many as the page has, and none that a picture format has made up.
  await expect.poll(() => picture()?.readUInt32BE(16), { timeout: 15_000 }).toBe(800)

  click(10)
  await heard('choice').toMatchObject({ kind: 'list', chosen: 0, choices: [{ label: 'one' }, { label: 'two' }] })
  const choice = news.findLast((one) => one.type === 'choice')
  // Choices are given by index from 0, so `[1]` is "two". The id has to be that of the question
  // just heard.
  say({ type: 'choose', id: choice?.type === 'choice' ? choice.id : 0, value: [1] })
  await title('a').toBe('chose two')

  click(50)
  // The text of the input method stands in the field only until `text` replaces it: the title must
  // end up without the composed characters. Start and end of 2 put the caret behind both of them.
  say({ type: 'compose', text: 'にほ', start: 2, end: 2 })
  say({ type: 'text', text: '日本' })
  await title('a').toBe('typed 日本')
  say({ type: 'edit', command: 'selectAll' })
  say({ type: 'edit', command: 'copy' })
  await heard('copied').toMatchObject({ text: '日本' })

  click(90)
  await heard('dialog').toMatchObject({ dialog: { kind: 'prompt', message: 'Name?' } })
  say({ type: 'dialog', isAccepted: true, text: 'Ada' })
  await title('a').toBe('answered Ada')

  // The second match runs across a `<b>` within the word, so a search through single text nodes
  // would count 1.
  say({ type: 'find', query: 'words', step: 0 })
  await heard('found').toMatchObject({ count: 2, index: 0 })

  click(130)
  await heard('lead').toBeDefined()
  const opened = events.find((event) => event.event === 'opened')
  expect(opened).toMatchObject({ openerId: 'a', isByPeople: true })
  await title(opened?.tabId ?? '').toBe('Other')

  // Behind the page, and all the same beside it.
  for (const type of ['mousePressed', 'mouseReleased']) {
    say({ type: 'mouse', event: { type, x: 20, y: 210, button: 'middle', clickCount: 1 } })
  }
  // The tab from the `_blank` link and this one make two, counted over the whole run.
  await expect.poll(() => events.filter(({ event }) => event === 'opened').length, { timeout: 15_000 }).toBe(2)
  expect(events.findLast(({ event }) => event === 'opened')).toMatchObject({ openerId: 'a' })
  // Still the one from the first link: a middle click sets `opensBehind`, and the window isn't led
  // to the new tab.
  expect(news.filter(({ type }) => type === 'lead')).toHaveLength(1)
})

test('what a click brings is shown in the window in which somebody has clicked, and there alone', async () => {
  await ask('show', { tabId: 'shared', url: address })
  await title('shared').toBe('Start')
  const [one, other] = [await look('shared'), await look('shared')]
  const menu = (y: number) => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      one.say({ type: 'mouse', event: { type, x: 20, y, button: 'right', clickCount: 1 } })
    }
  }
  menu(130)
  await one.heard('menu').toMatchObject({ link: `${address}other` })
  // A search counts as doing something, so from here on the second window is the one that gets
  // answers.
  other.say({ type: 'find', query: 'words', step: 0 })
  await other.heard('found').toMatchObject({ count: 2 })
  const personal = ({ news }: typeof one) => news.map(({ type }) => type).filter((type) => /menu|found/.test(type))
  expect([personal(one), personal(other)]).toEqual([['menu'], ['found']])
})

test('a page fits the window in which it is used, and the one that stays', async () => {
  await ask('show', { tabId: 'room', url: `${address}room` })
  const [first, second] = [await look('room'), await look('room')]
  // Reporting a size doesn't make a window the used one, yet the page takes the size that came
  // last. After that a click from the other window is enough to bring back 400, without a new
  // report.
  second.say({ type: 'size', width: 250, height: 300, density: 1, zoom: 1 })
  await title('room').toBe('250 wide')
  first.click(20)
  await title('room').toBe('400 wide')
  second.click(20)
  await title('room').toBe('250 wide')
  // With its user gone, the page falls back to the size that the remaining window reported
  // earlier.
  second.leave()
  await title('room').toBe('400 wide')
})

test('the icon of a site comes as a picture of its own, for which no window asks the site', async () => {
  await ask('show', { tabId: 'icon', url: `${address}other` })
  const icon = () => {
    const facts = events.findLast((event) => event.event === 'page' && event.tabId === 'icon')
    return facts?.event === 'page' ? facts.favicon : undefined
  }
  // The site has an SVG, so a PNG shows that it was drawn anew. Asking for 100 characters or more
  // keeps an empty result from passing.
  await expect.poll(icon, { timeout: 15_000 }).toMatch(/^data:image\/png;base64,.{100,}/)
})

test('a bound page leads nowhere else', async () => {
  await ask('renew', { tabId: 'bound', url: `${address}?action=email`, isBound: true })
  await title('bound').toBe('Start')
  const { click, say } = await look('bound')
  // Earlier tests have opened tabs as well, so what counts is that the number doesn't grow.
  const count = events.filter(({ event }) => event === 'opened').length
  click(210)
  click(130)
  // The field exists on the start page alone. Typing into it after both links were clicked shows
  // that neither has led away.
  click(50)
  say({ type: 'text', text: 'still here' })
  await title('bound').toBe('typed still here')
  expect(events.filter(({ event }) => event === 'opened')).toHaveLength(count)
})

test('who opens a page for members is asked in the panel, and no agent learns what was typed', async () => {
  const run = engine.run as (what: object) => Promise<Record<string, unknown>>
  const act = (action: string) => run({ tabId: 'members', action, fields: {} })
  const open = engine.open as (tab: object) => Promise<object>
  // An agent waits for nobody.
  expect(await open({ tabId: 'members', url: `${address}members`, sessionId: 's' })).toMatchObject({ title: '' })
  expect(await act('secretFields')).toMatchObject({ url: `${address}members`, password: true })
  await expect(act('snapshot')).rejects.toThrow('request_input_handoff')

  const { say, heard, news } = await look('members')
  // Waits for a question in the expected state and returns its id. A wrong password brings a new
  // question with `isWrong` set, so the id is read again for each answer.
  const asked = async (isWrong: boolean) => {
    await heard('login').toMatchObject({ login: { site: address.slice(0, -1), isWrong } })
    const last = news.findLast((one) => one.type === 'login')
    return (last?.type === 'login' && last.login?.id) || ''
  }
  say({ type: 'login', id: await asked(false), typed: { name: 'ada', password: 'byron' } })
  say({ type: 'login', id: await asked(true), typed: { name: 'ada', password: 'lovelace' } })
  await title('members').toBe('Members')
  await heard('login').toMatchObject({ login: null })
  const page = JSON.stringify(await act('snapshot'))
  expect(page).toContain('You are')
  expect(page).not.toMatch(new RegExp(`lovelace|${KNOWN.slice(6)}`))
})

test('who stays a stranger sees what the site has for those, and a page that is stopped asks no more', async () => {
  const members = `http://localhost:${new URL(address).port}/members`
  const move = engine.move as (where: object) => Promise<void>
  await ask('show', { tabId: 'stranger', url: members })
  const { say, heard, news } = await look('stranger')
  await heard('login').toMatchObject({ login: { isWrong: false } })
  const asked = news.findLast((one) => one.type === 'login')
  // `null` declines the login, and the browser then shows the body of the 401.
  say({ type: 'login', id: (asked?.type === 'login' && asked.login?.id) || '', typed: null })
  await title('stranger').toBe('Strangers')
  ;(engine.go as (to: object) => void)({ tabId: 'stranger', url: `${members}/more` })
  await heard('login').toMatchObject({ login: { url: `${members}/more` } })
  await move({ tabId: 'stranger', step: 'stop' })
  await heard('login').toMatchObject({ login: null })
})

test('files come to a field and to a place of the page, chosen or dropped, and nothing else takes them', async () => {
  const paths = ['a b.txt', 'c.txt'].map((name) => path.join(home, name))
  // Each file holds the first letter of its name, so "a b.txt" must arrive as `a b.txt=a`. That
  // proves both name and content.
  for (const file of paths) fs.writeFileSync(file, path.basename(file)[0] ?? '')
  await ask('show', { tabId: 'files', url: `${address}files` })
  const { say, click } = await look('files')
  const drop = (y: number, dropped: readonly string[]) => {
    for (const step of ['dragEnter', 'dragOver', 'drop'] as const) {
      // The paths come with the drop itself; the steps before it tell just how many files there
      // are.
      const known = step === 'drop' ? dropped : []
      say({ type: 'files', step, x: 20, y, modifiers: 0, count: dropped.length, paths: known })
    }
  }
  await title('files').toBe('Files')
  click(10)
  await expect
    .poll(() => events.findLast(({ event }) => event === 'files-wanted'), { timeout: 15_000 })
    .toMatchObject({ tabId: 'files', kind: 'files' })
  await ask('giveFiles', { tabId: 'files', paths })
  await title('files').toBe('a b.txt=a,c.txt=c')
  drop(10, paths.slice(1))
  await title('files').toBe('c.txt=c')
  drop(50, paths)
  await title('files').toBe('a b.txt=a,c.txt=c')
  click(110)
  await expect
    .poll(() => events.findLast(({ event }) => event === 'files-wanted'), { timeout: 15_000 })
    .toMatchObject({ kind: 'folder' })
  fs.mkdirSync(path.join(home, 'folder'))
  fs.writeFileSync(path.join(home, 'folder/d.txt'), 'd')
  await ask('giveFiles', { tabId: 'files', paths: [path.join(home, 'folder')] })
  await title('files').toBe('d.txt=d')
  // Nothing stands at 200, and the page doesn't accept drops there. As there is no event to wait
  // for, the test gives a wrong one half a second to show.
  drop(200, paths.slice(1))
  await new Promise((resolve) => setTimeout(resolve, 500))
  await title('files').toBe('d.txt=d')
})

test('a click brings one file, and more only to who wants them', async () => {
  await ask('show', { tabId: 'many', url: `${address}many` })
  const { say, click, heard } = await look('many')
  const saved = () => fs.readdirSync(path.join(home, 'Downloads')).filter((name) => name.endsWith('.exe'))
  await title('many').toBe('Many')
  click(10)
  await heard('further-files').toMatchObject({ count: 2 })
  say({ type: 'further-files', isWanted: false })
  await heard('further-files').toMatchObject({ count: 0 })
  await expect.poll(saved).toHaveLength(1)
  click(10)
  await heard('further-files').toMatchObject({ count: 2 })
  // One file from the first click and at most one from this one, while the other two wait for an
  // answer.
  expect(saved().length).toBeLessThan(3)
  say({ type: 'further-files', isWanted: true })
  // One from before and three now. The second click brings the same names again, so four files
  // also means that the earlier one wasn't overwritten.
  await expect.poll(saved, { timeout: 15_000 }).toHaveLength(4)
})

test('sites are dark with the app, also when it changes', async () => {
  await ask('dress', { isDark: true })
  await ask('show', { tabId: 'look', url: `${address}look` })
  await title('look').toBe('dark')
  // The page isn't loaded again: its title changes through the listener on the media query.
  await ask('dress', { isDark: false })
  await title('look').toBe('light')
})
