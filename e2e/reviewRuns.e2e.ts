/*
 * Drives the app against a scripted model to test the /review command when it finishes and when it
 * is cut short. The model server starts first, openChangedProject then opens a session in a Git
 * folder with two new files, and the test types /review as a user would. The checks afterwards
 * compare the page, the folder on disk and the requests that the model server has recorded.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { freshHome, type RunningApp, startApp } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { type ModelServer, modelServer, type Rule } from './support/modelServer'

/** How the reviewer is addressed, and nobody else. */
const REVIEWER = '独立的代码审查者'
/**
 * An answer of 300 delayed pieces, so that the review is still under way when the second test
 * stops it or kills the app.
 */
const slowReview: Rule = { user: REVIEWER, answer: { text: Array.from({ length: 300 }, () => 'hm '), delayMs: 200 } }

/**
 * Nothing is committed, so both files are new to Git and the reviewer has to be shown them as
 * added lines, such as "+export const sum". HOME and GIT_CONFIG_NOSYSTEM keep the Git settings of
 * the machine out.
 */
async function openChangedProject(app: RunningApp, model: ModelServer): Promise<string> {
  const folder = await openSession(app, model)
  const environment = { PATH: process.env.PATH, HOME: app.home, GIT_CONFIG_NOSYSTEM: '1' }
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, env: environment, stdio: 'pipe' })
  git('init', '-q')
  fs.writeFileSync(path.join(folder, 'sum.js'), 'export const sum = (a, b) => a - b\n')
  fs.writeFileSync(path.join(folder, '.env'), 'TOKEN=abc123\n')
  return folder
}

test('a second agent that can only read reviews the changes, and the working agent gets the findings once', async () => {
  const write = (name: string) => ({ file_path: path.join(folder, name), content: 'changed by the reviewer' })
  // The model server needs its rules before the app has opened a session, so the folder is not
  // known yet. The reviewer's answer is therefore a function, which reads this variable when the
  // request comes in.
  let folder = ''
  const model = await modelServer([
    { user: '[Review result]', answer: { text: 'The finding is handled.' } },
    {
      user: REVIEWER,
      answer: () => ({
        toolCalls: [
          { name: 'Read', input: { file_path: path.join(folder, 'sum.js') } },
          { name: 'Grep', input: { pattern: 'TOKEN|sum', path: folder, output_mode: 'content' } },
          { name: 'Read', input: { file_path: path.join(folder, '.env') } },
          { name: 'Write', input: write('sum.js') },
          { name: 'Write', input: write('new.js') },
          { name: 'Edit', input: { file_path: path.join(folder, 'sum.js'), old_string: 'a - b', new_string: 'a' } },
          { name: 'Bash', input: { command: 'touch made-by-command', description: 'make a file' } },
        ],
      }),
    },
    { toolResult: 'a - b', answer: { text: '**sum.js:1** subtracts instead of adding.' } },
  ])
  const app = await startApp()
  const { page } = app
  folder = await openChangedProject(app, model)
  await say(page, 'add two numbers')
  await page.getByText('ok', { exact: true }).waitFor()
  await idle(page)

  await say(page, '/review the arithmetic')
  const card = page.getByRole('region', { name: 'Review by another agent' })
  await card.getByText('subtracts instead of adding').waitFor()
  await page.getByText('The finding is handled.').waitFor()
  await idle(page)

  expect(fs.readdirSync(folder).sort()).toEqual(['.env', '.git', 'sum.js'])
  expect(fs.readFileSync(path.join(folder, 'sum.js'), 'utf8')).toBe('export const sum = (a, b) => a - b\n')
  const asked = model.requests.filter(({ userText }) => userText.includes(REVIEWER))
  for (const part of ['add two numbers', 'the arithmetic', '+export const sum']) {
    expect(asked[0]?.userText).toContain(part)
  }
  const results = model.requests.flatMap(({ toolResults }) => toolResults)
  // Of the seven calls, reading sum.js and the search go through. Reading .env, the two writes,
  // the edit and the command are refused, which makes five.
  expect(results.filter((text) => /No such tool|only permits read-only|is denied/.test(text))).toHaveLength(5)
  expect(results.join('\n')).toContain('sum.js:1:')
  // The search pattern also matches the TOKEN line in .env, so this covers the search as well as
  // the direct read and the diff.
  expect(JSON.stringify(model.requests)).not.toContain('abc123')
  const handed = model.requests.filter(({ userText }) => userText.includes('[Review result]'))
  expect(handed).toHaveLength(1)
  expect(handed[0]?.userText).toContain('subtracts instead of adding')
  expect(await runningSessions(app)).toBe(1)
  await model.close()
})

test('a review that is stopped, or that the end of the app breaks off, says so and leaves nothing to the agent', async () => {
  const home = freshHome()
  const model = await modelServer([slowReview])
  const app = await startApp({ home })
  await openChangedProject(app, model)
  await say(app.page, '/review')
  await app.page.getByRole('button', { name: 'Stop the review' }).click()
  await app.page.getByText('You stopped the review.', { exact: true }).first().waitFor()
  // This test sends no ordinary message, so once the reviewer has ended no session is active.
  await expect.poll(() => runningSessions(app)).toBe(0)

  await say(app.page, '/review')
  await expect.poll(() => model.requests.length, { timeout: 20_000 }).toBeGreaterThan(0)
  await app.page.getByRole('button', { name: 'Stop the review' }).waitFor()
  await app.kill()
  const again = await startApp({ home })
  await again.page.getByRole('treeitem', { name: 'Untitled session' }).click()
  await again.page.getByText('broken off when the app closed').first().waitFor()
  expect(await again.page.getByRole('button', { name: 'Stop the review' }).count()).toBe(0)
  expect(model.requests.filter(({ userText }) => userText.includes('[Review result]'))).toEqual([])
  expect(fs.readdirSync(path.join(home, 'project')).sort()).toEqual(['.env', '.git', 'sum.js'])
  await model.close()
})

/**
 * Runs inside the page, where the bridge lives, and hands back just the number. The tests above
 * can use it because their bodies run after the module has loaded.
 */
const runningSessions = ({ page }: RunningApp) =>
  page.evaluate(async () => {
    const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    return (await maker.listActive()).length
  })
