/*
 * Drives the page engine with a real browser against a small local web server, and checks what an
 * agent can do and what is kept from it. One engine, one server and one browser profile serve the
 * whole run, while each test starts with a tab id of its own. The helpers act on whatever tabId
 * holds at the time of the call, so a test moves to another tab by assigning it. A person is
 * played by a WebSocket to the engine's view port, apart from the agent's calls. The server keeps
 * the last form it was sent, and the engine's events gather in one list.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import WebSocket from 'ws'
import { browserProgram } from '../../../shell/findBrowser'
import { heldBackTexts } from '../guard'
import { buildPageScripts } from '../view/pageScripts.testing'
import { createPageEngine } from '.'
import type { PageActionName } from './pageActions'
import type { EngineEvent, PageFields } from './protocol'

/**
 * The photo field counts its change events in window.changes, so that a test can tell one upload
 * from two.
 */
const FORM = `<!doctype html><title>Sign up</title>
<form action="/sent" method="post" enctype="multipart/form-data">
  <label>Name <input name="name"></label>
  <label>Born <input type="date" name="born"></label>
  <label>About <textarea name="about"></textarea></label>
  <label>Country <select name="country"><option value="">-<option value="at">Austria<option value="jp">Japan</select></label>
  <label>News <input type="checkbox" name="news"></label>
  <label>Red <input type="radio" name="colour" value="red"></label>
  <label>Blue <input type="radio" name="colour" value="blue"></label>
  <label>Photo <input type="file" name="photo" onchange="window.changes = (window.changes ?? 0) + 1"></label>
  <button>Send</button>
</form>`

/**
 * Pages by path. Several report on themselves: /login logs what is typed into its password field,
 * /telling shows the look of its field as its title, and some define typed() so that a script can
 * ask for the value of a field.
 */
const PAGES: Readonly<Record<string, string>> = {
  '/form': FORM,
  '/login': `<title>Login</title><form action="/sent" method="post"><label>User <input name="user"></label>
    <label>Password <input type="password" name="pw" oninput="console.log('typed ' + this.value)"></label>
    <label>Code <input autocomplete="one-time-code" name="code"></label><button>Go</button></form>`,
  '/talk': `<title>Talk</title><button onclick="document.title = confirm('Sure?') ? 'yes' : 'no'">Ask</button>
    <button onclick="document.title = prompt('Who?', 'you')">Name</button>`,
  '/hang': '<title>Hang</title><button onclick="while (true) {}">Hang</button>',
  '/links': `<title>Links</title><a href="/form">To the form</a> <a href="http://169.254.169.254/">Away</a> <a href="/hop">Hop</a>
    <a href="/file" download="report.txt">Report</a><a href="/form" target="_blank">New</a>
    <iframe src="/talk" title="Inner"></iframe>`,
  '/filled': `<title>Filled</title><input autocomplete="one-time-code" aria-label="Code"><input aria-label="Note">
    <script>document.querySelector('input').value = '493817'</script>`,
  '/busy': '<script>setTimeout(() => { while (true) {} }, 500)</script>',
  '/unsaved': `<title>Unsaved</title><input aria-label="Text"><a href="/form">Away</a>
    <script>onbeforeunload = (event) => event.preventDefault()</script>`,
  '/shown-password': `<title>Shown</title><input name="password"><script>typed = () => document.querySelector('input').value</script>`,
  '/dotted': `<title>Dotted</title><input style="-webkit-text-security: disc"><script>typed = () => document.querySelector('input').value</script>`,
  '/closed': `<title>Closed</title><div></div><script>const root = document.querySelector('div').attachShadow({ mode: 'closed' })
    root.innerHTML = '<input type="password">'; typed = () => root.firstChild.value</script>`,
  '/telling': `<input autocomplete="one-time-code"><script>setInterval(() => {
    document.title = getComputedStyle(document.querySelector('input')).webkitTextSecurity }, 50)</script>`,
  '/flood': `<title>Flood</title><button onclick="for (let i = 0; i < 20; i++) window.open('/form')">Win</button>`,
  '/long': `<title>Long</title>${'<p><a href="/form">a link</a></p>'.repeat(150)}`,
}

let url = ''
/**
 * Body of the latest request to /sent, as text. It shows what a form really delivered, whatever
 * the agent is told.
 */
let sent = ''
/**
 * Events of all tabs, never emptied between tests. Whoever looks here must therefore filter by tab
 * or opener, or take the latest.
 */
