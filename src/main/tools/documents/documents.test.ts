/*
 * Drives the document tools as an agent would, through an MCP client and server linked in memory,
 * with real files in a fresh folder for each test. The state of the session and the user's answers
 * are variables that a test sets before it calls, and printing can be replaced by a stand-alone
 * function. Checked are round trips, overwriting, consent, what gets into a report, the order of
 * work and the bounds of the working directory.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startHelper } from '../../../shell/helpers'
import { printPdf } from '../../../shell/printPdf'
import type { Shell } from '../../../shell/types'
import { buildTestWorkers, makeTestDir } from '../../foundation/testProcesses'
import { createTurns } from '../../foundation/turns'
import type { ToolResult } from '../framework'
import { createDocumentTools } from './index'

let workersDir: string
let home: string
let root: string
const printed: string[] = []

beforeAll(async () => {
  // The workers are built once and shared, while the folders below are new for each test.
  workersDir = makeTestDir()
  await buildTestWorkers(workersDir, 'documents', 'reviewPdfUtilityProcess')
})
afterAll(() => fs.rmSync(workersDir, { recursive: true, force: true }))
beforeEach(() => {
  home = makeTestDir()
  // The root lies one level below `home`, so that a test can put files just outside of it and
  // still have them cleared away.
  root = path.join(home, 'work')
  fs.mkdirSync(root)
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => fs.rmSync(home, { recursive: true, force: true })
})

/** How the session stands, and what the user answers to its questions. */
let session: { mode: string; planning: number }
/**
 * Each question takes the next answer from the front. With none left, `ask` gives undefined, so a
 * test has to provide as many as it expects questions.
 */
let answers: InteractionDecision[]
const ask = vi.fn(async (_sessionId: string, _request: InteractionRequest) => answers.shift() as InteractionDecision)
beforeEach(() => {
  session = { mode: 'acceptEdits', planning: 0 }
  answers = []
  ask.mockClear()
})

const openTools = (print: Shell['printPdf']) =>
  createDocumentTools({
    workersDir,
    consent: {
      // `session` is looked up at the time of the query, so a test can assign a new one between
      // calls to the same tools.
      captureOwner: () => ({ db: { queryOne: async () => session } as never, isCurrent: () => true, push: () => {} }),
      questions: { ask, dismiss: () => {} },
      rightsOf: () => undefined,
    },
    shell: { startHelper: (script, options) => startHelper(workersDir, script, options), printPdf: print },
  })

/**
 * Keeps the HTML just as it reaches the printer, so that a test can look at what was let through,
 * and then prints it for real.
 */
function printAndNote(html: string) {
  printed.push(html)
  return printPdf(html, process.env)
}

/**
 * Without `tools` each call gets a new set, which shares neither turns nor consent with the one
 * before. Tests about such shared state have to pass their own.
 */
async function call(name: string, args: Readonly<Record<string, unknown>>, tools = openTools(printAndNote)) {
  const [here, there] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'agent', version: '1' })
  const server = await tools.create({ agentKind: 'pi', workingDir: root, sessionId: 's1' })
  // Both ends connect together, because the client's `connect` waits for the server's reply to its
  // greeting. Awaiting the client first would hang.
  await Promise.all([server.connect(there), client.connect(here)])
  const { content } = (await client.callTool({ name, arguments: { ...args } })) as ToolResult
  const text = content[0]?.type === 'text' ? content[0].text : ''
  // Results and expected failures come as JSON objects. Other text is wrapped, so that a failed
  // match shows it instead of a parse error.
  return text.startsWith('{') ? JSON.parse(text) : { text }
}

