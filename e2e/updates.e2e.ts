/*
 * Builds a real package, lays it out as an older installation and lets the running app replace
 * itself, then checks what is said where no update is possible or nobody is signed in. In the
 * first test control passes from the agent's proposal to the user's consent, to the end of the
 * first process and to a new one that the test has to attach to. The cloud of the tests serves
 * releases and notes, which are published before the app starts. Only that first test needs the
 * package.
 */
import { type ChildProcess, execFile } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { freshHome, startApp, until } from './support/app'
import { idle, openConversation, openSession, say } from './support/conversation'
import { attachToApp } from './support/host'
import { modelServer } from './support/modelServer'
import { toNextOwner } from './support/nextOwner'
import { signIn } from './support/signIn'

/**
 * A program that fails rejects the promise, so a broken build ends the test right there.
 */
const run = promisify(execFile)
/**
 * Pictures are taken only where this names a folder for them.
 */
const SHOTS = process.env.SHOTS

/** The new version as it is published, and an installation of the one before in the user's home. */
async function release(home: string): Promise<{ readonly file: string; readonly prefix: string }> {
  const made = ['scripts/release.mjs', '--version', '0.2.0', '--compression', '1', '--out', path.join(home, 'release')]
  const { stdout } = await run(process.execPath, made)
  // The script prints the path of the package that it made; the line break at its end has to go.
  const file = stdout.trim()
  const unpacked = path.join(home, 'apps')
  // Only unpacks the files into the folder: nothing is installed on the system, and the package's
  // own scripts don't run.
  await run('dpkg-deb', ['-x', file, unpacked])
  const prefix = path.join(unpacked, 'opt/marnu')
  // There is one build for both versions. The unpacked 0.2.0 becomes “0.1.0” by the name of its
  // folder and by the version in its `package.json`, where the first `0.2.0` in the text is
  // replaced.
  const old = path.join(prefix, 'releases/0.1.0')
  fs.renameSync(path.join(prefix, 'releases/0.2.0'), old)
  const about = path.join(old, 'package.json')
  fs.writeFileSync(about, fs.readFileSync(about, 'utf8').replace('0.2.0', '0.1.0'))
  // A link can't be made over an existing one, so the old one goes first. The new target is
  // relative and counts from the folder of the link.
  fs.rmSync(path.join(prefix, 'current'))
  fs.symlinkSync('releases/0.1.0', path.join(prefix, 'current'))
  fs.writeFileSync(path.join(prefix, '.marnu-user-install'), 'marnu-user-install-v1:global\n')
  return { file, prefix }
}

