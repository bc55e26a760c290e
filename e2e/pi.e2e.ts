/*
 * Runs pi as an agent of the app against a scripted model server: first through a turn, a stop, a
 * restart and the deletion of its session, then with a skill, subagents and a host that is killed.
 * The launcher of pi has to lie in the home before the app starts, and the provider has to be
 * saved before its model can be chosen. What the page shows is held against traces elsewhere:
 * files in the project, the bodies that the model received, the session records and the processes
 * in /proc.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, type RunningApp, startApp, until } from './support/app'
import { idle, say } from './support/conversation'
import { type ModelServer, modelServer } from './support/modelServer'
import { chooseFolder } from './support/window'

/**
 * Pictures are taken only if this is set, and go to the folder that it names.
 */
const { SHOTS } = process.env
const agents = path.resolve(import.meta.dirname, 'agents/node_modules')

test('a session with pi: chosen for a new session, asked, stopped, and gone on with after a restart', async () => {
  const home = freshHome()
  installPi(home)
  const write = { name: 'write', input: { path: 'made.txt', content: 'by pi' } }
  const model = await modelServer([
    { user: 'make a file', answer: { toolCalls: [write] } },
    { toolResult: /./, answer: { text: ['I made **made.txt**', ' for you.'] } },
    { user: 'take your time', answer: { text: Array.from({ length: 300 }, (_, index) => `${index}th `), delayMs: 50 } },
  ])
  const app = await startApp({ home })
  const { page } = app
  await addProvider(page, model)
  await page.getByRole('button', { name: 'Model: Scripted model' }).click()
  await page.getByRole('radio', { name: /^pi/ }).check()
  await page.keyboard.press('Escape')
  const folder = await makeProject(app)
  await say(page, 'make a file')
  // Before its first answer pi is looked for, asked for its version and started.
  await page.getByRole('button', { name: 'Allow', exact: true }).click({ timeout: 40_000 })
  // The script sends this in two pieces with Markdown stars around the name; the page has to show
  // one sentence without them.
  await page.getByText('I made made.txt for you.').waitFor()
  expect(fs.readFileSync(path.join(folder, 'made.txt'), 'utf8')).toBe('by pi')
  await idle(page)

  await say(page, 'take your time')
  // Escape must come while the answer is still being written, so the test waits for an early piece
  // of the 300 first.
  await page.getByText('5th').waitFor()
  await page.keyboard.press('Escape')
  await page.getByText('Stopped before the agent was done').waitFor()
  await app.quit()

  // The same home, so the conversation has to come from what the first run left on disk. The model
  // server keeps running, as the saved provider points to its address.
  const again = await startApp({ home })
  await again.page.getByText('I made made.txt for you.').waitFor()
  await say(again.page, 'what did I ask?')
  await again.page.getByText('ok', { exact: true }).waitFor()
  // The new question does not contain these words, so they can only come from the conversation
  // before the restart.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('make a file')
  await idle(again.page)

  await say(again.page, '/pi version')
  await again.page.getByText(/^This is pi \d/).waitFor()
  await say(again.page, '/export "what we said.html"')
  await again.page.getByRole('button', { name: path.join(folder, 'what we said.html') }).waitFor()
  expect(fs.readFileSync(path.join(folder, 'what we said.html'), 'utf8')).toContain('<html')

  const records = () => fs.readdirSync(path.join(again.dataDir, 'pi/sessions'))
  // Still one record after two runs of the app: the session was gone on with, not begun anew.
  expect(records()).toHaveLength(1)
  await again.page.evaluate(async () => {
    const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    // Takes the third part of the hash: “#/a/b?c” splits into “#”, “a”, “b” and “c”, which gives
    // “b”.
    const id = location.hash.split(/[/?]/)[2] ?? ''
    await localDb.sessions.setStatus(id, 'deleted')
  })
  // The record may go a little after the status is set, so the folder is read again until it is
  // empty.
  await until('the end of its record', async () => !records().length)
  await model.close()
})