test('a workbook that was written is read again, part by part', async () => {
  const rows = [
    ['North', 1200, { formula: 'B2*2', result: 2400 }],
    ['South', null, true],
  ]
  const sheets = [
    { name: 'Sales', header: ['Region', 'Amount', 'Twice'], rows },
    { name: 'Empty', rows: [] },
  ]
  expect(await call('make_xlsx', { path: 'out/book.xlsx', sheets })).toMatchObject({ ok: true })
  // The header is row 1 of the sheet, so row 2 is "North" and the total is 3. From column 2 on,
  // the formula reads as its stored result 2400 and the empty cell as null. No sheet is named, so
  // the first one is taken.
  expect(await call('read_sheet', { path: 'out/book.xlsx', start_row: 2, start_column: 2 })).toMatchObject({
    sheet: 'Sales',
    rows: [
      [1200, 2400],
      [null, true],
    ],
    totalRows: 3,
    totalColumns: 3,
  })
  // One file holds several edge cases: a byte order mark that must vanish, a semicolon that
  // doesn't separate, doubled quotes, a line break within quotes, and rows of unequal length that
  // aren't filled up.
  fs.writeFileSync(path.join(root, 'a.csv'), '\ufeffa;b,"x ""y""\nz"\r\n,\r\nlast')
  expect(await call('read_sheet', { path: 'a.csv' })).toMatchObject({
    rows: [['a;b', 'x "y"\nz'], ['', ''], ['last']],
    totalRows: 3,
  })
  // The second line has 400,000 characters. It is left out of the rows but still counted, so the
  // agent can tell that something is missing.
  fs.writeFileSync(path.join(root, 'a.csv'), `short\n${'long'.repeat(100_000)}`)
  expect(await call('read_sheet', { path: 'a.csv' })).toMatchObject({ rows: [['short']], totalRows: 2 })
})

test('Word and PowerPoint files are whole packages, and replace nothing without being told to', async () => {
  const word = { path: 'report.docx', title: 'Report', content: '# One\n\n1. a\n   - b\n\n| x |\n|---|\n| y |' }
  const deck = { path: 'deck.pptx', title: 'Deck', slides: [{ title: 'One', bullets: ['a'], notes: 'b' }] }
  for (const [tool, args] of [['make_docx', word] as const, ['make_pptx', deck] as const]) {
    expect(await call(tool, args)).toMatchObject({ ok: true, path: path.join(root, args.path) })
    // Both formats are zip archives, which begin with the letters PK.
    expect(fs.readFileSync(path.join(root, args.path)).subarray(0, 2).toString()).toBe('PK')
    expect(await call(tool, args)).toMatchObject({ errorCode: 'FILE_EXISTS', data: { hint: expect.any(String) } })
    expect(await call(tool, { ...args, overwrite: true })).toMatchObject({ ok: true })
  }
  // The list is exact, so a temporary file left behind by any of the six calls would show here.
  expect(fs.readdirSync(root).sort()).toEqual(['deck.pptx', 'report.docx'])
})

