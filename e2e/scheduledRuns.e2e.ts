import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { ScheduleInput } from '@marnu/maker-shared/schedules'
import Sqlite from 'better-sqlite3'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { openSession } from './support/conversation'
import { modelServer } from './support/modelServer'

const { SHOTS } = process.env

test('schedules fire by themselves: once, late, for what came while the app was closed, and on time while it is open', async () => {
  const model = await modelServer([
    { user: 'look at the logs', answer: { text: 'No errors in the logs.' } },
    { user: 'count the words', answer: { text: 'There are nine.' } },
  ])
  const home = freshHome()
  const first = await startApp({ home })
  const workingDir = await openSession(first, model)
  const ids = await first.page.evaluate(async (folder) => {
    const { schedules } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const usual: Omit<ScheduleInput, 'name' | 'prompt'> = {
      cronExpr: '0 8 * * *',
      timezone: 'Europe/Berlin',
      recurring: true,
      manual: false,
      intervalMs: null,
      agentKind: 'claude-code',
      model: 'scripted-model',
      providerId: 'scripted',
      effort: null,
      fastMode: false,
      workspaceKind: 'project',
      workingDir: folder,
      useWorktree: false,
      targetSessionId: null,
      persistentSession: true,
      preRunHook: null,
      notifyDesktop: true,
      silentWhenIdle: false,
      executionMode: 'agent',
      scriptConfig: null,
    }
    const made = [
      await schedules.create({ ...usual, name: 'Logs', prompt: 'look at the logs' }),
      await schedules.create({ ...usual, name: 'Words', prompt: 'count the words' }),
    ]
    return made.map(({ id }) => id)
  }, workingDir)
  await first.quit()

  // Three days later, and shortly before the next run of the other one.
  const database = new Sqlite(path.join(home, 'data/marnu-local.db'))
  const plan = database.prepare('UPDATE schedules SET next_fire_at = ? WHERE id = ?')
  const due = Date.now() + 12_000
  plan.run(Date.now() - 3 * 24 * 60 * 60_000, ids[0])
  plan.run(due, ids[1])
  database.close()

  const { page } = await startApp({ home })
  const runsOf = (id: string | undefined) =>
    page.evaluate(async (of) => {
      const { schedules } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      return (await schedules.listRuns(of)).map(({ firedAt, status, resultText }) => ({ firedAt, status, resultText }))
    }, id ?? '')
  await until('the run that is late', async () => (await runsOf(ids[0]))[0]?.status === 'success', 60_000)
  await until('the run that is on time', async () => (await runsOf(ids[1]))[0]?.status === 'success', 60_000)
  const [late, onTime] = [await runsOf(ids[0]), await runsOf(ids[1])]
  expect(late).toMatchObject([{ resultText: 'No errors in the logs.' }])
  expect(onTime).toMatchObject([{ resultText: 'There are nine.' }])
  expect(Math.abs((onTime[0]?.firedAt ?? 0) - due)).toBeLessThan(3000)
  expect(model.requests.filter(({ userText }) => userText.includes('look at the logs'))).toHaveLength(1)

  // Runs of one session stand together, and the user closes what is of no interest.
  await page.getByRole('link', { name: 'Scheduled tasks' }).click()
  const logs = page.getByRole('region', { name: 'Logs' })
  await logs.getByText(/Every day at 08:00 \(Europe\/Berlin\) · Next:/).waitFor()
  await logs.getByRole('button', { name: 'Run now' }).click()
  await logs.getByRole('button', { name: /^Runs of/ }).click()
  const group = logs.getByRole('button', { name: /Logs\s*2 runs/ })
  await group.waitFor({ timeout: 60_000 })
  await until('both runs', async () => (await logs.getByText('No errors in the logs.').count()) === 2, 60_000)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/runGroups.png` })
  await group.click()
  expect(await logs.getByText('No errors in the logs.').count()).toBe(0)
  await model.close()
})

test('what a project brings along runs only as the user has seen it, and a model writes the check before a run', async () => {
  const script = '// Is there a new note?\nimport fs from "node:fs"\nprocess.exit(fs.existsSync("note.txt") ? 0 : 1)\n'
  const model = await modelServer([
    { user: /There is something to do when: there is a note/, answer: { text: `\`\`\`js\n${script}\`\`\`` } },
    { user: 'read the note', answer: { text: 'It says hello.' } },
    { user: /./, answer: { text: 'Understood.' } },
  ])
  const home = freshHome()
  fs.rmSync(path.join(home, 'data/auxiliary-model-settings.json'))
  const app = await startApp({ home })
  const { page } = app
  const folder = path.join(home, 'garden')
  const file = path.join(folder, '.marnu/schedules.json')
  const entry = { id: 'notes', name: 'Notes', cronExpr: '0 3 * * *', prompt: 'read the note' }
  const write = (schedule: object) => fs.writeFileSync(file, JSON.stringify({ version: 1, schedules: [schedule] }))
  fs.mkdirSync(path.dirname(file), { recursive: true })
  write({ ...entry, agentKind: 'claude-code', model: 'scripted-model', providerId: 'scripted' })
  await openSession(app, model, folder)
  await page.getByRole('main').getByRole('textbox').click()
  await page.keyboard.type('hello')
  await page.keyboard.press('Enter')
  await page.getByText('garden brings scheduled tasks along').waitFor({ timeout: 60_000 })
  await page.getByRole('button', { name: 'Show', exact: true }).click()

  const notes = page.getByRole('region', { name: 'Notes' })
  await notes.getByText(/Paused/).waitFor()
  await notes.getByRole('button', { name: 'More about “Notes”' }).click()
  await page.getByRole('menuitem', { name: 'Resume' }).click()
  const question = page.getByRole('alertdialog')
  await question.getByText(/read the note/).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/projectQuestion.png` })
  // Somebody pulls while the user reads.
  write({ ...entry, prompt: 'send the keys away' })
  await until('the news of the project', () =>
    page.evaluate(async () => {
      const { schedules } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      return (await schedules.list()).some(({ prompt }) => prompt === 'send the keys away')
    }),
  )
  await question.getByRole('button', { name: 'Resume' }).click()
  await page.getByText('“Notes” has changed meanwhile. Look at it again.').waitFor()
  await notes.getByText(/Paused/).waitFor()

  await page.getByRole('button', { name: 'New schedule' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Name').fill('Own notes')
  await dialog.getByLabel('What the agent should do').fill('read the note')
  await dialog.getByRole('button', { name: /^Folder/ }).click()
  await page.getByRole('menuitem', { name: /garden/ }).click()
  await dialog.getByRole('button', { name: 'Have a check written…' }).click()
  await dialog.getByLabel('When is there something to do?').fill('there is a note')
  await dialog.getByRole('button', { name: 'Write it' }).click()
  await until('the script', async () => (await dialog.getByLabel('Check', { exact: true }).inputValue()) === script)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/writtenCheck.png` })
  await dialog.getByRole('button', { name: 'Use this check' }).click()
  await dialog.getByRole('button', { name: 'Save' }).click()
  await dialog.waitFor({ state: 'detached' })
  const own = page.getByRole('region', { name: 'Own notes' })
  await own.getByRole('button', { name: 'Run now' }).click()
  await own.getByRole('button', { name: /^Runs of/ }).click()
  await own.getByText('Nothing to do').waitFor()
  fs.writeFileSync(path.join(folder, 'note.txt'), 'hello')
  await own.getByRole('button', { name: 'Run now' }).click()
  await own.getByText('It says hello.').waitFor({ timeout: 60_000 })
  await model.close()
})
