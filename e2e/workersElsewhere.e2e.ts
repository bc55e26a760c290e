/*
 * Links two apps through a test cloud and lets the lead on one computer give a task to a worker on
 * the other. One scripted model answers both agents, so its rules tell them apart by the text of
 * the user or of the tool result. The test follows the worker's question, cuts the line while the
 * worker answers, and expects the report of its end exactly once. Then the user adds a second
 * worker by hand and ends the team.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { addProviderForAll } from './support/allAgents'
import { until } from './support/app'
import { bash, openSession, say } from './support/conversation'
import { linkedApps } from './support/linkedApps'
import { modelServer } from './support/modelServer'
import { showRightSidebar } from './support/window'

/**
 * If set, this is the folder for the screenshots; without it none are taken.
 */
const SHOTS = process.env.SHOTS

test('a lead gives work to a computer elsewhere and hears of its end, over a line that is cut', async () => {
  // Filled in once the apps are linked. The rule that creates the worker reads it when the request
  // comes, so it must be set before the lead is told to share the work.
  let there = ''
  // The pattern for the birds refuses any text with `has finished`, so a report that names the
  // same task can't be taken for the task itself.
  const [cloud, model] = await Promise.all([
    startCloud(),
    modelServer([
      { user: /tester has finished:\s+Two checks fail/, answer: { text: 'Then I mend these two.' } },
      { toolResult: /worker_id/, answer: { text: 'The tester is at it.' } },
      { user: /^(?!.*has finished).*Count the birds/s, answer: { text: 'Seven birds.' } },
      bash('Run the checks', 'echo checked | tee checked.txt'),
      { toolResult: /checked/, answer: { text: ['Two checks', ' fail.'], delayMs: 1500 } },
      {
        user: 'share the work',
        answer: () => ({
          toolCalls: [
            {
              name: 'mcp__marnu_helper__call_tool',
              input: { name: 'create_worker', args: { label: 'tester', task: 'Run the checks', computer: there } },
            },
          ],
        }),
      },
    ]),
  ])
  // Registered before the apps start, so that cloud and model are closed also when a later step
  // fails.
  onTestFinished(async () => void (await Promise.all([cloud.close(), model.close()])))
  const [laptop, tower] = await linkedApps(cloud, 2)
  if (!laptop || !tower) throw new Error('both apps are needed')
  there = tower.deviceId
  // The worker runs on the other computer, which needs access to the model as well.
  await addProviderForAll(tower.page, model)
  const { page } = laptop
  await openSession(laptop, model)
  await showRightSidebar(page)
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Team' }).click()
  const panel = page.getByRole('tabpanel')
  await panel.getByRole('button', { name: 'Start a team' }).click()
  await panel.getByText('No workers yet').waitFor()

  await say(page, 'share the work')
  // The locator isn't bound to one question: it serves for the lead's here and, after the change
  // of conversation, for the worker's.
  const allow = page.getByRole('button', { name: 'Allow', exact: true })
  await allow.waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/awayQuestion.png` })
  await allow.click()
  const log = page.getByRole('log')
  await log.getByText('The tester is at it.').waitFor({ timeout: 60_000 })
  await panel.getByText('Waiting for you').waitFor({ timeout: 60_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/awayTeam.png` })
  // Kept for the way back, as the next click opens the worker's conversation in the same page.
  const lead = page.url()

  // The worker's own questions are answered here, too.
  await panel.getByRole('button', { name: /^tester/ }).click()
  await allow.waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/awayWorker.png` })
  await allow.click()
  await log.getByText('Two checks').waitFor()
  // The first half of the answer is on the screen and ` fail.` comes later, so the cut meets a
  // worker that isn't done. The report of its end has to get over the gap.
  cloud.deviceLink.cut(laptop.deviceId, 6000)
  await page.goto(lead)
  await log.getByText('Then I mend these two.').waitFor({ timeout: 60_000 })
  await panel.getByText('Done').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/awayDone.png` })
  // The request that carried the report is the only one whose user text may speak of it. A second
  // one would mean that the report was delivered again after the cut.
  const told = model.requests.filter(({ userText }) => /has finished/.test(userText))
  expect(told).toHaveLength(1)

  // The user himself can choose where a worker lives.
  await panel.getByRole('button', { name: 'Add worker' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Task').fill('Count the birds')
  await dialog.getByLabel('Computer').click()
  // Relies on the order of the list: the other computer is expected as its last entry.
  await page.getByRole('option').last().click()
  await dialog.getByLabel('Folder').waitFor()
  await dialog.getByRole('button', { name: /^Model: / }).click()
  await page
    .getByRole('option', { name: /Scripted model/ })
    .first()
    .click()
  // The name of the button changes with the choice, so this makes sure that the model is set
  // before the form is sent.
  await dialog.getByRole('button', { name: /^Model: Scripted model/ }).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/awayForm.png` })
  await dialog.getByRole('button', { name: 'Add worker' }).click()
  await log.getByText('Seven birds.').waitFor({ timeout: 60_000 })

  await panel.getByRole('button', { name: 'End team' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'End team' }).click()
  // The end has to travel to the other computer first, so its list is asked again and again until
  // the worker is gone.
  await until(
    'the worker to end there',
    async () => (await tower.page.getByRole('treeitem', { name: 'tester' }).count()) === 0,
  )
}, 200_000)