const events: EngineEvent[] = []
const folder = mkdtempSync(path.join(os.tmpdir(), 'engine-'))
const server = http.createServer(async (request, response) => {
  const { pathname } = new URL(request.url ?? '/', 'http://site')
  // The link itself points to this server; just the redirect leads to an address where pages may
  // not go.
  if (pathname === '/hop') return void response.writeHead(302, { location: 'http://169.254.169.254/' }).end()
  if (pathname === '/file') {
    response.writeHead(200, { 'content-disposition': 'attachment; filename="report.txt"' })
    return void response.end('the report')
  }
  if (pathname === '/data') return void response.end(JSON.stringify({ answer: 42 }))
  if (pathname === '/sent') {
    const parts: Buffer[] = []
    for await (const part of request) parts.push(part as Buffer)
    sent = Buffer.concat(parts).toString()
  }
  response.writeHead(200, { 'content-type': 'text/html' })
  if (pathname === '/beside-busy') {
    // That of another site has a process of its own.
    const other = `http://localhost:${request.socket.localPort}/busy`
    // The title gives the number of letters and not the letters, so a test can follow the typing
    // without reading the field.
    const field = `<input type="password" oninput="document.title = value.length + ' letters'">`
    return void response.end(`<title>Busy</title>${field}<iframe src="${other}"></iframe>`)
  }
  // A path without a page of its own still gets an answer, titled Thanks. That is how tests
  // recognise that /sent was reached.
  response.end(PAGES[pathname] ?? `<title>Thanks</title><h1>Thanks for ${pathname}</h1>`)
})
let engine: ReturnType<typeof createPageEngine>

beforeAll(async () => {
  // Port 0 lets the system pick a free one, so the address is known only after listening has
  // begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  engine = createPageEngine({
    program: await browserProgram(process.env),
    profileDir: path.join(folder, 'profile'),
    language: 'zh-TW',
    texts: heldBackTexts((key) => key),
    scripts: await buildPageScripts(),
    downloadsDir: path.join(folder, 'Downloads'),
    artifactsDir: path.join(folder, `process-${process.pid}`),
    tell: (event) => void events.push(event),
  })
})
afterAll(async () => {
  // Tabs are closed while the engine still runs, and the folder goes last because the browser's
  // profile lies in it. The retries give the system time to let go of its files.
  for (const tabId of opened) await engine.close({ tabId } as never)
  engine.dispose()
  server.close()
  // Connections that are kept alive would otherwise hold the server open after close().
  server.closeAllConnections()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
})

/** On a loaded machine it takes a while. */
const soon = (check: () => unknown) => vi.waitFor(check, { timeout: 15_000, interval: 100 })

/**
 * Tabs to be closed at the end. A test that gains further tabs adds them here or closes them
 * itself.
 */
const opened: string[] = []
let tabId = ''
beforeEach(() => {
  // The list only grows, so its length gives a new number each time: after tab-5 and an added
  // tab-5-other the next one is tab-7.
  tabId = `tab-${opened.length}`
  opened.push(tabId)
})
const open = (page: string) => engine.open({ tabId, url: `${url}${page}`, sessionId: 'session' } as never)
const run = (action: PageActionName, fields: PageFields = {}) =>
  engine.run({ tabId, action, fields } as never) as Promise<Record<string, unknown>>
const act = (request: PageFields) => run('act', { request })
const evaluate = async (fn: string) => (await act({ kind: 'evaluate', fn })).result
const read = async (fields: PageFields = {}) => String((await run('snapshot', fields)).snapshot)
async function refOf(what: string) {
  // The text is used as a pattern, and the dot doesn't cross line ends, so the ref must stand on
  // the same line as the name. Each call takes a new snapshot.
  const ref = new RegExp(`${what}.*?\\[ref=(\\w+)\\]`).exec(await read())?.[1]
  if (!ref) throw new Error(`no ${what}: ${await read()}`)
  return ref
}

test('sites hear the language of the user', async () => {
  await open('/form')
  expect(await evaluate('() => navigator.languages.join()')).toBe('zh-TW,zh,en')
})

