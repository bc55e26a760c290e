import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { until } from './support/app'
import { bash, idle, leadToConversation, openSession, say } from './support/conversation'
import { linkedApps } from './support/linkedApps'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.MARNU_SHOTS

test('a session is begun on one computer, and goes on from another one over a line that breaks', async () => {
  const [cloud, model] = await Promise.all([
    startCloud(),
    modelServer([
      { user: 'greet me', answer: { text: 'Hello there.' } },
      bash('write the file', 'echo made > proof.txt'),
      bash('wait for ever', 'sleep 600'),
      { user: 'while away', answer: { text: 'I was waiting.' } },
      // The command that was stopped may have left a result.
      { user: 'while away', toolResult: /./, answer: { text: 'I was waiting.' } },
      { toolResult: /./, answer: { text: 'The turn is over.' } },
    ]),
  ])
  onTestFinished(async () => void (await Promise.all([cloud.close(), model.close()])))
  const [desktop, laptop] = await linkedApps(cloud, 2)
  if (!desktop || !laptop) throw new Error('both apps are needed')
  const folder = await openSession(desktop, model)
  await say(desktop.page, 'greet me')
  await desktop.page.getByRole('log').getByText('Hello there.').waitFor()
  await idle(desktop.page)

  const { page } = laptop
  const row = page
    .getByRole('treeitem')
    .filter({ hasText: /greet me|Hello/i })
    .last()
  await row.waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/linked-list.png` })
  await leadToConversation(page, () => row.click())
  await page.getByRole('log').getByText('Hello there.').waitFor()

  await say(page, 'write the file')
  const allow = page.getByRole('button', { name: 'Allow', exact: true })
  await allow.waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/linked-question.png` })
  cloud.deviceLink.cut(laptop.deviceId, 1500)
  await allow.click()
  await page.getByText('The turn is over.').waitFor()
  expect(fs.readFileSync(path.join(folder, 'proof.txt'), 'utf8')).toBe('made\n')
  await idle(page)

  await say(page, 'wait for ever')
  await page.getByText('Running sleep 600').first().waitFor()
  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  await idle(page)
  await idle(desktop.page)

  cloud.deviceLink.cut(laptop.deviceId, 6000)
  await say(page, 'while away')
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/linked-away.png` })
  await page.getByText('I was waiting.').waitFor()
  const asked = model.requests.filter(({ userText, toolNames }) => toolNames.length && userText.includes('while away'))
  expect(asked).toHaveLength(1)
  await until('both show the same', async () => {
    const texts = await Promise.all([page, desktop.page].map((one) => one.getByRole('log').innerText()))
    return texts.every((text) => text.includes('I was waiting.'))
  })
}, 200_000)
