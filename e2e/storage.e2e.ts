/*
 * Checks on the running app that space is freed over a restart without losing what should stay,
 * and that search by meaning sends out text only after the user has allowed it. The storage tests
 * count rows straight in the database file before and after. The app ends itself and a new host
 * takes over, so they find that host by the pid in its lock file and have to end it by that pid.
 * The search test puts a small local service in the place of the real embeddings.
 */
import type { ChildProcess } from 'node:child_process'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import Sqlite from 'better-sqlite3'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type RunningApp, startApp, until } from './support/app'
import { idle, leadToConversation, openSession, say } from './support/conversation'
import { attachToApp } from './support/host'
import { writeSessions } from './support/manySessions'
import { modelServer } from './support/modelServer'

const databaseOf = (home: string) => path.join(home, 'data/marnu-local.db')

function countsOf(file: string) {
  // This is a second connection beside that of the app, so it is opened for reading only and
  // closed again before the counts are compared.
  const database = new Sqlite(file, { readonly: true })
  const count = (what: string) => database.prepare(`SELECT count(*) FROM ${what}`).pluck().get() as number
  const counts = { messages: count('messages'), open: count("sessions WHERE status <> 'deleted'") }
  database.close()
  return counts
}

async function openStorage(page: Page) {
  await page.evaluate(() => {
    location.hash = '#/settings?tab=about'
  })
  await page.getByRole('button', { name: 'Free up space…' }).click()
  return page.getByRole('dialog', { name: 'Free up space' })
}

/** The app that the ended one has started again. */
async function restarted(app: RunningApp): Promise<{ readonly app: RunningApp; readonly pid: number }> {
  expect(await app.ended).toBe(0)
  const pid = await until('the next host', async () => ownerOf(app.home))
  // The test hasn't spawned this host and has no child process for it. The stub says only that it
  // hasn't exited; signals have to go to `pid` instead.
  return { pid, app: await attachToApp({ ...app, host: { exitCode: null } as ChildProcess }) }
}

function ownerOf(home: string): number | undefined {
  try {
    // A lock that is missing or half written ends in the `catch`, and `undefined` lets `until` ask
    // again.
    return JSON.parse(fs.readFileSync(path.join(home, 'data/instance.lock'), 'utf8')).pid
  } catch {
    return undefined
  }
}

/** The process that makes the database smaller. */
function workerOn(file: string): number | undefined {
  try {
    // The file can be there before a worker is noted in it, which gives `undefined` as well.
    return JSON.parse(fs.readFileSync(`${file}.slimming.json`, 'utf8')).worker?.pid
  } catch {
    return undefined
  }
}

/** What the host asks in a window of its own. */
const dialogOf = ({ browser }: RunningApp) =>
  browser
    .contexts()
    .flatMap((context) => context.pages())
    .find((page) => page.url().includes('/dialog/'))

async function endOf(pid: number) {
  await until('the end of the host', async () => {
    try {
      // Signal 0 delivers nothing and only tests whether the process exists. It throws once the
      // process is gone.
      process.kill(pid, 0)
      return false
    } catch {
      return true
    }
  })
}

/** Several starts, one after another. */
const timeout = 180_000

test('old archived sessions go over a restart, and the space with them', { timeout }, async () => {
  const first = await startApp()
  writeSessions(first.home, 600, 40)
  const file = databaseOf(first.home)
  const before = countsOf(file)
  // What a turn of an archived session has changed is kept outside of the database.
  const changes = path.join(first.dataDir, 'turn-changes/sessions/s594')
  fs.mkdirSync(changes, { recursive: true })
  const dialog = await openStorage(first.page)
  await dialog.getByText('There is nothing to free').waitFor()
  await dialog.getByRole('combobox', { name: 'Not used for' }).click()
  await first.page.getByRole('option', { name: '1 month' }).click()
  await dialog.getByText('Archived sessions').waitFor()
  await dialog.getByRole('button', { name: 'Restart and free up' }).click()
  // The question is a page of its own, not a part of `first.page`, so the pages of the browser are
  // looked through until it is there.
  const question = await until('the question', async () => dialogOf(first))
  await question.getByText('No copy of them is kept').waitFor()
  await question.getByRole('button', { name: 'Restart and free up' }).click()

  const { app, pid } = await restarted(first)
  await app.page.getByText(/[\d.]+ (MB|GB) freed\./).waitFor()
  const after = countsOf(file)
  // Of 600 sessions about 230 are older than a month, and every fifth is archived.
  const gone = before.open - after.open
  // A fifth of 230 is 46, so 42 to 50 sessions may go. With 46 gone, the next line expects exactly
  // 46 × 40 = 1840 messages fewer.
  expect(Math.abs(gone - 46)).toBeLessThan(5)
  expect(before.messages - after.messages).toBe(gone * 40)
  // The folder of changes may outlive the moment when the freed space is shown. This file
  // disappears when the rest is done, so the folder is looked for after that.
  await until('all that follows to be done', async () => !fs.existsSync(`${file}.slimming.json`), 60_000)
  expect(fs.existsSync(changes)).toBe(false)
  process.kill(pid, 'SIGTERM')
  await endOf(pid)
})