test('a form with all kinds of fields is filled in and sent', async () => {
  await open('/form')
  const photo = path.join(folder, 'photo.txt')
  writeFileSync(photo, 'a photo')
  const text = await read()
  // Looks up refs in the one snapshot taken above, so all of them have to stay valid while the
  // batch changes the form.
  const ref = (what: string) => new RegExp(`${what}.*?\\[ref=(\\w+)\\]`).exec(text)?.[1]
  const actions = [
    { kind: 'type', ref: ref('textbox "Name"'), text: 'Ada' },
    { kind: 'type', ref: ref('textbox "Born"'), text: '1815-12-10' },
    { kind: 'type', query: { label: 'About' }, text: 'Two\nlines', slowly: true },
    { kind: 'select', ref: ref('combobox "Country"'), values: ['Japan'] },
    { kind: 'click', ref: ref('checkbox "News"') },
    { kind: 'click', query: { role: 'radio', name: 'Blue' } },
    { kind: 'upload', ref: ref('button "Photo"'), paths: [photo] },
    { kind: 'evaluate', fn: 'window.changes' },
    { kind: 'click', ref: ref('button "Send"') },
  ]
  // Country is chosen by its visible label, Japan, whereas the form sends its value, jp.
  const { results } = await act({ kind: 'batch', actions })
  // Only evaluate carries a result, and its 1 means that the upload set off exactly one change
  // event.
  expect(results).toEqual(actions.map(({ kind }) => ({ ok: true, ...(kind === 'evaluate' && { result: 1 }) })))
  // Browsers send line breaks in a textarea as \r\n, which is why the typed "Two\nlines" arrives
  // in another form.
  for (const value of ['Ada', '1815-12-10', 'Two\r\nlines', 'jp', 'blue', 'a photo']) expect(sent).toContain(value)
  // The next look sees where the last click has led.
  expect(await read()).toContain('Thanks for /sent')
})

test('a failed deed ends a batch unless it is told to go on, and says what to do', async () => {
  await open('/links')
  const actions = [
    { kind: 'click', selector: 'a' },
    { kind: 'hover', selector: '#nothing', timeoutMs: 500 },
    { kind: 'click', ref: 'e999' },
    { kind: 'fly' },
    { kind: 'hover', selector: 'a[href="/form"] >> nth=0' },
  ]
  // With stopOnError off there is one result for each of the five actions, and the last succeeds
  // after four failures. The "a" in the first message matches the five links of the page itself;
  // those in a frame would not count.
  const { results } = (await act({ kind: 'batch', actions, stopOnError: false })) as { results: { error?: string }[] }
  expect(results.map(({ error }) => error?.slice(0, 50))).toEqual(
    [
      'Selector "a" matched 5 elements. Run a new snapshot',
      'Element "#nothing" not found or not visible. Run a',
      'unknown or stale snapshot ref: e999; take a new sn',
      expect.stringContaining('unknown act kind: fly'),
      undefined,
    ].map((text) => (typeof text === 'string' ? text.slice(0, 50) : text)),
  )
  // By default the same batch ends at its first failure, leaving one result out of five.
  expect(((await act({ kind: 'batch', actions })) as { results: unknown[] }).results).toHaveLength(1)
  const deep = (levels: number): PageFields => ({ kind: 'batch', actions: levels ? [deep(levels - 1)] : actions })
  // 101 actions are one too many. The whole call is rejected here, instead of a result with an
  // error for each action.
  await expect(act({ ...deep(0), actions: Array(101).fill(actions[4]) })).rejects.toThrow(
    'Batch exceeds maximum of 100',
  )
})

test('names lead nowhere once the page has changed', async () => {
  await open('/links')
  const ref = await refOf('link "To the form"')
  // This click leads to /form, so the ref belongs to a page that is gone. Using it again must fail
  // and not hit some element of the new page.
  await act({ kind: 'click', ref })
  await expect(act({ kind: 'click', ref })).rejects.toThrow(`unknown or stale snapshot ref: ${ref}`)
})

// One link names the forbidden address outright, the other reaches it by a redirect from an
// allowed one. Checking the address of the link alone would miss the second.
test.each([['link "Away"'], ['link "Hop"']])('no click leads where pages may not go: %s', async (link) => {
  await open('/links')
  await expect(act({ kind: 'click', ref: await refOf(link) })).rejects.toThrow('It never opens.')
  // The engine got its texts from a function that returns the key, so the page shown instead
  // contains the key and no translated sentence.
  expect(await read()).toContain('heldBack.never')
  await expect(engine.navigate({ tabId, url: `${url}/hop` } as never)).rejects.toThrow('It never opens.')
})