test('a document is written as the agent may write files: with a question, without one, or not at all', async () => {
  const report = { path: 'yearly.pdf', overwrite: true, html: '<p>New' }
  const file = path.join(root, report.path)
  const deny = { kind: 'permission', behavior: 'deny' } as const
  const allow = { kind: 'permission', behavior: 'allow' } as const
  const always = { ...allow, permissionUpdates: [{ type: 'addRules' }] }
  // Nine zero bytes stand for the PDF, as only the consent matters here. The one set of tools
  // serves the whole loop, since the fourth row depends on the third.
  const tools = openTools(async () => new Uint8Array(9))
  // Each row gives the mode, the planning flag, the waiting answer, the number of questions and
  // the outcome. The fourth row has a refusal waiting but must not ask, because the answer before
  // it allowed the writing for good. Planning wins over every mode tried with it, even
  // `bypassPermissions`.
  for (const [mode, planning, answer, asked, outcome] of [
    ['ask', 0, deny, 1, { errorCode: 'PERMISSION_DENIED' }],
    ['ask', 0, allow, 1, { ok: true }],
    ['ask', 0, always, 1, { ok: true }],
    ['ask', 0, deny, 0, { ok: true }],
    ['acceptEdits', 0, deny, 0, { ok: true }],
    ['auto', 0, deny, 0, { ok: true }],
    ['bypassPermissions', 0, deny, 0, { ok: true }],
    ['ask', 1, allow, 0, { errorCode: 'PLANNING' }],
    ['bypassPermissions', 1, allow, 0, { errorCode: 'PLANNING' }],
  ] as const) {
    session = { mode, planning }
    answers = [answer]
    ask.mockClear()
    fs.writeFileSync(file, 'of the user')
    expect(await call('render_pdf', report, tools), `${mode} ${planning}`).toMatchObject(outcome)
    expect(ask.mock.calls.length, `${mode} ${planning}`).toBe(asked)
    // The user's text must be gone exactly when the outcome is ok, so a refused call that still
    // wrote would fail here.
    expect(fs.readFileSync(file, 'utf8') === 'of the user').toBe(!('ok' in outcome))
  }
  session = { mode: 'ask', planning: 0 }
  answers = [deny]
  const rows = [['North', 12, { formula: 'B1*2' }]]
  await call('make_xlsx', { path: 'yearly.xlsx', sheets: [{ name: 'Sales', rows }] })
  // The question shows the workbook as text: the sheet's name, then its cells parted by bars, with
  // the = put before the formula.
  const input = { file_path: path.join(root, 'yearly.xlsx'), content: 'Sales\nNorth | 12 | =B1*2' }
  expect(ask.mock.lastCall?.[1]).toMatchObject({ toolName: 'Write', input })
  ask.mockClear()
  // The PDF is there from the loop above. A call that must fail anyway is turned down before the
  // user is bothered.
  expect(await call('render_pdf', { ...report, overwrite: false })).toMatchObject({ errorCode: 'FILE_EXISTS' })
  expect(ask).not.toHaveBeenCalled()
})

test('a report shows the pictures of the session, and nothing else gets into it', async () => {
  fs.writeFileSync(path.join(home, 'secret.png'), 'secret')
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><rect width="9" height="9"/></svg>'
  fs.writeFileSync(path.join(root, 'logo.svg'), picture)
  // The picture is reached by a second way here, through a style sheet that has to be read first.
  fs.writeFileSync(path.join(root, 'look.css'), '@charset "utf-8"; p { background: url(logo.svg) }')
  const page = (body: string) => ({ path: 'report.pdf', overwrite: true, html: `<title>Results</title><body>${body}` })
  const body =
    '<link rel=stylesheet href=look.css><h1>Hello</h1><img src="logo.svg" onerror="x()"><p><a href="https://a.test">a</a><script>document.write("run")</script><iframe src="file:///etc/hostname"></iframe>'
  expect(await call('render_pdf', page(body))).toMatchObject({ ok: true, path: path.join(root, 'report.pdf') })
  // The name of the picture must be gone as well, both from the `img` and from the style sheet, so
  // the printed page no longer refers to the file.
  expect(printed.at(-1)).not.toMatch(/<script|<iframe|onerror|logo\.svg/)
  // The preview holds just the heading and the link's text. Had the script run, its "run" would
  // stand there too.
  expect(await call('inspect_pdf', { path: 'report.pdf', pages: [1] })).toMatchObject({
    numPages: 1,
    pages: [{ textPreview: expect.stringMatching(/^Hello\s+a$/), blank: false }],
  })
  // A thousand uses of 19 MiB would come to about 18.5 GiB, so the page has to be turned down and
  // not built.
  fs.writeFileSync(path.join(root, 'large.png'), Buffer.alloc(19 * 1024 * 1024))
  expect(await call('render_pdf', page('<img src="large.png">'.repeat(1000)))).toMatchObject({
    errorCode: 'FILE_TOO_LARGE',
  })
  // Each reference is tried as an `img` and as a CSS background. Web addresses, with or without a
  // scheme, and files outside the root are forbidden, while a missing file inside it gets a code
  // of its own.
  for (const [reference, errorCode] of [
    ['https://a.test/a.png', 'PATH_NOT_ALLOWED'],
    ['//a.test/a.png', 'PATH_NOT_ALLOWED'],
    ['../secret.png', 'PATH_NOT_ALLOWED'],
    [`file://${home}/secret.png`, 'PATH_NOT_ALLOWED'],
    ['missing.png', 'NOT_A_FILE'],
  ]) {
    expect(await call('render_pdf', page(`<img src="${reference}">`)), reference).toMatchObject({ errorCode })
    expect(await call('render_pdf', page(`<p style="background:url(${reference})">`)), reference).toMatchObject({
      errorCode,
    })
  }
})

