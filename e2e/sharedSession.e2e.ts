/*
 * Plays a session shared between two accounts, each with its own app, over one test cloud and one
 * scripted model. The owner makes a link, the guest joins with it and writes, and the command the
 * guest asked for runs only after the owner allows it. Then the guest is removed while a long
 * command is running. The last checks look at the frames the cloud carried and at the closing of
 * shared sessions once the owner logs out.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { spawnHost, until } from './support/app'
import { bash, idle, leadToConversation, openSession, say } from './support/conversation'
import { linkedApps } from './support/linkedApps'
import { modelServer } from './support/modelServer'

/**
 * Names the folder for screenshots. Without it the test takes none and runs the same checks.
 */
const SHOTS = process.env.SHOTS

test('somebody with another account is invited, writes, can’t allow anything, and is removed in mid-turn', async () => {
  const [cloud, model] = await Promise.all([
    startCloud(),
    modelServer([
      { user: 'greet me', answer: { text: 'Hello there.' } },
      bash('write the file', 'echo made > proof.txt'),
      bash('wait for ever', 'sleep 600'),
      { toolResult: /./, answer: { text: 'The turn is over.' } },
    ]),
  ])
  // Registered before the apps start, so cloud and model are closed even when a later step fails.
  // `void` drops the array that Promise.all gives.
  onTestFinished(async () => void (await Promise.all([cloud.close(), model.close()])))
  const [ada] = await linkedApps(cloud, 1, { email: 'ada@example.com' })
  const [eve] = await linkedApps(cloud, 1, { email: 'eve@example.com' })
  if (!ada || !eve) throw new Error('both apps are needed')
  const folder = await openSession(ada, model)
  await say(ada.page, 'greet me')
  await ada.page.getByRole('log').getByText('Hello there.').waitFor()
  await idle(ada.page)

  await ada.page.getByRole('button', { name: 'Conversation menu' }).click()
  await ada.page.getByRole('menuitem', { name: 'Share…' }).click()
  await ada.page.getByRole('button', { name: 'Make a link' }).click()
  // The link is read from the field itself, and is later handed to the other app as a start
  // argument.
  const link = await ada.page.getByLabel('Link for one person').inputValue()
  if (SHOTS) await ada.page.screenshot({ path: `${SHOTS}/share.png` })

  // As a browser opens it.
  expect(await (await spawnHost(eve.home, { args: [link] })).ended).toBe(0)
  const { page } = eve
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/share-join.png` })
  // The click is passed as a function, so the helper decides when to make it while it leads the
  // page to the conversation.
  await leadToConversation(page, () => page.getByRole('button', { name: 'Join', exact: true }).click())
  await page.getByRole('log').getByText('Hello there.').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/share-guest.png` })

  // The owner's dialog is still open from making the link, and has to show the new guest without
  // being opened again.
  await ada.page.getByRole('dialog').getByText('eve', { exact: true }).waitFor()
  await ada.page.keyboard.press('Escape')
  await ada.page.getByRole('dialog').waitFor({ state: 'detached' })

  await say(page, 'write the file')
  await page.getByText('Only the owner of the session can allow this.').waitFor()
  expect(await page.getByRole('button', { name: 'Allow', exact: true }).count()).toBe(0)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/share-question.png` })
  // Checked while the question is still open: a file here would mean that the command ran before
  // the owner's answer.
  expect(fs.existsSync(path.join(folder, 'proof.txt'))).toBe(false)
  if (SHOTS) await ada.page.screenshot({ path: `${SHOTS}/share-owner.png` })
  await ada.page.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('The turn is over.').waitFor()
  // echo ends its output with a line break, hence 'made\n'.
  expect(fs.readFileSync(path.join(folder, 'proof.txt'), 'utf8')).toBe('made\n')
  await idle(ada.page)

  await say(page, 'wait for ever')
  // The text may stand in more than one place, and waitFor accepts a single match only, hence
  // first().
  await page.getByText('Running sleep 600').first().waitFor()
  await page.getByRole('button', { name: 'Stop', exact: true }).waitFor()
  await ada.page.getByRole('button', { name: '1 guest' }).click()
  await ada.page.getByRole('button', { name: 'Remove eve' }).click()
  await ada.page.getByText('eve is out.').waitFor()
  await idle(ada.page)
  await page.getByText('You are not in this session any more').waitFor()
  // Removal also takes away what the guest could read before, not just the right to write.
  expect(await page.getByText('greet me').count()).toBe(0)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/share-out.png` })
  // Keeps the frames that mention the guest's device. The first check proves that this selection
  // really holds the conversation; without it, the second, that the owner's home folder is never
  // named there, would also pass on an empty list.
  const toEve = cloud.deviceLink.frames.filter(({ text }) => text.includes(eve.deviceId)).map(({ text }) => text)
  expect(toEve.some((text) => text.includes('greet me'))).toBe(true)
  expect(toEve.filter((text) => text.includes(ada.home))).toEqual([])

  await ada.page.evaluate(async () => {
    const { account } = (globalThis as unknown as { readonly hostBridge: HostBridge }).hostBridge
    await account.logOut((await account.initialize())?.user?.accountKey ?? '')
  })
  // Logging out returns before the cloud has closed the sessions, so their state is polled.
  await until('the service to know', async () => [...cloud.sharedTasks.values()].every(({ isClosed }) => isClosed))
}, 200_000)