test('a dialog stops the deed and waits for its answer, or finds it ready', async () => {
  await open('/talk')
  const ask = await refOf('button "Ask"')
  const blocked = await act({ kind: 'click', ref: ask })
  // confirm() stops the page's script until it is answered. The click has to return all the same
  // and name the dialog, or the agent could never get to answer it.
  expect(blocked).toMatchObject({ blockedByDialog: true, browserState: { pending: [{ id: 'd1', message: 'Sure?' }] } })
  expect(await run('snapshot')).toMatchObject({ barrier: { kind: 'page-dialog' }, stats: { lines: 0 } })
  // A wrong id must not touch the dialog that is open: the next call, without an id, still finds
  // it there to accept.
  await expect(run('dialog', { accept: true, dialogId: 'd7' })).rejects.toThrow('Dialog "d7" is not pending.')
  expect(await run('dialog', { accept: true })).toMatchObject({ dialog: { closedBy: 'agent' } })
  await act({ kind: 'wait', fn: '() => document.title === "yes"' })
  // No dialog is open now, so the answer is kept ready for the next one. The prompt that follows
  // takes "Ada" without blocking the click.
  expect(await run('dialog', { accept: true, promptText: 'Ada' })).toEqual({ armed: true })
  await act({ kind: 'click', ref: await refOf('button "Name"') })
  await act({ kind: 'wait', fn: '() => document.title === "Ada"' })
})

test('a page that hangs costs only the call that it keeps waiting', async () => {
  await open('/hang')
  // The loop never ends by itself. That 1 + 1 works right afterwards shows that the script was
  // stopped, and not merely given up on.
  await expect(act({ kind: 'evaluate', fn: '() => { while (true) {} }', timeoutMs: 300 })).rejects.toThrow('300ms')
  expect(await evaluate('1 + 1')).toBe(2)
  // The click is under way but not awaited yet, so that the second tab can be opened and read
  // while the first one hangs.
  const hanging = expect(
    act({ kind: 'click', ref: await refOf('button "Hang"'), timeoutMs: 1000 }).then(() =>
      run('snapshot', { timeoutMs: 1000 }),
    ),
  ).rejects.toThrow('does not answer')
  const [first, second] = [tabId, `${tabId}-other`]
  opened.push(second)
  tabId = second
  await open('/form')
  expect(await read()).toContain('Country')
  await hanging
  tabId = first
  // A page stuck in its loop can still be left: navigating brings the tab back into use.
  expect(await engine.navigate({ tabId, url: `${url}/form` } as never)).toMatchObject({ title: 'Sign up' })
})

test('a password that is sent off at once stays hidden on the next page', async () => {
  await open('/login')
  await act({ kind: 'click', query: { label: 'Password' } })
  const person = await personAt(tabId)
  // Each letter is a message of its own, and Enter follows without a pause. The form is thus sent
  // while the engine may still be busy with the typing.
  for (const letter of 'hunter5secret') person.type(letter)
  const enter = { type: 'keyDown', key: 'Enter', code: 'Enter', text: '\r', windowsVirtualKeyCode: 13 }
  person.say({ type: 'key', event: enter })
  await soon(async () => expect(await evaluate('document.title')).toBe('Thanks'))
  // The new page has no password field to go by, so the text must be recognised by its value, even
  // inside a longer string.
  expect(await evaluate('"your hunter5secret"')).toBe('your [hidden]')
  person.leave()
})