test('few documents are worked on at a time, in their order, and none for whoever has given up', async () => {
  const takeTurn = createTurns(2)
  const begun: number[] = []
  const finish: (() => void)[] = []
  const givenUp = new AbortController()
  // A failure becomes its name as a plain value, so the rejection of one task doesn't end the
  // test.
  const ask = (id: number, signal = new AbortController().signal) =>
    takeTurn(async () => {
      begun.push(id)
      await new Promise<void>((resolve) => finish.push(resolve))
      if (id === 1) throw new Error('broken')
    }, signal).catch((error: Error) => error.name)
  const asked = [ask(1), ask(2), ask(3, givenUp.signal), ask(4)]
  // The third task gives up while it still waits, as the first two hold both turns.
  givenUp.abort()
  await setImmediate()
  expect(begun).toEqual([1, 2])
  // The first task now throws. Its turn must come free all the same, and go to the fourth, as the
  // third is out.
  finish[0]?.()
  expect(await asked[2]).toBe('AbortError')
  await setImmediate()
  expect(begun).toEqual([1, 2, 4])
  // The first one is ended a second time here, which does nothing to a settled promise.
  for (const end of finish) end()
  await Promise.all(asked)
})

test('a document is read while others are still built', async () => {
  fs.writeFileSync(path.join(root, 'a.csv'), 'a')
  // The promise runs its function at once, so `finish` is the real resolver before any build can
  // begin.
  let finish = (_pdf: Uint8Array) => {}
  const pdf = new Promise<Uint8Array>((resolve) => {
    finish = resolve
  })
  const tools = openTools(() => pdf)
  // Two builds wait for the same unfinished PDF, as many as may run at once. If the read needed
  // one of their turns, it could hang, since `finish` is called only after it.
  const builds = ['1.pdf', '2.pdf'].map((file) => call('render_pdf', { path: file, html: '<p>a' }, tools))
  expect(await call('read_sheet', { path: 'a.csv' }, tools)).toMatchObject({ rows: [['a']] })
  finish(new Uint8Array())
  await Promise.all(builds)
})

test('no path leads out of the working directory', async () => {
  // Two links lead out of the root: one to the folder above, one straight to a file in it.
  fs.symlinkSync(home, path.join(root, 'up'))
  fs.writeFileSync(path.join(home, 'a.csv'), 'secret')
  fs.symlinkSync(path.join(home, 'a.csv'), path.join(root, 'link.csv'))
  const book = { sheets: [{ name: 'a', rows: [] }] }
  for (const file of ['../b.xlsx', 'up/b.xlsx', path.join(home, 'b.xlsx')]) {
    expect(await call('make_xlsx', { ...book, path: file })).toMatchObject({ errorCode: 'PATH_NOT_ALLOWED' })
  }
  for (const file of ['../a.csv', 'up/a.csv', 'link.csv']) {
    // Either code will do, as a link can be stopped when its path is resolved or when it is
    // opened.
    expect(await call('read_sheet', { path: file })).toMatchObject({ errorCode: expect.stringMatching(/PATH|FILE/) })
  }
  // Besides the error codes, the folder above must hold nothing new, so no call wrote there before
  // it failed.
  expect(fs.readdirSync(home).sort()).toEqual(['a.csv', 'work'])
})