const order = (page: Page) =>
  page.evaluate(async () => {
    // Goes past the dialog and its question. The scan is awaited because its id is needed to
    // schedule.
    const { maintenance } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.localDb
    const { scanId } = await maintenance.scan({ archiveAgeMonths: 1, includeActiveTasks: false })
    // The app ends by it, maybe before it has answered.
    maintenance.schedule({ scanId, backupEnabled: true }).catch(() => undefined)
  })

test('a host killed in the middle costs nothing, nor does a user who changes their mind', { timeout }, async () => {
  const first = await startApp()
  writeSessions(first.home, 1500, 40)
  const file = databaseOf(first.home)
  const before = countsOf(file)
  const remains = () => fs.readdirSync(first.dataDir).filter((name) => name.includes('slimming'))
  await order(first.page)
  await first.ended
  // The first host has ended by now, so the lock names its successor. Its pid is taken as soon as
  // a copy exists, which is when the work has begun.
  const killed = await until('the work on the copy', async () =>
    remains().some((name) => name.endsWith('.copy')) ? ownerOf(first.home) : undefined,
  )
  // SIGKILL can't be caught, so the host has no chance to tidy up and the next start has to do it.
  process.kill(killed, 'SIGKILL')
  await endOf(killed)
  const second = await startApp({ home: first.home })
  await second.page.getByText('Freeing up space was interrupted. Your sessions are unchanged.').waitFor()
  expect(countsOf(file)).toEqual(before)
  await until('nothing to be left', async () => remains().length === 0)

  await order(second.page)
  // On a busy machine it would be done before there is a window.
  const worker = await until('the work on the copy', async () => workerOn(file), 60_000)
  // The frozen worker can't finish, which keeps the dialog open until Cancel is pressed. It is
  // woken afterwards, since a stopped process reacts to nothing but SIGKILL.
  process.kill(worker, 'SIGSTOP')
  const { app, pid } = await restarted(second)
  const running = app.page.getByRole('alertdialog', { name: 'Freeing up space' })
  await running.getByRole('button', { name: 'Cancel' }).click()
  process.kill(worker, 'SIGCONT')
  await running.waitFor({ state: 'detached' })
  expect(countsOf(file)).toEqual(before)
  // Unlike after the kill, this isn't polled: once the dialog has closed, nothing may be left.
  expect(remains()).toEqual([])
  process.kill(pid, 'SIGTERM')
  await endOf(pid)
})

test('a session is found by what was meant, once the user allows it', async () => {
  const asked: string[] = []
  const service = http.createServer(async (request, response) => {
    let body = ''
    for await (const chunk of request) body += chunk
    const { input } = JSON.parse(body) as { input: string[] }
    asked.push(...input)
    // Texts with "heron" or "bird" get a 1 at position 0, others at position 1. So "a tall bird"
    // and "And the other heron?" have the same vector, and unrelated texts stand at a right angle
    // to them.
    const vectorOf = (text: string) =>
      Array.from({ length: 1024 }, (_, at) => Number(at === (/heron|bird/.test(text) ? 0 : 1)))
    response.end(JSON.stringify({ data: input.map((text, index) => ({ index, embedding: vectorOf(text) })) }))
  })
  // Port 0 lets the system choose a free one, which is known only after listening has begun.
  await new Promise<void>((resolve) => service.listen(0, '127.0.0.1', resolve))
  const { port } = service.address() as AddressInfo
  const model = await modelServer([{ answer: { text: 'It stands in the reeds.' } }])
  const { page, ...app } = await startApp({ env: { TOVRA_EMBEDDINGS_URL: `http://127.0.0.1:${port}/v1` } })
  const search = page.getByRole('searchbox', { name: 'Search sessions' })
  const hits = page.getByRole('listbox', { name: 'Search results' }).getByRole('option')
  await openSession({ page, ...app }, model)
  await say(page, 'Where is the heron?')
  await idle(page)
  expect(asked).toEqual([])

  await page.evaluate(() => {
    location.hash = '#/settings?tab=general'
  })
  await page.getByRole('switch', { name: 'Search by meaning' }).click()
  // The next prompt must not be sent before the switch has taken effect, or its text might not
  // reach the service.
  await page.getByRole('switch', { name: 'Search by meaning', checked: true }).waitFor()
  await leadToConversation(page, () => page.goBack())
  await say(page, 'And the other heron?')
  await idle(page)
  await until('the text at the service', async () => asked.includes('And the other heron?'))
  expect(asked).not.toContain('Where is the heron?')
  // The query shares no word with the prompt, so a hit can come only from the vectors.
  await search.fill('a tall bird')
  await hits.getByText('in other words').waitFor()
  await hits.getByText('And the other heron?').click()
  await page.getByRole('log').getByText('And the other heron?').waitFor()
  await model.close()
  service.close()
})
