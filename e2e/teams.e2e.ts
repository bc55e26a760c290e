import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { test } from 'vitest'
import { startApp } from './support/app'
import { openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('a lead gives a part of its work to a worker and hears of its end', async () => {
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
  const app = await startApp()
  const { page } = app
  const project = path.join(app.home, 'project')
  fs.mkdirSync(project)
  const identity = ['-c', 'user.name=T', '-c', 'user.email=t@localhost']
  for (const args of [
    ['init', '-q'],
    [...identity, 'commit', '-q', '--allow-empty', '-m', 'first'],
  ]) {
    execFileSync('git', args, { cwd: project })
  }
  await openSession(app, model, project)
  await page.getByRole('button', { name: 'Show right sidebar' }).click()
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Team' }).click()
  const panel = page.getByRole('tabpanel')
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
  await dialog.getByLabel('Name').fill('no good name')
  await dialog.getByRole('button', { name: 'Add worker' }).click()
  await dialog.getByText('Say what it should do.').waitFor()
  await dialog.getByLabel('Task').fill('Write the notes')
  await dialog.getByLabel('Name').fill('')
  await dialog.getByRole('checkbox', { name: 'Fresh worktree' }).click()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/teamForm.png` })
  await dialog.getByRole('button', { name: 'Add worker' }).click()
  await panel.getByText(/marnu\/write-the-notes/).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/teamWorktree.png` })

  await panel.getByRole('button', { name: 'End team' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'End team' }).click()
  await panel.getByText('No team yet').waitFor()
  await page.getByRole('treeitem', { name: 'tester' }).waitFor({ state: 'detached' })
  await model.close()
})
