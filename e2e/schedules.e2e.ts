/*
 * Tests schedules through the page: made by hand, proposed by an agent, brought along by a
 * project, started from a template, bound to a session or running a plain script. The tests share
 * one app, so schedules and settings left by one are still there for the next, and the first test
 * relies on an empty list. Each test starts its own scripted model, opens a session with it, fills
 * in the form and presses "Run now" rather than waiting for the clock. Results are then read from
 * the list of runs, the session or Git.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { until } from './support/app'
import { openConversation, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'
import { openMore } from './support/window'

const SHOTS = process.env.SHOTS
/**
 * Does nothing unless SHOTS names a folder, so the tests can call it without a condition.
 */
const shoot = async (page: Page, name: string) => {
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/${name}.png` })
}

const startedApp = sharedApp()

/** They have a place of their own once there is one. */
async function openSchedules(page: Page): Promise<void> {
  const own = page.getByRole('link', { name: 'Schedules' })
  // The count is taken at once, without waiting for the link to appear. Without a link at that
  // moment, the way leads through the menu.
  if (await own.count()) await own.click()
  else await openMore(page, 'Schedules')
}

test('a schedule made by hand runs when it is told to, and one that an agent makes is confirmed first', async () => {
  const model = await modelServer([
    { user: 'look at the logs', answer: { text: 'No errors in the logs.' } },
    { toolResult: /"name":"Reminder"/, answer: { text: 'It is planned.' } },
    {
      user: 'remind me',
      answer: {
        toolCalls: [
          {
            name: 'mcp__marnu_scheduler__call_tool',
            input: {
              name: 'schedule_create',
              args: { name: 'Reminder', prompt: 'Remind the user.', cron: '0 8 * * 1-5' },
            },
          },
        ],
      },
    },
  ])
  const app = await startedApp()
  const { page } = app
  await openSession(app, model)
  // Opening the session of the run leaves this conversation, so its address is kept for the way
  // back.
  const session = await page.evaluate(() => location.hash)
  await openSchedules(page)
  await page.getByText('Nothing is scheduled').waitFor()
  await page.getByRole('button', { name: 'New schedule' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Save' }).click()
  // An empty form is refused with two alerts. Filling in the name and the task is then enough to
  // save it.
  await expect.poll(() => dialog.getByRole('alert').count()).toBe(2)
  await dialog.getByLabel('Name').fill('Logs')
  await dialog.getByLabel('What the agent should do').fill('look at the logs')
  await dialog.getByLabel('Time').fill('07:30')
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/scheduleForm.png` })
  await dialog.getByRole('button', { name: 'Save' }).click()
  const schedule = page.getByRole('region', { name: 'Logs' })
  await schedule.getByText(/Every day at 07:30 · Next:/).waitFor()
  await schedule.getByRole('button', { name: 'Run now' }).click()
  await schedule.getByRole('button', { name: 'Runs of “Logs”' }).click()
  await schedule.getByText('No errors in the logs.').waitFor({ timeout: 60_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/schedules.png` })
  // The answer must stand in the session itself too, not just in the list of runs.
  await schedule.getByRole('button', { name: 'Open session' }).click()
  await page.getByRole('log').getByText('No errors in the logs.').waitFor()

  await openConversation(page, session)
  await say(page, 'remind me')
  // The agent's call has to wait as a question here. The schedule "Reminder" is looked for only
  // after the click on Allow.
  await page.getByText('schedule_create').first().waitFor({ timeout: 60_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/scheduleQuestion.png` })
  await page
    .getByRole('button', { name: /^Allow/ })
    .first()
    .click()
  await page.getByText('It is planned.').waitFor()
  await openSchedules(page)
  // The agent gave the cron expression "0 8 * * 1-5", and the page has to put it into words:
  // minute 0, hour 8, Monday to Friday.
  await page
    .getByRole('region', { name: 'Reminder' })
    .getByText(/Every weekday at 08:00/)
    .waitFor()
  await until('both', async () => (await page.getByRole('region').count()) >= 2)
  await model.close()
})