test("pi has the user's skills and subagents, and nothing of them outlives the app", async () => {
  const home = freshHome()
  installPi(home)
  const skill = path.join(home, '.claude/skills/tidy/SKILL.md')
  fs.mkdirSync(path.dirname(skill), { recursive: true })
  fs.writeFileSync(skill, '---\nname: tidy\ndescription: Tidies up\n---\nPut everything away.')
  const delegate = (input: Readonly<Record<string, unknown>>) => ({ toolCalls: [{ name: 'marnu_subagent', input }] })
  const wait = { name: 'bash', input: { command: 'sleep 321' } }
  // Subagents talk to the same server, so their prompts stand here as user texts. “Put everything
  // away” is the body of the skill and not what is typed, so the first entry answers only if the
  // skill was really handed over.
  const model = await modelServer([
    { user: 'Put everything away', answer: delegate({ description: 'Look for dust', prompt: 'where is it' }) },
    { user: 'where is it', answer: { text: 'Under the bed.' } },
    { toolResult: 'Under the bed', answer: { text: 'It is clean now.' } },
    { user: 'And who put it there', answer: { text: 'The cat did.' } },
    { user: 'meanwhile', answer: delegate({ description: 'Stay awake', prompt: 'stay', background: true }) },
    { user: 'stay', answer: { toolCalls: [wait] } },
    { toolResult: 'launched', answer: { text: 'It stays awake.' } },
  ])
  const app = await startApp({ home })
  const { page } = app
  await addProvider(page, model)
  await page.getByRole('button', { name: 'Model: Scripted model' }).click()
  await page.getByRole('radio', { name: /^pi/ }).check()
  await page.keyboard.press('Escape')
  const folder = await makeProject(app)
  await page.getByRole('main').getByRole('textbox').click()
  await page.keyboard.type('/tid')
  await page.getByRole('option', { name: /tidy/ }).waitFor()
  // The first Enter picks the skill from the list; the one after “now” sends the message.
  await page.keyboard.press('Enter')
  await page.keyboard.type('now')
  await page.keyboard.press('Enter')
  await page.getByText('It is clean now.').waitFor({ timeout: 40_000 })
  await idle(page)
  await page.getByRole('button', { name: /Look for dust/ }).click()
  await page.getByRole('textbox', { name: 'Go on with this subagent' }).fill('And who put it there?')
  await page.keyboard.press('Enter')
  await page.getByText('The cat did.').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/resumed.png` })
  const asked = page.getByRole('heading', { name: 'Task' })
  // One heading for the prompt of the agent and one for what the user added.
  expect(await asked.count()).toBe(2)
  await page.getByRole('button', { name: 'Back to the conversation' }).click()
  await until('its agent to hear of it', async () => JSON.stringify(model.requests.at(-1)?.body).includes('has ended'))
  await idle(page)

  await say(page, 'meanwhile')
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('It stays awake.').waitFor()
  const left = () => running(folder)
  // Waits until the command runs, as otherwise there would be nothing yet that could outlive the
  // app.
  await until('the command of the subagent', async () => left().some((line) => line.startsWith('sleep')))
  // Two processes of pi: the one of the session and the one of the subagent in the background.
  expect(left().filter((line) => line.startsWith('pi '))).toHaveLength(2)
  // SIGKILL cannot be caught, so the host gets no chance to end its children on the way out.
  app.host.kill('SIGKILL')
  await until(
    'the end of all of them',
    async () => !left().length,
    15_000,
    () => left().join('\n'),
  )
  await model.close()
})

/** The command lines of what works in this folder. */
function running(folder: string): string[] {
  // Needs Linux: the folders in /proc with a number for a name are the processes.
  const pids = fs.readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  return pids.flatMap((pid) => {
    try {
      // The link holds the resolved path, so `folder` must not lead through a symbolic link.
      // Reading it also throws for processes of other users, which are left out in the same way as
      // ended ones.
      const isThere = fs.readlinkSync(`/proc/${pid}/cwd`) === folder
      // The arguments are separated by NUL bytes; with spaces instead, the waiting command reads
      // “sleep 321 ” and can be found by its beginning.
      return isThere ? fs.readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ') : []
    } catch {
      return [] // It has just ended.
    }
  })
}

/** As whoever works with it in the terminal has it. */
function installPi(home: string): void {
  const node = path.join(agents, `node-${process.platform}-${process.arch}/bin/node`)
  const script = path.join(agents, '@earendil-works/pi-coding-agent/dist/bundle/cli.js')
  const folder = path.join(home, '.local/bin')
  fs.mkdirSync(folder, { recursive: true })
  // `exec` puts node in the place of the shell, so no extra process stands between the app and pi.
  // The mode makes the file executable.
  fs.writeFileSync(path.join(folder, 'pi'), `#!/bin/sh\nexec "${node}" "${script}" "$@"\n`, { mode: 0o755 })
}

/** One whose model several agents can use. */
const addProvider = (page: Page, { url }: ModelServer) =>
  page.evaluate(async (baseUrl) => {
    // This runs in the page, where nothing of the test's scope exists, so the address comes in as
    // an argument.
    const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const models = [{ id: 'scripted-model', name: 'Scripted model', contextWindow: 200_000 }]
    const runtime = { baseUrl, wireProtocol: 'anthropic-messages' as const, models }
    const runtimes = { 'claude-code': runtime, pi: runtime }
    await maker.saveCustomProvider({
      provider: { id: 'scripted', name: 'Scripted', auth: { method: 'apiKey' }, runtimes },
      apiKeys: { 'claude-code': 'dummy-key', pi: 'dummy-key' },
    })
  }, url)

async function makeProject(app: RunningApp): Promise<string> {
  const folder = path.join(app.home, 'project')
  // Throws if the folder exists, so this works once for a home.
  fs.mkdirSync(folder)
  await chooseFolder(app, folder)
  return folder
}
