/*
 * Plays whole rounds of teamwork against a scripted model: a lead calls a helper tool, workers do
 * their turns, and their reports come back to the lead as new user messages. The rules of the
 * model server tell lead and workers apart by the text of their requests, so the wording of tasks,
 * answers and reports has to fit together. The first test also walks through the team panel by
 * hand; the second mixes three kinds of agent. Both get their app from the same shared starter,
 * with pi installed and Codex on the PATH.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { installPi, openSessionWith, shellCall } from './support/allAgents'
import { until } from './support/app'
import { openSession, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer, type Rule } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'
import { showRightSidebar } from './support/window'

const startedApp = sharedApp({
  prepare: installPi,
  env: { PATH: pathWith(path.dirname(codexProgram)) },
})

/**
 * A folder for pictures of the panel. When the variable is not set, the tests run the same and
 * take none.
 */
const SHOTS = process.env.SHOTS

/**
 * Opens a new tab by way of the menu. The locator it returns is looked up anew at each use, so it
 * follows the panel through its changes.
 */
async function openTeamPanel(page: Page): Promise<Locator> {
  await showRightSidebar(page)
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Team' }).click()
  return page.getByRole('tabpanel')
}

test('a lead gives a part of its work to a worker and hears of its end', async () => {
  // One round goes through the rules from below: 'share the work' brings the tool call, its result
  // with a worker_id is answered by the lead, the worker hears 'Run the checks', and its report
  // goes to the lead. The two pieces of the worker's answer join to 'Two checks fail', which the
  // rule for the report looks for. The delay of 1500 ms leaves time to see the worker as
  // 'Working'.
  const model = await modelServer([
    { user: 'Run the checks', answer: { text: ['Two checks', ' fail.'], delayMs: 1500 } },
    { user: /tester has finished:\s+Two checks fail/, answer: { text: 'Then I mend these two.' } },
    { toolResult: /worker_id/, answer: { text: 'The tester is at it.' } },
    {
      user: 'share the work',
      answer: {
        toolCalls: [
          {
            name: 'mcp__marnu_helper__call_tool',
            input: { name: 'create_worker', args: { label: 'tester', role: 'tester', task: 'Run the checks' } },
          },
        ],
      },
    },
  ])
  const app = await startedApp()
  const { page } = app
  const project = ownFolder(app)
  const identity = ['-c', 'user.name=T', '-c', 'user.email=t@localhost']
  // The worktree further down needs a commit to start from, and an empty one is enough. The name
  // and address come with the command, so no git configuration has to exist.
  for (const args of [
    ['init', '-q'],
    [...identity, 'commit', '-q', '--allow-empty', '-m', 'first'],
  ]) {
    execFileSync('git', args, { cwd: project })
  }
  await openSession(app, model, project)
  const panel = await openTeamPanel(page)
  await panel.getByText('No team yet').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/teamNone.png` })
  await panel.getByRole('button', { name: 'Start a team' }).click()
  await panel.getByText('No workers yet').waitFor()

  await say(page, 'share the work')
  await panel.getByText('Working').waitFor({ timeout: 60_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/team.png` })
  const log = page.getByRole('log')
  await log.getByText('Then I mend these two.').waitFor({ timeout: 60_000 })
  await panel.getByText('Done').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/teamDone.png` })

  await panel.getByRole('button', { name: 'Add worker' }).click()
  const dialog = page.getByRole('dialog')
  // The task is still empty here, so the dialog must stay open and say so.
  await dialog.getByLabel('Name').fill('no good name')
  await dialog.getByRole('button', { name: 'Add worker' }).click()
  await dialog.getByText('Say what it should do.').waitFor()
  await dialog.getByLabel('Task').fill('Write the notes')
  // What was written outlives the dialog.
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await panel.getByText('A task for a new worker is not sent yet.').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/teamUnsent.png` })
  await panel.getByRole('button', { name: 'Go on writing' }).click()
  expect(await dialog.getByLabel('Task').inputValue()).toBe('Write the notes')
  // With the name left empty, the branch is called after the task: 'Write the notes' becomes
  // marnu/write-the-notes.
  await dialog.getByLabel('Name').fill('')
  await dialog.getByRole('checkbox', { name: 'Fresh worktree' }).click()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/teamForm.png` })
  await dialog.getByRole('button', { name: 'Add worker' }).click()
  await panel.getByText(/marnu\/write-the-notes/).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/teamWorktree.png` })

  await panel.getByRole('button', { name: 'End team' }).click()
  // The button that confirms has the same name as the one in the panel, so it is looked up inside
  // the alert dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'End team' }).click()
  await panel.getByText('No team yet').waitFor()
  await page.getByRole('treeitem', { name: 'tester' }).waitFor({ state: 'detached' })
  await model.close()
})