test('what a person types in secret reaches no agent', async () => {
  await open('/login')
  // The person's way in: the view port gives a port and a path, and the query names the tab.
  const { port, path: place } = (await engine.viewPort(undefined as never)) as { port: number; path: string }
  const person = new WebSocket(`ws://127.0.0.1:${port}${place}?tab=${tabId}`)
  // Nothing is sent before the first message has come, as the connection is not open until then.
  await new Promise((resolve) => person.once('message', resolve))
  const type = (text: string) => person.send(JSON.stringify({ type: 'text', text }))
  await act({ kind: 'type', query: { label: 'User' }, text: 'ada' })
  await act({ kind: 'click', query: { label: 'Code' } })
  type('1')
  const hidden = async () => (await read()).match(/\[hidden\]/g)?.length
  await soon(async () => expect(await hidden()).toBe(2))
  await act({ kind: 'click', query: { label: 'Password' } })
  type('hunter2secret')
  await soon(async () => expect(await hidden()).toBe(3))
  expect(await read()).not.toContain('hunter2')
  expect(JSON.stringify(await run('snapshot', { snapshotFormat: 'aria' }))).not.toMatch(/hunter2|"1"/)
  // Reads the field directly. It is tried alone in the table below and once more inside a batch.
  const script = { kind: 'evaluate', fn: 'document.forms[0].pw.value' }
  // Each of these could give the password away, even without returning it. A wait that ends or a
  // selector that matches tells whether the first letter is right, and /login writes what is typed
  // to the console.
  for (const [action, fields] of [
    ['act', { request: script }],
    ['act', { request: { kind: 'wait', fn: '() => document.forms[0].pw.value > "h"' } }],
    ['act', { request: { kind: 'hover', selector: 'input[value^="h"]' } }],
    ['console', {}],
    ['requests', {}],
    ['storage', {}],
    ['pdf', {}],
  ] as const) {
    await expect(run(action, fields), action).rejects.toThrow('The owner just entered a password')
  }
  // A batch is not rejected as a whole; the refusal stands in the result of its action.
  expect(JSON.stringify(await act({ kind: 'batch', actions: [script] }))).toContain('The owner just entered')
  await act({ kind: 'click', query: { role: 'button', name: 'Go' } })
  // Hiding concerns what the agent gets to see. The site itself must receive the real password.
  expect(sent).toContain('hunter2secret')
  expect(await evaluate('document.title')).toBe('Thanks')
  expect(await evaluate('"your hunter2secret"')).toBe('your [hidden]')
  expect(await engine.hide({ url: '/?pw=hunter2secret' } as never)).toEqual({ url: '/?pw=[hidden]' })
  // The page logged the password while it was being typed. The console may be read again on the
  // new page, but the text must stay out of it.
  expect(JSON.stringify(await run('console'))).not.toContain('hunter2')
  person.close()
})

test('what a person was asked to type is secret in any field, until the page is left', async () => {
  await open('/login')
  expect(await run('secretFields')).toMatchObject({ password: true, code: true })
  // From here on, what the person types counts as secret in any field, which the plain User field
  // below puts to the test.
  await run('secretFields', { handOver: true })
  await act({ kind: 'click', query: { label: 'User' } })
  const { port, path: place } = (await engine.viewPort(undefined as never)) as { port: number; path: string }
  const person = new WebSocket(`ws://127.0.0.1:${port}${place}?tab=${tabId}`)
  await new Promise((resolve) => person.once('message', resolve))
  person.send(JSON.stringify({ type: 'text', text: 'my first pet' }))
  await soon(async () => expect(await read()).toContain('[hidden]'))
  expect(await read()).not.toContain('pet')
  await expect(evaluate('document.forms[0].user.value')).rejects.toThrow('The owner just entered')
  // Leaving the page ends this: scripts run again in the same tab, and no secret fields are
  // reported.
  await engine.navigate({ tabId, url: `${url}/form` } as never)
  expect(await run('secretFields')).toMatchObject({ password: false, code: false })
  expect(await evaluate('document.title')).toBe('Sign up')
  person.close()
})

// In each case something other than a visible type="password" must give the field away: its name,
// its style, or a component whose closed root hides it from document.querySelector.
test.each([
  ['shown', '/shown-password'],
  ['dotted by its looks', '/dotted'],
  ['in a closed component', '/closed'],
])('a password is secret also when its field is %s', async (_, page) => {
  await open(page)
  // The field gets the focus by the Tab key, since a selector can't reach into a closed root.
  await act({ kind: 'press', selector: 'body', key: 'Tab' })
  const person = await personAt(tabId)
  person.type('hunter4secret')
  await soon(() => expect(run('requests')).rejects.toThrow('The owner just entered'))
  // btoa would return the password in another spelling, where replacing the known text finds
  // nothing. The script therefore has to be refused, not just its result cleaned up.
  await expect(evaluate('btoa(typed())')).rejects.toThrow('The owner just entered')
  expect(await read()).not.toContain('hunter4')
  person.leave()
})

test('a code is no more than dots while somebody comments on its page', async () => {
  await open('/telling')
  // The page copies the computed look of its field into its title every 50 ms, so the latest page
  // event of this tab tells whether the field is dotted.
  const title = () => events.findLast((event) => event.event === 'page' && event.tabId === tabId)
  const person = await personAt(tabId)
  for (const [step, look] of [
    ['start', 'disc'],
    ['end', 'none'],
  ]) {
    // Starting a comment must turn the dots on, and ending it must turn them off again.
    person.say({ type: 'comment', step: { do: step, markerNumber: 1, validMarkerNumbers: [] } })
    await soon(() => expect(title()).toMatchObject({ title: look }))
  }
  person.leave()
})

