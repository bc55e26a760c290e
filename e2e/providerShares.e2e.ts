/*
 * Runs two copies of the app, one per account, against one test cloud and one scripted model
 * server, and follows a shared provider from its link to its pause. The owner's page makes the
 * link and admits the guest; the guest's page joins, learns the provider's id and talks to three
 * agents in turn. The order matters: the owner's switch, found when the guest is let in, later
 * cuts off an answer, and the last agent's session carries the two final exchanges. What reached
 * the model server and what crossed the cloud are read back to see where the owner's key went.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { startCloud } from '../src/main/cloud/testing'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'
import { signIn } from './support/signIn'

const SHOTS = process.env.SHOTS
/**
 * claude-code has to stay last: the steps after the loop go on in its session and look for a file
 * in its folder.
 */
const agents: readonly AgentKind[] = ['pi', 'codex', 'claude-code']

/**
 * Runs in the page, which cannot see the variables out here, so the address goes in as an
 * argument. The query is appended to an existing one and must begin with "&".
 */
const show = (page: Page, query: string) =>
  page.evaluate((address) => {
    location.hash = address
  }, `#/settings?tab=providers${query}`)

test('somebody with another account is let in by a link, works with every agent, and is stopped in mid-answer', async () => {
  // While this is true the answer to "take long" stays unfinished, which leaves time to pause the
  // provider in the middle of it.
  let isHeld = true
  const [cloud, model] = await Promise.all([
    startCloud(),
    modelServer([
      { user: 'take long', answer: { text: ['The beginning', ' and the end'], until: () => !isHeld } },
      {
        user: 'run it',
        answer: { toolCalls: [{ name: 'Bash', input: { command: 'touch ran', description: 'Go' } }] },
        times: 1,
      },
      { answer: { text: 'from the shared model' } },
    ]),
  ])
  // Runs after a failure too. The held answer is released before the server is closed, so that no
  // response is left open.
  onTestFinished(async () => {
    isHeld = false
    await Promise.all([cloud.close(), model.close()])
  })
  const env = { PATH: pathWith(path.dirname(codexProgram)), ...cloud.environment() }
  const home = freshHome()
  installPi(home)
  // The sessions run on the guest's side, so the guest gets the home that installPi has prepared.
  const [owner, guest] = await Promise.all([startApp({ env }), startApp({ env, home })])
  await signIn(owner.page, cloud, 'ada@example.com')
  await signIn(guest.page, cloud, 'eve@example.com')
  const key = 'the-key-of-ada'
  const providerId = await addProviderForAll(owner.page, model, { name: 'Ours', wireProtocol: 'openai-chat', key })

  await show(owner.page, `&provider=${providerId}`)
  await owner.page.getByRole('button', { name: 'Share…' }).click()
  await owner.page.getByRole('button', { name: 'Copy link' }).click()
  await owner.page.getByText(/^Link copied/).waitFor()
  const link = await owner.page.evaluate(() => navigator.clipboard.readText())

  await show(guest.page, '&connect=')
  await guest.page.getByRole('button', { name: /^Shared provider/ }).click()
  // The link is pasted inside a sentence with a full stop right behind it; the field has to pick
  // it out.
  await guest.page.getByRole('textbox', { name: 'Link' }).fill(`Here you are: ${link}.`)
  await guest.page.getByRole('button', { name: 'Next' }).click()
  await guest.page.getByText(/^ada shares “Ours”/).waitFor()
  if (SHOTS) await guest.page.screenshot({ path: `${SHOTS}/share-join.png` })
  await guest.page.getByRole('button', { name: 'Ask to be let in' }).click()
  const waiting = await guest.page.getByText(/Your code is \d+/).innerText()
  const code = /\d{6}/.exec(waiting)?.[0] ?? ''

  await owner.page.getByText(`code ${code}`).waitFor()
  if (SHOTS) await owner.page.screenshot({ path: `${SHOTS}/share-request.png` })
  await owner.page.getByRole('button', { name: 'Let in…' }).click()
  // Names match by part, so "Let in" would fit the "Let in…" button as well. Searching inside the
  // dialog keeps them apart.
  await owner.page.getByRole('alertdialog').getByRole('button', { name: 'Let in' }).click()
  const mayUse = owner.page.getByRole('switch', { name: 'eve may use it' })
  await mayUse.waitFor()

  await guest.page.getByText('ada lets you use “Ours”.').waitFor()
  // The list gives undefined until the shared provider has arrived, so the question is repeated
  // until there is an id for beginSession.
  const shared = await until('the shared provider', () =>
    guest.page.evaluate(async () => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      return (await maker.listProviders()).providers.find(({ source }) => source === 'shared')?.id
    }),
  )
  if (SHOTS) await guest.page.screenshot({ path: `${SHOTS}/share-joined.png` })
  await guest.page.getByRole('button', { name: 'New session' }).last().click()
  await guest.page.getByRole('button', { name: /^Model: / }).click()
  await guest.page
    .getByRole('group', { name: /Ours · ada/ })
    .getByRole('option', { name: 'Scripted model' })
    .waitFor()
  if (SHOTS) await guest.page.screenshot({ path: `${SHOTS}/share-menu.png` })
  await guest.page.keyboard.press('Escape')
  for (const agent of agents) {
    const workingDir = path.join(home, agent)
    fs.mkdirSync(workingDir)
    await beginSession(guest.page, agent, workingDir, shared)
    await say(guest.page, 'hello')
    await guest.page.getByRole('log').getByText('from the shared model').waitFor()
    await idle(guest.page)
  }
  // The request began in the guest's session, yet it reaches the model server with the owner's
  // key.
  expect(model.requests.at(-1)?.headers.authorization).toBe(`Bearer ${key}`)
  await owner.page.getByText(/tokens in 30 days/).waitFor()
  if (SHOTS) await owner.page.screenshot({ path: `${SHOTS}/share-used.png` })

  // Whoever answers for a model could have it run anything. The session has full access.
  await say(guest.page, 'run it')
  await guest.page.getByRole('button', { name: 'Allow', exact: true }).waitFor()
  if (SHOTS) await guest.page.screenshot({ path: `${SHOTS}/share-asks.png` })
  // While the question is open nothing may have run: touch would have left this file behind.
  expect(fs.existsSync(path.join(home, 'claude-code/ran'))).toBe(false)
  await guest.page.getByRole('button', { name: 'Deny', exact: true }).click()
  await idle(guest.page)

  await say(guest.page, 'take long')
  await guest.page.getByRole('log').getByText('The beginning').waitFor()
  // The first words are on the page by now, so the pause meets a running answer and not a finished
  // one.
  await mayUse.click()
  await guest.page.getByText('The owner of this provider has paused it for you.').waitFor()
  await idle(guest.page)
  if (SHOTS) await guest.page.screenshot({ path: `${SHOTS}/share-paused.png` })
  // Read at the very end, so that the frames of joining, talking and pausing are all searched for
  // the key.
  const travelled = cloud.deviceLink.frames.map(({ text }) => text).join('\n')
  expect(travelled).not.toContain(key)
}, 300_000)
