/*
 * Puts the data folder through kills, damage, a full disk and its own disappearance, and checks
 * what the app says, how it exits and what remains. Tests that need existing data begin with a
 * home that was used and properly quit, so that the database is closed before they touch it. Where
 * the window of the app is expected, the app is started whole; where the start should stop at a
 * message or fail, only the host is spawned and its dialog, output or exit code is read.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import Sqlite from 'better-sqlite3'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { attach, freshHome, spawnHost, startApp, until } from './support/app'

const databaseOf = (home: string) => path.join(home, 'data/marnu-local.db')
const firstView = (page: Page) => page.getByRole('heading', { name: 'Set up your workbench' }).waitFor()

/** A home with a chosen language, whose database has been made and closed. */
async function usedHome(): Promise<string> {
  const app = await startApp()
  await firstView(app.page)
  await app.page.evaluate("hostBridge.appLanguage.set('en')")
  await until('the database', async () => fs.existsSync(databaseOf(app.home)))
  // Waiting for the quit matters: the callers overwrite or open the database file next.
  expect(await app.quit()).toBe(0)
  return app.home
}

test('kills in the middle of starts and quits cost neither a setting nor the next start', async () => {
  const home = await usedHome()
  // The first number is the time until the app is struck, the second the time between a polite end
  // and the kill. `[450, 20]` sends SIGTERM after 450 ms and SIGKILL 20 ms later, in the middle of
  // quitting; `[60]` kills at once during the start.
  for (const [afterMs, quitMs] of [[60], [250], [450, 20], [700], [900, 60], [1200, 150]] as const) {
    const { host, ended } = await spawnHost(home)
    await wait(afterMs)
    if (quitMs) host.kill('SIGTERM')
    await wait(quitMs ?? 0)
    host.kill('SIGKILL')
    // The next round uses the same home, so this process has to be gone first.
    await ended
  }
  const app = await startApp({ home })
  await firstView(app.page)
  expect(await app.page.evaluate('hostBridge.appLanguage.getSync()')).toEqual({ language: 'en' })
  expect(await app.quit()).toBe(0)
  expect(fs.readdirSync(path.join(home, 'data')).filter((name) => /instance|\.tmp$/.test(name))).toEqual([])
})

test('a damaged database without a backup is left as it is, and the message says so', async () => {
  const home = await usedHome()
  fs.writeFileSync(databaseOf(home), 'no database at all')
  const app = await spawnHost(home)
  const box = await dialogOf(app)
  await box.getByText('The database is damaged and there is no usable backup').waitFor()
  await box.getByRole('button', { name: 'OK' }).click()
  // The app ends by itself after the message; in the next test, where a backup was found, it goes
  // on and has to be told to end.
  expect(await app.ended).toBe(0)
  expect(fs.readFileSync(databaseOf(home), 'utf8')).toBe('no database at all')
})

test('a damaged database comes back from its backup, and the message says so', async () => {
  const home = await usedHome()
  const file = databaseOf(home)
  const written = new Sqlite(file)
  // A table the app doesn't make itself: a database created afresh would lack it, so it can only
  // come from the backup.
  written.exec("CREATE TABLE mine (text); INSERT INTO mine VALUES ('kept')")
  // Closing before the copy brings anything still in a write-ahead log into the file, so the
  // backup is whole.
  written.close()
  fs.copyFileSync(file, `${file}.bak.2026-01-02T03-04-05-678Z`)
  fs.writeFileSync(file, 'no database at all')
  const app = await spawnHost(home)
  const box = await dialogOf(app)
  await box.getByText('The database was damaged').waitFor()
  await box.getByRole('button', { name: 'OK' }).click()
  app.host.kill('SIGTERM')
  expect(await app.ended).toBe(0)
  const restored = new Sqlite(file, { readonly: true })
  expect(restored.prepare('SELECT text FROM mine').pluck().get()).toBe('kept')
  restored.close()
})

test('a full disk ends the start with one sentence, and room on it is all that the next start needs', async () => {
  const home = freshHome()
  const data = path.join(home, 'data')
  fs.mkdirSync(data, { recursive: true })
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=64m', 'tmpfs', data], { stdio: 'ignore' })
  } catch {
    return // only root may mount
  }
  try {
    const filler = path.join(data, 'filler')
    // `cat` writes until no room is left and then fails; `|| true` keeps that wanted failure from
    // throwing here.
    execFileSync('sh', ['-c', `cat /dev/zero > ${filler} || true`], { stdio: 'ignore' })
    const refused = await spawnHost(home)
    expect(await refused.ended).toBe(1)
    // From start to end the output must be this single line, so a stack trace beside it would
    // fail.
    expect(refused.output()).toMatch(/^Marnu can't use its data folder .*: the disk is full\. Free some space.*\n$/)
    // The refused start may not leave even a half-written file behind.
    expect(fs.readdirSync(data)).toEqual(['filler'])
    fs.rmSync(filler)
    const app = await startApp({ home })
    await firstView(app.page)
    expect(await app.quit()).toBe(0)
  } finally {
    // Also runs when a check fails, and detaches the folder even if a process still holds a file
    // in it.
    execFileSync('umount', ['--lazy', data])
  }
})

test('when the data folder vanishes the app says so and ends', async () => {
  const app = await startApp()
  await firstView(app.page)
  // Listens before the folder is moved, so the message can't come too early to be heard.
  const said = new Promise<string>((resolve) => {
    app.page.on('dialog', async (dialog) => {
      resolve(dialog.message())
      await dialog.accept()
    })
  })
  fs.renameSync(app.dataDir, path.join(app.home, 'moved'))
  expect(await said).toContain(`Marnu's data folder is gone: ${app.dataDir}`)
  // The exit code is null while the process runs and after a death by signal, so 0 means that it
  // ended on its own.
  await until('the end of the app', async () => app.host.exitCode === 0)
})

async function dialogOf(app: Awaited<ReturnType<typeof spawnHost>>): Promise<Page> {
  const browser = await attach(app)
  // A function, because the window of the message may open only after attaching; each poll has to
  // look at the pages anew.
  const pages = () => browser.contexts().flatMap((context) => context.pages())
  return until('a message', async () => pages().find((page) => page.url().includes('/dialog/')), 20_000, app.output)
}