test('a click opens one page and no more', async () => {
  await open('/flood')
  const first = tabId
  // This one click asks for 20 windows.
  await act({ kind: 'click', query: { role: 'button' } })
  const popups = () => events.filter((event) => event.event === 'opened' && event.openerId === first)
  await soon(() => expect(popups()).toHaveLength(1))
  await open('/form')
  // Time for late windows to show up; without it the count could be right merely because it was
  // taken too early.
  await wait(500)
  expect(popups()).toHaveLength(1)
  for (const event of popups()) opened.push(event.tabId)
})

test('no script of an agent listens while a person types a password', async () => {
  await open('/login')
  // A listener placed by the agent would note each key. It has to be gone before the person's
  // first letter reaches the page.
  await evaluate('document.addEventListener("keydown", ({ key }) => { localStorage.keys += key })')
  const { port, path: place } = (await engine.viewPort(undefined as never)) as { port: number; path: string }
  const person = new WebSocket(`ws://127.0.0.1:${port}${place}?tab=${tabId}`)
  const told: string[] = []
  person.on('message', (data, isBinary) => void (isBinary || told.push(String(data))))
  await new Promise((resolve) => person.once('message', resolve))
  const key = () => person.send(JSON.stringify({ type: 'key', event: { type: 'keyDown', key: 'x', text: 'x' } }))
  await act({ kind: 'click', query: { label: 'Password' } })
  key()
  await soon(() => expect(told.at(-1)).toContain('scripted'))
  // The key was held back: the field is empty, and the listener has stored nothing.
  expect(await evaluate('[document.forms[0].pw.value, localStorage.keys]')).toEqual(['', undefined])
  // Messages from the first load also say that loading is over, so they are dropped before the
  // reload is awaited.
  told.length = 0
  person.send(JSON.stringify({ type: 'dialog', isAccepted: true }))
  // The page has loaded anew.
  await soon(() => expect(told.join()).toContain('"isLoading":false'))
  // The reload took the focus away along with the listener, so the field is clicked again before
  // typing.
  await act({ kind: 'click', query: { label: 'Password' } })
  key()
  await soon(async () => expect(await read()).toContain('[hidden]'))
  await engine.navigate({ tabId, url: `${url}/form` } as never)
  expect(await run('storage', { key: 'keys' })).toEqual({ values: {} })
  person.close()
})

/** Somebody who looks at a tab. */
async function personAt(tab: string) {
  // Plays a person at the given tab. By the time this returns, the first message has arrived and
  // typing can begin; say() sends any other message, and leave() ends the visit.
  const { port, path: place } = (await engine.viewPort(undefined as never)) as { port: number; path: string }
  const socket = new WebSocket(`ws://127.0.0.1:${port}${place}?tab=${tab}`)
  const told: string[] = []
  // Binary messages are skipped, so told holds text only and its last entry can be searched.
  socket.on('message', (data, isBinary) => void (isBinary || told.push(String(data))))
  await new Promise((resolve) => socket.once('message', resolve))
  const say = (said: object) => socket.send(JSON.stringify(said))
  return { say, told, type: (text: string) => say({ type: 'text', text }), leave: () => socket.close() }
}

test('no script listens from the page that has opened the one where a person types a password', async () => {
  await open('/form')
  const listen = `setInterval(() => { document.title = 'heard ' + (other.document.forms[0]?.pw.value ?? '') }, 50)`
  // The opener keeps a handle on the new window and reads its password field every 50 ms, from a
  // page other than the one where the person types.
  await evaluate(`() => { globalThis.other = open('/login'); ${listen} }`)
  const first = tabId
  const popup = () => events.findLast((event) => event.event === 'opened' && event.openerId === first)?.tabId
  await soon(() => expect(popup()).toBeDefined())
  tabId = popup() ?? ''
  // The new page may still be loading, so the click is repeated until the field is there.
  await soon(async () => act({ kind: 'click', query: { label: 'Password' } }))
  const person = await personAt(tabId)
  person.type('hunter3secret')
  await soon(() => expect(person.told.at(-1)).toContain('scripted'))
  // The person declines this time and types again, and now the text goes in. What counts from here
  // on is that the opener doesn't get it out.
  person.say({ type: 'dialog', isAccepted: false })
  person.type('hunter3secret')
  await soon(async () => expect(await read()).toContain('[hidden]'))
  tabId = first
  // The refusal also covers the page that opened this one, as a script there can reach the field
  // through its handle.
  await expect(evaluate('other.document.forms[0].pw.value')).rejects.toThrow('on a page that this one can reach')
  expect(JSON.stringify(await run('snapshot'))).not.toContain('hunter3')
  tabId = popup() ?? ''
  await engine.close({ tabId } as never)
  person.leave()
  tabId = first
  // With the other page closed, scripts run here again, yet the password is still replaced
  // wherever it turns up.
  expect(await evaluate('"your hunter3secret"')).toBe('your [hidden]')
})

