/*
 * Follows one session through two changes of owner: from local work to a new account that adopts
 * it, and back to local work. After the first turn both owners have it, and each adds a turn of
 * its own. The requests that reach the scripted model show what the agent remembers, and the
 * transcript shows what the user sees. Much of it goes through the host bridge instead of the
 * buttons, and toNextOwner wraps each step that changes the owner.
 */
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { startApp, until } from './support/app'
import { openConversation, openSession, say, transcript } from './support/conversation'
import { modelServer } from './support/modelServer'
import { toNextOwner } from './support/nextOwner'

const words = ['first', 'second', 'third']

test('an account goes on with the sessions and keys of before, and neither owner hears what the other one says', async () => {
  const cloud = await startCloud()
  onTestFinished(() => cloud.close())
  const model = await modelServer(
    words.toReversed().map((word) => ({ user: `the ${word} one`, answer: { text: `Answer to the ${word}.` } })),
  )
  const app = await startApp({ env: cloud.environment() })
  const { page } = app
  // Sends a message and returns when its answer is in the transcript and no active session is in a
  // turn. The second wait matters because the text can be there before the turn is over, and what
  // follows may change the owner.
  const talk = async (word: string) => {
    await say(page, `the ${word} one`)
    const said = async () => (await transcript(page)).map(({ content }) => content)
    await expect.poll(said, { timeout: 60_000 }).toContain(`Answer to the ${word}.`)
    const isAtRest = () =>
      page.evaluate(async () => {
        const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
        return (await maker.listActive()).every((session) => !session.isTurnRunning)
      })
    await until('the turn to end', isAtRest)
  }
  // Names the messages found in the latest request, in the order of words. A request with the
  // first and third messages gives ['first', 'third'].
  const known = () => {
    const request = JSON.stringify(model.requests.at(-1)?.body)
    return words.filter((word) => request.includes(`the ${word} one`))
  }
  await openSession(app, model)
  // The part of the address after # leads to the session again under either owner.
  const address = new URL(page.url()).hash
  await talk('first')

  await page.evaluate(async () => {
    const { login } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.account
    await login.getState()
    await login.act({ type: 'request-code', kind: 'email', identifier: 'ada@example.com' })
  })
  const code = await until('the mailed code', async () => cloud.state.mailbox.at(-1)?.code)
  const question = await page.evaluate(async (mailed) => {
    const { account, adoption } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    // Not awaited, because the sign-in comes to a question that is answered only after this
    // evaluate has returned it. The loop asks for the state every 50 ms until then.
    void account.login.act({ type: 'verify-code', code: mailed })
    for (;;) {
      const state = await adoption.getState()
      if (state.step === 'asking') return state.question
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
  }, code ?? '')
  expect(question.sessions).toBe(1)
  await toNextOwner(page, () =>
    page.evaluate(
      (id) => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.adoption.answer(id, 'adopt'),
      question.id,
    ),
  )
  const isAdopted = await page.evaluate(async () => {
    const { account, adoption } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const owner = (await account.initialize())?.dataOwnerId ?? ''
    return [await adoption.isAdopted(owner), await adoption.isAdopted('local')]
  })
  // The account's owner has taken the work over, while the local owner counts as having adopted
  // nothing.
  expect(isAdopted).toEqual([true, false])
  await openConversation(page, address)
  expect(await transcript(page)).toHaveLength(2)
  await talk('second')
  expect(known()).toEqual(['first', 'second'])

  await toNextOwner(page, () =>
    page.evaluate(() => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.account.workLocally()),
  )
  await openConversation(page, address)
  // Still the first question and its answer. Four entries would mean that the account's second
  // turn had reached the local copy.
  expect(await transcript(page)).toHaveLength(2)
  await talk('third')
  expect(known()).toEqual(['first', 'third'])
  expect(await app.quit()).toBe(0)
}, 240_000)
