/*
 * Two end-to-end tests run a pair of linked apps against one scripted cloud and one scripted
 * model. In the first test the laptop opens a session that lives on the desktop, so the commands
 * write in the desktop's folder. In the second the laptop owns the folder and the window, while
 * the agent is picked from the tower. Both tests cut the laptop's link in the middle of a turn and
 * expect the conversation to go on, then revoke the laptop while a command runs and expect the
 * turn to end. What the pages show is checked against files on disk, and in the first test against
 * the requests that reached the model.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { addProviderForAll } from './support/allAgents'
import { until } from './support/app'
import { bash, idle, leadToConversation, openSession, say } from './support/conversation'
import { linkedApps } from './support/linkedApps'
import { modelServer } from './support/modelServer'
import { answerDialog, chooseFolder } from './support/window'

/**
 * When this is set, the tests leave screenshots in that folder; no assertion depends on them.
 */
const SHOTS = process.env.SHOTS

test('a session is begun on one computer, and goes on from another one over a line that breaks', async () => {
  const [cloud, model] = await Promise.all([
    startCloud(),
    modelServer([
      { user: 'greet me', answer: { text: 'Hello there.' } },
      bash('write the file', 'echo made > proof.txt'),
      bash('wait for ever', 'sleep 600'),
      // The end of the stopped command can come with this message.
      { when: ({ userText }) => userText.includes('while away'), answer: { text: 'I was waiting.' } },
      { toolResult: /./, answer: { text: 'The turn is over.' } },
    ]),
  ])
  // Registered before the apps start, so that both servers are closed even if a later step throws.
  onTestFinished(async () => void (await Promise.all([cloud.close(), model.close()])))
  const [desktop, laptop] = await linkedApps(cloud, 2)
  if (!desktop || !laptop) throw new Error('both apps are needed')
  const folder = await openSession(desktop, model)
  await say(desktop.page, 'greet me')
  // It can become the title as well.
  await desktop.page.getByRole('log').getByText('Hello there.').waitFor()
  await idle(desktop.page)

  const { page } = laptop
  // Either the message or the answer may have become the title, so the filter takes both. A click
  // needs a single match, and `last()` settles on one if several tree items hold the text.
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
  // The line goes down just before the click, so the permission is given while the laptop is cut
  // off. The answer has to get through after the link is back, or the command would not run and
  // the closing text would not come.
  cloud.deviceLink.cut(laptop.deviceId, 1500)
  await allow.click()
  await page.getByText('The turn is over.').waitFor()
  expect(fs.readFileSync(path.join(folder, 'proof.txt'), 'utf8')).toBe('made\n')
  await idle(page)

  // The sleep of 600 seconds outlasts the 200 seconds that the test may take, so this turn can't
  // end by itself in time: it needs the Stop button here, and the revocation further down.
  await say(page, 'wait for ever')
  await page.getByText('Running sleep 600').first().waitFor()
  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  await idle(page)
  await idle(desktop.page)

  cloud.deviceLink.cut(laptop.deviceId, 6000)
  await say(page, 'while away')
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/linked-away.png` })
  await page.getByText('I was waiting.').waitFor()
  // Requests that offer no tools are left out of the count. Exactly one remaining request means
  // that the message written during the cut was delivered, and not delivered twice.
  const asked = model.requests.filter(({ userText, toolNames }) => toolNames.length && userText.includes('while away'))
  expect(asked).toHaveLength(1)
  await until('both show the same', async () => {
    const texts = await Promise.all([page, desktop.page].map((one) => one.getByRole('log').innerText()))
    return texts.every((text) => text.includes('I was waiting.'))
  })

  await say(page, 'wait for ever')
  await desktop.page.getByText('Running sleep 600').first().waitFor()
  // The function runs inside the page, where it can't see variables of the test, so the id is
  // passed as an argument.
  await desktop.page.evaluate(
    (id) => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.deviceLink.revokeController(id),
    laptop.deviceId,
  )
  await idle(desktop.page)
}, 200_000)

test('an agent of another computer works in the files of this one, by its rules', async () => {
  const [cloud, model] = await Promise.all([
    startCloud(),
    modelServer([
      bash('write the file', 'pwd > proof.txt'),
      bash('wait for ever', 'echo begun > waits.txt; sleep 600'),
      { toolResult: /./, answer: { text: 'It is written.' } },
    ]),
  ])
  onTestFinished(async () => void (await Promise.all([cloud.close(), model.close()])))
  const [laptop, tower] = await linkedApps(cloud, 2)
  if (!laptop || !tower) throw new Error('both apps are needed')
  const { page } = laptop
  // The provider is added on the tower alone, so the laptop gets to the scripted model through the
  // tower's agent.
  await addProviderForAll(tower.page, model)
  const folder = path.join(laptop.home, 'project')
  fs.mkdirSync(folder)

  await answerDialog(laptop, 'I know it')
  await page.getByText('New session').first().click()
  await chooseFolder(laptop, folder)
  await page.getByRole('button', { name: /^Model: / }).click()
  const there = page.getByRole('group', { name: / · Scripted$/ })
  await there.waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/agent-menu.png` })
  await there.getByRole('option').click()
  await page.getByRole('button', { name: /^Model: Scripted model · .+ · / }).waitFor()
  await leadToConversation(page, () => say(page, 'write the file'))
  const allow = page.getByRole('button', { name: 'Allow', exact: true })
  await allow.waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/agent-question.png` })
  expect(fs.existsSync(path.join(folder, 'proof.txt'))).toBe(false)
  cloud.deviceLink.cut(laptop.deviceId, 1500)
  await allow.click()
  await page.getByText('It is written.').waitFor()
  // `pwd` prints where the command ran, so this equality shows that it worked in the laptop's own
  // folder and not in a copy on the tower.
  expect(fs.readFileSync(path.join(folder, 'proof.txt'), 'utf8')).toBe(`${folder}\n`)
  await idle(page)

  await say(page, 'wait for ever')
  await allow.click()
  // The file appears once the shell has begun, just before it sleeps. Revoking earlier could end
  // the turn before there was a command to stop.
  await until('the command to begin', async () => fs.existsSync(path.join(folder, 'waits.txt')))
  await tower.page.evaluate(
    (deviceId) =>
      (globalThis as unknown as { readonly hostBridge: HostBridge }).hostBridge.deviceLink.revokeController(deviceId),
    laptop.deviceId,
  )
  await page.getByText('The other computer has ended the agent.').waitFor()
  await idle(page)
  await say(page, 'once more')
  await page.getByText('The agent of this session works on another computer.').waitFor()
  await tower.quit()
  await page.getByText(/^The agent works on .+, which can’t be reached right now\.$/).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/agent-gone.png` })
  // Looks for traces on the tower after it has quit. The pattern wants a character after
  // `device-agents/`, so the bare folder may remain, but nothing in it.
  const left = fs.readdirSync(tower.home, { recursive: true, encoding: 'utf8' })
  expect(left.filter((name) => /(proof|waits)\.txt$|device-agents\/./.test(name))).toEqual([])
}, 200_000)
