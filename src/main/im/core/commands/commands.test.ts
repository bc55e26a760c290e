/*
 * Checks the orders a user gives in a chat, by slash words, buttons and numbers, from the incoming
 * message to the text that is shown. Each test starts a chat of its own over a scripted agent and
 * acts through its helpers. Turns of the agent go on after a message was handed over, so their
 * results are awaited with until. Answers to orders in the private chat are there once say or
 * press has resolved, and are mostly checked right away.
 */
import { imChannels } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'
import { say as answer, done } from '../../../engine/testing/fakeAgent'
import { type Chat, startChat } from '../chat.testing'

/**
 * Tries again until the check no longer throws, for up to five seconds. A check that merely
 * returns false would pass, so conditions belong in an expect.
 */
const until = <T>(check: () => T) => vi.waitFor(check, 5000)
/**
 * The message sent last, with its present text: an edited one keeps its position.
 */
const last = ({ texts }: Chat) => texts().at(-1)

// The two scripted turns answer one message from the desk and one from the chat. The orders in
// between use up none.
test('a session of the desk is taken over in the chat, followed there and left again', async () => {
  const chat = await startChat({
    turns: [
      [answer('The shop is open'), done()],
      [answer('Hello chat'), done()],
    ],
  })
  chat.addDeskSession('shop', { title: 'The shop' })
  await chat.say('/sessions')
  // The label is the session's title, followed by the name of its project.
  await chat.press('The shop · shop')
  expect(await chat.chatOf('shop')).toEqual({ channel: 'telegram', isTakenOver: true })

  await chat.write('shop', 'Is it open?')
  // What was written at the desk is repeated in the chat with a mark, so that the answer below it
  // makes sense there.
  await until(() => expect(chat.texts().slice(-2)).toEqual(['> 🖥 Is it open?', 'The shop is open']))
  await chat.say('And now?')
  await until(() => expect(last(chat)).toBe('Hello chat'))
  expect(chat.heard()).toContain('And now?')

  await chat.say('/leave')
  expect(last(chat)).toContain('You have left “The shop”')
  expect(await chat.chatOf('shop')).toBeNull()
  await chat.write('shop', 'Only for the desk')
  // The agent must have heard it first. Checked earlier, the absence of the text from the chat
  // would prove nothing.
  await until(() => expect(chat.heard()).toContain('Only for the desk'))
  expect(chat.texts().join()).not.toContain('Only for the desk')
})

test('what a taken-over session asks is asked in the chat, and the first answer counts', async () => {
  const chat = await startChat()
  chat.addDeskSession('shop')
  await chat.write('shop', 'Look')
  await until(() => chat.agent.handle)
  await until(() => expect(chat.heard()).toContain('Look'))
  const request = { kind: 'permission', toolName: 'Bash', input: { command: 'make' } } as const
  // Asked before the chat takes the session over, so the take-over has to bring along a question
  // that is already open.
  const first = chat.agent.handle.ask({ ...request, requestId: 'r1' })
  await chat.say('/sessions')
  await chat.press('shop · shop')
  await until(() => expect(chat.texts().join()).toContain('make'))
  await chat.press('Allow')
  expect(await first).toMatchObject({ behavior: 'allow' })

  const second = chat.agent.handle.ask({ ...request, requestId: 'r2' })
  await until(() => expect(last(chat)).toContain('make'))
  // This answer does not come from the chat. The card there has to give up its buttons and show
  // the outcome.
  chat.records.questions.answer('user', 'shop', 'r2', { kind: 'permission', behavior: 'deny' })
  expect(await second).toMatchObject({ behavior: 'deny' })
  await until(() => expect(last(chat)).toBe('🚫 Denied'))
})