test('a team of Codex and pi does the work that Claude Code shares out', async () => {
  const call = (name: string, args: object) => ({
    toolCalls: [{ name: 'mcp__marnu_helper__call_tool', input: { name, args } }],
  })
  const workers = [
    { label: 'writer', agent: 'codex', model: 'scripted-model', task: 'Write the list of birds' },
    { label: 'counter', agent: 'pi', model: 'scripted-model', task: 'Write the list of fish' },
  ]
  // Two rules for one worker. The first lets it write a file, for example `echo birds >
  // birds.txt`, and holds for one request. The second fits any tool result, as /^/ matches every
  // text, so `when` has to find the task in the body to keep the two workers apart.
  const work = (user: string, what: string, answer: string): Rule[] => [
    {
      user,
      times: 1,
      answer: ({ toolNames }) => ({ toolCalls: [shellCall(toolNames, `echo ${what} > ${what}.txt`)] }),
    },
    { toolResult: /^/, when: ({ body }) => JSON.stringify(body).includes(user), answer: { text: answer } },
  ]
  // The lead's request carries both tasks too, as arguments of its own call, so the workers'
  // second rules would fit its tool result as well. The rule for user_report therefore stands
  // ahead of them.
  const model = await modelServer([
    { toolResult: /user_report/, answer: { text: 'Both are at it.' } },
    ...work('Write the list of birds', 'birds', 'The birds are listed.'),
    ...work('Write the list of fish', 'fish', 'The fish are listed.'),
    // The second report finds the first one said already.
    {
      user: /has finished/,
      // The reports may come in either order. The body holds the conversation so far, so with one
      // report in it the answer is 'One more to come.', and with both it is the closing line that
      // the test waits for.
      answer: ({ body }) => {
        const said = JSON.stringify(body)
        const isDone = ['birds', 'fish'].every((what) => said.includes(`The ${what} are listed.`))
        return { text: isDone ? 'All lists are written.' : 'One more to come.' }
      },
    },
    // Last: what the workers hear names the session that it comes from.
    { user: 'share the work', answer: call('create_workers', { workers }) },
  ])
  const app = await startedApp()
  const { page } = app
  const folder = await openSessionWith('claude-code', app, model)
  // Starts the team through the bridge instead of the panel. The id of the session is what follows
  // the last slash of the hash. It must be done before the lead is asked to share the work.
  await page.evaluate(async () => {
    const { teams } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    await teams.start(location.hash.split('/').at(-1) ?? '')
  })
  await say(page, 'share the work')
  await page.getByRole('log').getByText('All lists are written.').waitFor({ timeout: 90_000 })
  expect(['birds', 'fish'].map((name) => fs.readFileSync(path.join(folder, `${name}.txt`), 'utf8').trim())).toEqual([
    'birds',
    'fish',
  ])
  const panel = await openTeamPanel(page)
  // Exact, so that a longer text with 'Done' in it does not count as one of the two workers.
  await until('both to be done', async () => (await panel.getByText('Done', { exact: true }).count()) === 2)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/teamOfTwo.png` })
  await model.close()
})