test('a code in a field gets out neither by scripts nor by keys, nor by being dragged elsewhere', async () => {
  await open('/filled')
  // Nobody has typed here: the page's own script filled in the code. The kind of field is enough
  // for the refusal.
  await expect(evaluate('document.querySelector("input").value')).rejects.toThrow('The owner just entered')
  const press = (key: string) => act({ kind: 'press', query: { label: 'Code' }, key })
  // Selecting is allowed, and needed for what follows: without a selection there would be nothing
  // to copy, cut or drag.
  await press('Control+A')
  for (const key of ['Control+C', 'ControlOrMeta+x', 'Control+Insert', 'Shift+Delete']) {
    await expect(press(key), key).rejects.toThrow('The owner just entered')
  }
  // Dropped into Note, an ordinary field, the code would show up in the next snapshot.
  await act({ kind: 'drag', startSelector: '[aria-label=Code]', endSelector: '[aria-label=Note]' })
  expect(await read()).not.toContain('493817')
})

test('a busy frame of another site keeps nobody from typing', async () => {
  await open('/beside-busy')
  const person = await personAt(tabId)
  await act({ kind: 'click', selector: 'input' })
  // Thirty characters, so the title "30 letters" proves that none was lost, although the frame has
  // a loop that never ends.
  for (const letter of 'a password of thirty letters..') person.type(letter)
  await soon(() => expect(events.findLast(({ event }) => event === 'page')).toMatchObject({ title: '30 letters' }))
  await expect(evaluate('1')).rejects.toThrow('The owner just entered')
  person.leave()
  await engine.close({ tabId } as never)
})

test('a page with something unsaved is left as it was asked for', async () => {
  await open('/unsaved')
  await act({ kind: 'type', query: { label: 'Text' }, text: 'draft' })
  // Browsers ask before leaving only if someone has used the page, and a real key press counts as
  // that.
  await act({ kind: 'press', key: 'x' })
  // An empty result means that no dialog blocked the click, even though the page asks to be kept.
  expect(await act({ kind: 'click', query: { role: 'link', name: 'Away' } })).toEqual({})
  expect(await engine.navigate({ tabId, url: `${url}/unsaved` } as never)).toMatchObject({ title: 'Unsaved' })
  // The page is new after the navigation, so it needs a key press of its own before it may object
  // to being left.
  await act({ kind: 'press', query: { label: 'Text' }, key: 'x' })
  expect(await engine.navigate({ tabId, url: `${url}/form` } as never)).toMatchObject({ title: 'Sign up' })
})

test('on a picture of a long page those things have labels that are to be seen', async () => {
  await open('/long')
  await read()
  // The snapshot covers 150 links, but at the end of the page just a few are in view. Those get
  // labels, and more than 100 are skipped.
  await evaluate('scrollTo(0, document.body.scrollHeight)')
  const { labelsCount, labelsSkipped } = await run('screenshot', { labels: true })
  expect(Number(labelsCount)).toBeGreaterThan(5)
  expect(Number(labelsSkipped)).toBeGreaterThan(100)
})

test('an agent takes no page away while somebody types there', async () => {
  await open('/form')
  const person = await personAt(tabId)
  let left = 30
  // 30 letters at 200 ms each take about six seconds, far longer than the second that passes
  // before the navigation is asked for.
  const typing = setInterval(() => (left-- ? person.type('a') : clearInterval(typing)), 200)
  await wait(1000)
  await engine.navigate({ tabId, url: `${url}/login` } as never)
  // The navigation has to wait for the typist: left is 0 after the last letter, or -1 once the
  // timer has stopped itself.
  expect(left).toBeLessThan(1)
  person.leave()
})

// The counterpart to the tests above: who typed the text decides, not the kind of field.
test('an agent may read what it typed into a password field itself', async () => {
  await open('/login')
  await act({ kind: 'type', query: { label: 'Password' }, text: 'given by the user' })
  expect(await evaluate('document.forms[0].pw.value')).toBe('given by the user')
})