test('the desk takes a session back, and the next message begins another one', async () => {
  const chat = await startChat({
    turns: [
      [answer('One'), done()],
      [answer('Two'), done()],
    ],
  })
  await chat.say('Hello')
  await until(() => expect(last(chat)).toBe('One'))
  // The defaults turn an empty result into an empty id, so a missing session shows up in the next
  // expectation.
  const [{ id = '' } = {}] = await chat.database.client.query<{ id: string }>('SELECT id FROM sessions')
  // The chat began this session itself, hence isTakenOver is false although the chat has it.
  expect(await chat.chatOf(id)).toEqual({ channel: 'telegram', isTakenOver: false })
  await chat.ask(imChannels.binding.release, id)
  await until(() => expect(last(chat)).toContain('taken back on your computer'))
  await chat.say('Hello again')
  await until(() => expect(last(chat)).toBe('Two'))
  // A second row proves that the message did not go on in the session that was taken back.
  expect(await chat.database.client.query('SELECT id FROM sessions')).toHaveLength(2)
})

test('full access counts in a chat once it was confirmed there, until the session gets another mode', async () => {
  const chat = await startChat({ turns: Array.from({ length: 4 }, () => [answer('Done it'), done()]) })
  chat.addDeskSession('shop', { permission_mode: 'bypassPermissions' })
  await chat.say('/sessions')
  await chat.press('shop · shop')
  let turns = 0
  const reach = async () => {
    await chat.say('Delete dist')
    turns++
    // Each turn gives the same text, so the last message alone could still be that of the turn
    // before. Counting them tells the turns apart.
    await until(() => expect(chat.texts().filter((text) => text === 'Done it')).toHaveLength(turns))
    return chat.sessionHost.getSession('shop')?.rights
  }
  // The session has full access at the desk, but a message from the chat gets no further than
  // auto.
  expect(await reach()).toEqual({ trust: 'away', reach: 'auto' })
  await chat.say('/permission')
  await chat.press('Full access')
  // Choosing full access has so far only brought up the question, so the rights are the same.
  expect(await reach()).toEqual({ trust: 'away', reach: 'auto' })
  await chat.press('Allow everything')
  expect(await reach()).toEqual({ trust: 'away', reach: 'bypassPermissions' })
  // The session ends up with the mode it had, yet the detour through ask has ended the
  // confirmation.
  await chat.records.changeSettings('shop', { permissionMode: 'ask' })
  await chat.records.changeSettings('shop', { permissionMode: 'bypassPermissions' })
  expect(await reach()).toEqual({ trust: 'away', reach: 'auto' })
})

test('without buttons, numbers choose from the list right above', async () => {
  const chat = await startChat({ hasButtons: false, turns: [[answer('Four'), done()]] })
  chat.addDeskSession('shop', { title: 'The shop' })
  await chat.say('/projects')
  expect(last(chat)).toContain('1. shop')
  // This 1 picks the project. The list of its sessions then takes the place of the first list, and
  // there the session is number 2.
  await chat.say('1')
  expect(last(chat)).toContain('2. The shop')
  await chat.say('2')
  expect(await chat.chatOf('shop')).toMatchObject({ isTakenOver: true })
  // Any message uses up the open list, so the 2 after this order is plain text and reaches the
  // agent.
  await chat.say('/stop')
  await chat.say('2')
  await until(() => expect(last(chat)).toBe('Four'))
  expect(chat.heard()).toMatch(/\n2$/)
})

test('in a group only the own conversation can be ordered, and what others have written orders nothing', async () => {
  const chat = await startChat()
  chat.addDeskSession('shop')
  // The speaker is what marks a message as coming from a group.
  const group = { userId: 'group:7', speaker: { id: '42', name: 'Ann' } }
  await chat.say('/sessions', group)
  // Not an order in groups, so it goes to the agent as ordinary text.
  await until(() => expect(chat.heard()).toMatch(/\n\/sessions$/))
  await chat.say('/stop@ann_helper_bot', group)
  await until(() => expect(chat.texts()).toContain('The agent stops.'))
  // Sent in the private chat, where /new typed by the user would be an order.
  await chat.say('/new', { isForwarded: true })
  await until(() => expect(chat.heard()).toContain('forwarded_message'))
  expect(chat.texts().join()).not.toContain('shop')
  // The reviewer of permissions hears what the user has typed, and not what the user has passed on.
  const said = await chat.database.client.query<{ text: string | null }>(
    `SELECT json_extract(agent_meta, '$.autoReviewUserText') AS text FROM messages WHERE role = 'user' ORDER BY created_at`,
  )
  expect(said).toEqual([{ text: '/sessions' }, { text: null }])
})