test('a release updates itself once the agent that proposed it is done, and tells it how that went', async () => {
  const home = freshHome()
  const { file, prefix } = await release(home)
  const cloud = await startCloud()
  cloud.releases.publish({ version: '0.2.0', file })
  const sections = [{ title: 'New Features', items: [{ text: 'The app updates itself', author: 'Ada' }] }]
  cloud.releases.publishNotes('0.2.0', { version: '0.2.0', date: '2027-01-01', sections, contributors: ['Ada'] })
  cloud.releases.publishNotes('index', ['0.2.0', '0.1.0'])

  // Holds the agent's turn open until the test has seen that the app doesn't restart under it.
  let mayEnd = false
  // The first answer is for the new process: it fits the message that the app itself writes after
  // the update. The second follows the tool's promise to restart after the turn and waits for
  // `mayEnd`. The third makes the agent propose the update.
  const model = await modelServer([
    { user: /was updated from 0\.1\.0 to 0\.2\.0/, answer: { text: 'I go on in the new version.' } },
    {
      toolResult: /restarts when your turn has ended/,
      answer: { text: 'One moment, I tidy up.', until: () => mayEnd },
    },
    {
      user: 'update yourself',
      answer: { toolCalls: [{ name: 'mcp__marnu_helper__call_tool', input: { name: 'update_marnu', args: {} } }] },
    },
  ])
  // The shell drops the first two words of the command it is given and starts the installed app
  // with the rest. `exec` puts the app in the shell's place, so the process that the test watches
  // is the app and its exit code is the app's own. The path leads through `current`, the link that
  // decides which version runs.
  const app = await startApp({
    home,
    env: { ...cloud.releases.environment(), START_FILE: path.join(prefix, 'current/Marnu') },
    through: ['/bin/sh', '-c', 'shift 2; exec "$START_FILE" "$@"', 'sh'],
  })
  const { page } = app
  const offer = page.getByText('Marnu 0.2.0 is ready')
  await offer.waitFor({ timeout: 120_000 })
  await page.getByRole('button', { name: 'What’s new' }).click()
  await page.getByText('The app updates itself').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/notes.png` })
  await page.keyboard.press('Escape')
  await openSession(app, model)
  // The new process has to show the same conversation, so its address is kept.
  const address = await page.evaluate(() => location.hash)
  await say(page, 'update yourself')
  const question = page.getByRole('group', { name: 'Install Marnu 0.2.0 and restart?' })
  await question.getByText('From 0.1.0 to 0.2.0').waitFor({ timeout: 60_000 })
  await page.waitForTimeout(1000)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/proposal.png` })
  await question.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('One moment, I tidy up.').waitFor({ timeout: 60_000 })
  // Three seconds give a restart that comes too early the time to show. An exit code of `null`
  // means that the process still runs, and the link must still lead to 0.1.0.
  await page.waitForTimeout(3000)
  // The agent still works.
  expect([app.host.exitCode, fs.readlinkSync(path.join(prefix, 'current'))]).toEqual([null, 'releases/0.1.0'])
  mayEnd = true
  // Nothing but the end of the agent's turn was missing, so the old process now ends by itself,
  // and without an error.
  expect(await app.ended).toBe(0)

  // The test didn't start the new process and has no handle on it. An object with `exitCode: null`
  // reads as a process that is still running.
  const next = await attachToApp({ ...app, host: { exitCode: null } as ChildProcess })
  const versionOf = () =>
    next.page.evaluate(() => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.appVersion)
  await until('the new version', async () => (await versionOf()) === '0.2.0')
  // The old release stays within reach after the update, under a link of its own.
  expect(fs.readlinkSync(path.join(prefix, 'previous'))).toBe('releases/0.1.0')
  await next.page.getByText('Marnu is now version 0.2.0.').waitFor()
  await openConversation(next.page, address)
  // The app writes this into the conversation that proposed the update, and the agent's answer to
  // it shows that the message reached the model as well.
  await next.page.getByText('Marnu was updated from 0.1.0 to 0.2.0 and has restarted.').waitFor({ timeout: 60_000 })
  await next.page.getByText('I go on in the new version.').waitFor({ timeout: 60_000 })
  await idle(next.page)
  if (SHOTS) await next.page.screenshot({ path: `${SHOTS}/updated.png` })
  // The new process is asked to quit through its own menu, and the missing lock file tells that it
  // has. Only then may the folders that it runs from be deleted.
  await next.page.evaluate(() => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.appMenu.quit())
  await until('its end', async () => !fs.existsSync(path.join(home, 'data/instance.lock')))
  // More than the end of a test has time for.
  for (const place of ['apps', 'release', 'data/updates'])
    await fs.promises.rm(path.join(home, place), { recursive: true })
  await model.close()
  await cloud.close()
}, 600_000)

test('a clone says that it can not update itself, and without an address nothing speaks of updates', async () => {
  const cloud = await startCloud()
  // Started without the installed package, so the app runs from the source folder, though it does
  // know where releases are to be found.
  const known = await startApp({ env: cloud.releases.environment() })
  await known.page.getByRole('button', { name: 'Menu' }).click()
  await known.page.getByRole('menuitem', { name: 'Help' }).click()
  await known.page.getByRole('menuitem', { name: 'Look for updates' }).click()
  await known.page.getByText('can’t update itself').waitFor()
  // Even when asked by hand, the app sent nothing to the cloud: it refuses before it looks.
  expect(cloud.requests).toEqual([])
  await known.page.evaluate(() => {
    location.hash = '#/settings?tab=about'
  })
  await known.page.getByRole('heading', { name: 'Updates' }).waitFor()
  if (SHOTS) await known.page.screenshot({ path: `${SHOTS}/about.png` })

  // A second app that is given no address for releases.
  const { page } = await startApp()
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('menuitem', { name: 'About Marnu' }).click()
  // `count()` doesn't wait, so the dialog has to be there before the absence of a word means
  // anything.
  await page.getByText('Version').first().waitFor()
  expect(await page.getByText(/updates|what’s new/i).count()).toBe(0)
  await cloud.close()
})

test('a restart cuts nothing off for who is signed out', async () => {
  const cloud = await startCloud()
  const { page } = await startApp({ env: { ...cloud.environment(), ...cloud.releases.environment() } })
  await signIn(page, cloud, 'ada@example.com')
  // A type leaves nothing behind at run time, so functions that are sent to the page may use it; a
  // constant from out here would be unknown there.
  type Bridge = { readonly hostBridge: HostBridge }
  // Logging out changes whose data the page shows. It is handed over as a function, so it starts
  // when `toNextOwner` calls it and not before.
  await toNextOwner(page, () =>
    page.evaluate(async () => {
      const { account } = (globalThis as unknown as Bridge).hostBridge
      const [ada] = (await account.listSaved()).accounts
      await account.logOut(ada?.accountKey ?? '')
    }),
  )
  const answers = await page.evaluate(async () => {
    const { account, isRelaunchBlocked } = (globalThis as unknown as Bridge).hostBridge
    // The two are asked in turn: first that nobody is signed in, then whether anything stands
    // against a restart in that state.
    return [(await account.initialize())?.mode, await isRelaunchBlocked()]
  })
  expect(answers).toEqual(['signed-out', false])
  await cloud.close()
})