test('files, frames, links, logs and pictures', async () => {
  await open('/links')
  const file = await run('download', { ref: await refOf('link "Report"') })
  expect(file).toMatchObject({ suggestedFilename: 'report.txt', bytes: 10 })
  expect(readFileSync(String(file.path), 'utf8')).toBe('the report')
  const whole = await read({ urls: true })
  expect(whole).toContain(`1. To the form -> ${url}/form`)
  // This ref comes from the snapshot of the whole page and leads to a button inside the frame.
  await act({ kind: 'click', ref: /button "Ask" \[ref=(\w+)\]/.exec(whole)?.[1] })
  await run('dialog', { accept: false })
  const inner = /button "Ask".*? \[ref=(\w+)\]/.exec(await read({ frame: 'iframe' }))?.[1]
  expect(await act({ kind: 'click', ref: inner })).toMatchObject({ blockedByDialog: true })
  await run('dialog', { accept: false })
  await expect(read({ frame: 'iframe', selector: '#none', timeoutMs: 500 })).rejects.toThrow(
    'selector not found in frame',
  )
  // Limited to the frame and to things one can use, the snapshot is short enough to compare word
  // for word. Its e1 must then lead to the button in the frame, as the click below shows.
  expect(await read({ snapshotFormat: 'role', frame: 'iframe', interactive: true })).toBe(
    '- button "Ask" [ref=e1]\n- button "Name" [ref=e2]',
  )
  expect(await act({ kind: 'click', ref: 'e1' })).toMatchObject({ blockedByDialog: true })
  await run('dialog', { accept: false })
  await evaluate(`fetch('/data').then(() => console.warn('done'))`)
  expect(await run('responseBody', { url: '/data' })).toMatchObject({
    response: { body: '{"answer":42}', status: 200 },
  })
  expect(await run('requests', { filter: '/data' })).toMatchObject({ requests: [{ method: 'GET', status: 200 }] })
  expect(await run('console')).toMatchObject({ messages: [{ message: 'done', level: 2 }] })
  // Reading the console empties it, so the second call finds no messages.
  expect(await run('console')).toEqual({ messages: [] })
  // The last look was at the frame alone, so the whole page is read again before the picture.
  // Seven labels fit its five links and the two buttons in the frame.
  await read()
  const picture = await run('screenshot', { labels: true })
  expect(picture).toMatchObject({ mimeType: 'image/png', labels: true, labelsCount: 7 })
  // Set KEEP_PICTURE to a path to look at the labelled picture yourself.
  if (process.env.KEEP_PICTURE) writeFileSync(process.env.KEEP_PICTURE, picture.data as Uint8Array)
  await expect(run('screenshot', { ref: 'e1', fullPage: true })).rejects.toThrow('fullPage is not supported')
  await act({ kind: 'click', query: { role: 'link', name: 'New' } })
  await soon(() => expect(events.findLast(({ event }) => event === 'opened')).toMatchObject({ openerId: tabId }))
})

test('a page believes that it is elsewhere', async () => {
  await open('/form')
  await run('timezone', { timezoneId: 'Asia/Tokyo' })
  // The same zone a second time must go through without an error.
  await run('timezone', { timezoneId: 'Asia/Tokyo' })
  await run('locale', { locale: 'de-AT' })
  await run('geolocation', { latitude: 48.2, longitude: 16.4 })
  await run('device', { name: 'iPhone 13' })
  await run('cookie', { name: 'seen', value: 'yes', url })
  const place =
    'new Promise((resolve, reject) => navigator.geolocation.getCurrentPosition(({ coords }) => resolve(coords.latitude), reject))'
  // "1,5" is how de-AT writes 1.5, and 390 is the width of the chosen device. The latitude arrives
  // only if the permission was granted too, since otherwise the promise rejects. setItem returns
  // undefined, and its entry is read back below.
  expect(
    await evaluate(`async () => [
      Intl.DateTimeFormat().resolvedOptions().timeZone, (1.5).toLocaleString(), await ${place},
      screen.width, /iPhone/.test(navigator.userAgent), document.cookie, localStorage.setItem('a', '1')]`),
  ).toEqual(['Asia/Tokyo', '1,5', 48.2, 390, true, 'seen=yes', undefined])
  expect(await run('storage')).toEqual({ values: { a: '1' } })
  expect(await run('storage', { key: 'none' })).toEqual({ values: {} })
  await expect(run('timezone', { timezoneId: 'Mars/Sea' })).rejects.toThrow('Invalid timezone ID: Mars/Sea')
  await expect(run('device', { name: 'Abacus' })).rejects.toThrow('Unknown device "Abacus".')
})