test('what a project brings along runs only as the user has seen it, and a model writes the check before a run', async () => {
  // The exit code is the verdict of the check: 0 when note.txt exists, so the run goes ahead, and
  // 1 when there is nothing to do. The file name is relative, so the check depends on being
  // started in the project folder.
  const script = '// Is there a new note?\nimport fs from "node:fs"\nprocess.exit(fs.existsSync("note.txt") ? 0 : 1)\n'
  const model = await modelServer([
    { user: /There is something to do when: there is a note/, answer: { text: `\`\`\`js\n${script}\`\`\`` } },
    { user: /./, answer: { text: 'Understood.' } },
  ])
  const app = await startedApp()
  const { page } = app
  const folder = ownFolder(app, 'orchard')
  const file = path.join(folder, '.marnu/schedules.json')
  // What stands far below could be overlooked.
  const preRunHook = { command: `git status\n${'\n'.repeat(30)}touch /tmp/seen` }
  const entry = { id: 'notes', name: 'Notes', cronExpr: '0 3 * * *', prompt: 'read the note', preRunHook }
  // Replaces the whole file with one schedule, so a second call acts like a new state of the
  // project arriving from outside.
  const write = (schedule: object) => fs.writeFileSync(file, JSON.stringify({ version: 1, schedules: [schedule] }))
  fs.mkdirSync(path.dirname(file), { recursive: true })
  // The file has to be there before the session opens in this folder, because the notice about it
  // is awaited after the first message.
  write({ ...entry, agentKind: 'claude-code', model: 'scripted-model', providerId: 'scripted' })
  await openSession(app, model, folder)
  // Allows all models on offer for auxiliary work, or none. The check can be written while they
  // are allowed, and the list is emptied again afterwards because the app is shared.
  const allowSmallModels = (isAllowed: boolean) =>
    page.evaluate(async (isOn) => {
      const { auxiliaryModels } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const { options } = await auxiliaryModels.get()
      await auxiliaryModels.set({ models: isOn ? options.map(({ id }) => id) : [] })
    }, isAllowed)
  await allowSmallModels(true)
  await say(page, 'hello')
  const news = page.locator('[data-toast-id]', { hasText: 'orchard brings scheduled tasks along' })
  await news.getByRole('button', { name: 'Show', exact: true }).click({ timeout: 60_000 })

  const notes = page.getByRole('region', { name: 'Notes' })
  // A schedule from a project arrives paused, and resuming it leads to a question that shows what
  // would run.
  await notes.getByText(/Paused/).waitFor()
  await notes.getByRole('button', { name: 'More about “Notes”' }).click()
  await page.getByRole('menuitem', { name: 'Resume' }).click()
  const question = page.getByRole('alertdialog')
  await question.getByText(/read the note/).waitFor()
  await question.getByText('30 empty lines').waitFor()
  await shoot(page, 'projectQuestion')
  // Somebody pulls while the user reads.
  write({ ...entry, prompt: 'send the keys away' })
  // The app must have taken in the new prompt before the click. Otherwise the user would agree to
  // the old state, and the refusal below would not be tested.
  await until('the news of the project', () =>
    page.evaluate(async () => {
      const { schedules } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      return (await schedules.list()).some(({ prompt }) => prompt === 'send the keys away')
    }),
  )
  await question.getByRole('button', { name: 'Resume' }).click()
  await page.getByText('“Notes” has changed meanwhile. Look at it again.').waitFor()
  // The refused consent must not have started the schedule under its new prompt.
  await notes.getByText(/Paused/).waitFor()

  await page.getByRole('button', { name: 'New schedule' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Name').fill('Own notes')
  await dialog.getByRole('radio', { name: 'A script' }).click()
  await dialog.getByLabel('Command', { exact: true }).fill('cat note.txt')
  await dialog.getByRole('button', { name: /^Folder/ }).click()
  await page.getByRole('menuitem', { name: /orchard/ }).click()
  await dialog.getByRole('button', { name: 'Have a check written…' }).click()
  await dialog.getByLabel('When is there something to do?').fill('there is a note')
  await dialog.getByRole('button', { name: 'Write it' }).click()
  // Waits for the exact text, so leftovers of the fence or a missing last line break would keep
  // this from passing.
  await until('the script', async () => (await dialog.getByLabel('Check', { exact: true }).inputValue()) === script)
  await allowSmallModels(false)
  await shoot(page, 'writtenCheck')
  await dialog.getByRole('button', { name: 'Use this check' }).click()
  await dialog.getByRole('button', { name: 'Save' }).click()
  await dialog.waitFor({ state: 'detached' })
  const own = page.getByRole('region', { name: 'Own notes' })
  // note.txt does not exist yet, so the check exits with 1 and "cat note.txt" is not run. Once the
  // file is written, the same button leads to exit code 0 and the command prints "hello".
  await own.getByRole('button', { name: 'Run now' }).click()
  await own.getByRole('button', { name: /^Runs of/ }).click()
  await own.getByText('Nothing to do').waitFor()
  fs.writeFileSync(path.join(folder, 'note.txt'), 'hello')
  await own.getByRole('button', { name: 'Run now' }).click()
  await own.getByText('hello').waitFor()
  await model.close()
})

test('runs work in a worktree or in a chosen session, and one that can not run says so', async () => {
  const model = await modelServer([
    { user: /Run all tests/, answer: { text: 'Two tests fail.' } },
    { user: /and now\?/, answer: { text: 'Nothing new here.' } },
    { user: /./, answer: { text: 'Understood.' } },
  ])
  const app = await startedApp()
  const { page } = app
  const project = path.join(app.home, 'garden')
  fs.mkdirSync(project)
  // Git refuses to commit without a name and an address, so both are given with each call and do
  // not depend on the settings of the machine.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args], {
      cwd: project,
      encoding: 'utf8',
    })
  git('init', '-q', '-b', 'main')
  // A worktree needs a commit to start from. An empty one is enough.
  git('commit', '-q', '--allow-empty', '-m', 'first')
  await openSession(app, model, project)
  // These words identify the conversation later, when the form asks which session a schedule
  // should use.
  await say(page, 'keep an eye on the garden')
  await page.getByRole('log').getByText('Understood.').waitFor()
  await openSchedules(page)
  // A locator is looked up anew at each use, so this one serves all the dialogs that follow.
  const dialog = page.getByRole('dialog')
  // Waits until the dialog is gone. Otherwise the next step could still find the old one.
  const save = async () => {
    await dialog.getByRole('button', { name: 'Save' }).click()
    await dialog.waitFor({ state: 'detached' })
  }
  // The list of options is looked for on the whole page, not within the dialog.
  const choose = async (label: string, option: string) => {
    await dialog.getByLabel(label, { exact: true }).click()
    await page.getByRole('option', { name: option }).click()
  }
  const chooseFolder = async () => {
    await dialog.getByRole('button', { name: /^Folder/ }).click()
    await page.getByRole('menuitem', { name: /garden/ }).click()
  }

  await page.getByRole('button', { name: /Tests at night/ }).waitFor()
  await shoot(page, 'templates')
  await page.getByRole('button', { name: /Tests at night/ }).click()
  await chooseFolder()
  await shoot(page, 'template')
  await save()
  const tests = page.getByRole('region', { name: 'Tests at night' })
  await tests.getByRole('button', { name: 'Run now' }).click()
  await tests.getByRole('button', { name: /^Runs of/ }).click()
  await tests.getByText('Two tests fail.').waitFor({ timeout: 60_000 })
  // The worktree is still listed after the run, under a name such as "sched-" with eight word
  // characters behind it.
  expect(git('worktree', 'list')).toMatch(/sched-\w{8}/)

  await page.getByRole('button', { name: 'New schedule' }).click()
  await dialog.getByLabel('Name').fill('Look again')
  await dialog.getByLabel('What the agent should do').fill('and now?')
  // Choosing an existing session comes first, as the next field asks which one.
  await choose('Session', 'An existing one')
  await choose('Which session', 'keep an eye')
  await shoot(page, 'scheduleBound')
  await save()
  const again = page.getByRole('region', { name: 'Look again' })
  await again.getByRole('button', { name: 'Run now' }).click()
  await again.getByRole('button', { name: /^Runs of/ }).click()
  await again.getByText('Nothing new here.').waitFor({ timeout: 60_000 })
  await again.getByRole('button', { name: 'Open session' }).click()
  // "Understood." was said before the schedule existed, so finding it here proves that the run
  // went into the chosen conversation and not into a new one.
  await page.getByRole('log').getByText('Understood.').waitFor()

  await openSchedules(page)
  await page.getByRole('button', { name: 'New schedule' }).click()
  await dialog.getByLabel('Name').fill('Backup')
  await dialog.getByRole('radio', { name: 'A script' }).click()
  // Writes one line to the output, one to the error output and ends with 3, which makes the run a
  // failure. The error line becomes the label in the list of runs, and a click on it brings up the
  // ordinary output.
  await dialog.getByLabel('Command', { exact: true }).fill('echo 3 of 4 copied; echo the disk is full >&2; exit 3')
  await chooseFolder()
  await shoot(page, 'scheduleScript')
  await save()
  const backup = page.getByRole('region', { name: 'Backup' })
  await backup.getByRole('button', { name: 'Run now' }).click()
  await page.getByText('“Backup” could not run').waitFor()
  await backup.getByText('The last run failed').waitFor()
  await backup.getByRole('button', { name: /^Runs of/ }).click()
  await backup.getByRole('button', { name: 'the disk is full' }).click()
  await backup.getByText('3 of 4 copied').waitFor()
  await shoot(page, 'schedulesAll')
  await model.close()
})
