/*
 * Checks the document tools from two sides: an existing file is not overwritten without a yes, and
 * what the tools write can be opened by another program. The first test has the model order an
 * overwrite for each agent kind, denies it and looks at the file on disk. The second has three
 * documents made in one answer, allows each, converts them to PDF and searches the text of the
 * pages. It needs `soffice` in a folder of the PATH and is skipped without it.
 */
import { execFile } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { openSession, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS
const run = promisify(execFile)
/**
 * One candidate for each folder of the PATH: `/usr/bin:/opt/bin` gives `/usr/bin/soffice` and
 * `/opt/bin/soffice`. The first that exists is taken; with none, `program` stays undefined.
 */
const office = (process.env.PATH ?? '').split(':').map((folder) => path.join(folder, 'soffice'))
const program = office.find((file) => fs.existsSync(file))

/** What stands on the pages of a PDF. */
async function textIn(file: string): Promise<string> {
  // pdf.js wants a plain `Uint8Array`, so the Buffer is copied into one.
  const document = await getDocument({ data: new Uint8Array(fs.readFileSync(file)) }).promise
  const pages = Array.from({ length: document.numPages }, async (_, index) => {
    // Pages are counted from 1, the array from 0. Items without `str` carry no text and become
    // empty below.
    const { items } = await (await document.getPage(index + 1)).getTextContent()
    return items.map((item) => ('str' in item ? item.str : '')).join(' ')
  })
  // The pages are read side by side, but `Promise.all` keeps their order.
  return (await Promise.all(pages)).join('\n')
}

test('no agent replaces a document without asking, where it asks before it edits files', async () => {
  const input = { path: 'yearly.xlsx', overwrite: true, sheets: [{ name: 'New', rows: [['Nothing']] }] }
  const model = await modelServer([
    { toolResult: /PERMISSION_DENIED/, answer: { text: 'Then I leave it.' } },
    {
      user: 'write the year',
      answer: ({ toolNames }) => {
        // The agents don't all list the tool under the same name, so it is found by its ending.
        // The full name is used where the request lists no such tool.
        const name = toolNames.find((one) => /make_xlsx$/.test(one)) ?? 'mcp__marnu_docs__make_xlsx'
        return { toolCalls: [{ name, input }] }
      },
    },
  ])
  const home = freshHome()
  installPi(home)
  const workingDir = path.join(home, 'project')
  fs.mkdirSync(workingDir)
  const file = path.join(workingDir, 'yearly.xlsx')
  // Plain text instead of a real workbook: if the tool wrote anything, the comparison below would
  // fail.
  fs.writeFileSync(file, 'of the user')
  const env = { PATH: pathWith(path.dirname(codexProgram)) }
  const { page } = await startApp({ home, env })
  const providerId = await addProviderForAll(page, model)
  for (const agentKind of AGENT_KINDS) {
    await beginSession(page, agentKind, workingDir, providerId, 'ask')
    await say(page, 'write the year')
    const question = page.getByRole('group', { name: 'Make this change?' })
    await question.getByText('yearly.xlsx').waitFor({ timeout: 60_000 })
    if (SHOTS) await page.screenshot({ path: `${SHOTS}/document-${agentKind}.png` })
    // The lookahead passes over a button whose name goes on with "Deny and", so that only this one
    // change is refused.
    await question.getByRole('button', { name: /^Deny(?! and)/ }).click()
    await page.getByRole('log').getByText('Then I leave it.').waitFor({ timeout: 60_000 })
    expect(fs.readFileSync(file, 'utf8')).toBe('of the user')
  }
  await model.close()
}, 240_000)

test.skipIf(!program)(
  'LibreOffice opens what an agent has written with the tools of the app',
  async () => {
    // `make('docx', …)` calls `mcp__marnu_docs__make_docx` with the path `docx.docx`. The paths to
    // convert and the names of the PDFs further down rest on this pattern.
    const make = (kind: string, more: object) => ({
      name: `mcp__marnu_docs__make_${kind}`,
      input: { path: `${kind}.${kind}`, ...more },
    })
    const kinds = ['docx', 'pptx', 'xlsx']
    const content =
      '# Results\n\n1. Sales **rose**\n   - in the north\n\n| Region | 数量 |\n|---|---|\n| North | 12 |\n\n> Well done & <good>'
    const slides = [
      { title: 'Overview', subtitle: 'Spring' },
      { title: 'Figures', bullets: ['Sales rose'], metrics: [{ value: '12 %', label: 'more' }], notes: 'Smile.' },
    ]
    // The header takes row 1, so this is row 2 and B2 is 1200. Twice that is the 2400 that is
    // looked for in the PDF.
    const rows = [['North', 1200, { formula: 'B2*2', result: 2400 }]]
    const model = await modelServer([
      { toolResult: /./, answer: { text: 'All written.' } },
      {
        user: 'write the report',
        answer: {
          toolCalls: [
            make('docx', { title: 'Quarterly report', content }),
            make('pptx', { title: 'Deck', slides }),
            make('xlsx', { sheets: [{ name: 'Sales', header: ['Region', 'Amount', 'Twice'], rows }] }),
          ],
        },
      },
    ])
    const app = await startApp()
    const folder = await openSession(app, model)
    await say(app.page, 'write the report')
    // Each file is a change of its own.
    for (const kind of kinds) {
      // Questions for several files may be open at once; the ending picks the one that belongs to
      // this kind.
      const question = app.page.getByRole('group', { name: 'Make this change?' }).filter({ hasText: `.${kind}` })
      await question.getByRole('button', { name: 'Allow', exact: true }).click({ timeout: 60_000 })
    }
    await app.page.getByText('All written.').waitFor({ timeout: 120_000 })
    const files = kinds.map((kind) => path.join(folder, `${kind}.${kind}`))
    // A profile of its own keeps the conversion apart from a LibreOffice that is already running
    // with the usual one.
    const profile = `-env:UserInstallation=file://${app.home}/office`
    const env = { ...process.env, HOME: app.home }
    await run(program ?? '', [profile, '--headless', '--convert-to', 'pdf', '--outdir', app.home, ...files], { env })
    // The conversion keeps the base name, so `xlsx.xlsx` becomes `xlsx.pdf`. As the base names
    // differ, no PDF replaces another.
    const texts = await Promise.all(kinds.map((kind) => textIn(path.join(app.home, `${kind}.pdf`))))
    for (const [text, words] of [
      [texts[0], ['Quarterly report', 'rose', 'in the north', '数量', 'Well done & <good>']],
      [texts[1], ['Spring', 'Sales rose', '12 %']],
      // It calculates by itself.
      [texts[2], ['North', '1200', '2400']],
    ] as const) {
      for (const word of words) expect(text).toContain(word)
    }
    await model.close()
  },
  240_000,
)
