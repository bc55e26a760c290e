/*
 * Drives pi processes against a scripted model server and checks what becomes of a message given
 * to a turn that already runs. A steer ends in one of three ways: read, refused with
 * SteerRefusedError when pi no longer has it, or another error when nobody can tell. The first
 * test brings about each of these in turn; the second aims at the moment when the turn ends.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { freshHome, until } from '../../../../e2e/support/app'
import { modelServer, type Rule } from '../../../../e2e/support/modelServer'
import { type AgentUserMessage, SteerRefusedError } from '../../engine/types'
import { closeAfterTest, dataOf, ReadConversation } from '../testing/conversation'
import { piTestStart, startTestPi } from './testing'

/**
 * The sleep keeps the turn open for about a second, and the first test steers within that time.
 */
const RUN: Rule = { user: 'RUN', answer: { toolCalls: [{ name: 'bash', input: { command: 'sleep 1' } }] } }

async function open(rules: readonly Rule[]) {
  const home = freshHome()
  const folder = path.join(home, 'work')
  fs.mkdirSync(folder)
  const server = await modelServer(rules)
  closeAfterTest(server.close)
  const { adapter, pids } = startTestPi(home, server)
  const session = await adapter.startSession({ ...piTestStart(folder), permissionMode: 'bypassPermissions' })
  const conversation = new ReadConversation(session)
  /** Gives the message to the turn that runs, and says what has become of it. */
  const steer = (content: AgentUserMessage['content']) =>
    session.steer({ type: 'user', content }).then(
      () => 'read' as const,
      (error: Error) => error,
    )
  const startCommand = async () => {
    // Counted before sending, so that the tool_use of an earlier command can't pass for this one.
    const from = conversation.events.length
    await session.send({ type: 'user', content: 'RUN' })
    await until('the command', async () => dataOf(conversation.events.slice(from), 'tool_use').length)
    return from
  }
  return { folder, server, pids, session, conversation, steer, startCommand }
}

it('reads a message after the command that runs, unless the turn ends before', { timeout: 40_000 }, async () => {
  const { folder, server, pids, session, conversation, steer, startCommand } = await open([RUN])
  const first = await startCommand()
  const picture = path.join(folder, 'a.png')
  const png =
    'iVBORw0KGgoAAAANSUhEUgAAABAAAAAQCAIAAACQkWg2AAAAFklEQVR42mP4z8BAEmIY1TCqYfhqAACQ+f8B8u7oVwAAAABJRU5ErkJggg=='
  fs.writeFileSync(picture, Buffer.from(png, 'base64'))
  // Two texts are equal on purpose: noteRead settles the first waiting message with the text it
  // sees, so each echo from pi must settle just one.
  const read = Promise.all([
    steer('look there'),
    steer('look there'),
    steer([{ type: 'image', path: picture }]),
    steer([
      { type: 'image', path: picture },
      { type: 'text', text: 'and here' },
    ]),
  ])
  // 300 ms is well within the sleep of 1 s, so the messages must still be waiting.
  expect(await Promise.race([read, wait(300, 'waits')])).toBe('waits')
  expect(await read).toEqual(['read', 'read', 'read', 'read'])
  expect((await conversation.ended(first)).at(-1)).toMatchObject({ type: 'done', data: { status: 'completed' } })
  expect(server.requests.at(-1)).toMatchObject({ userText: expect.stringContaining('and here'), imageCount: 2 })
  expect(await steer('too late')).toBeInstanceOf(SteerRefusedError)

  await startCommand()
  const unread = steer('never mind')
  // Gives the message time to get into pi's queue before the abort.
  await wait(100)
  await session.abort()
  expect(await unread).toBeInstanceOf(SteerRefusedError)
  await conversation.turn('go on')
  // A refusal means that pi does not hold the message, so neither text may reach the model later.
  expect(JSON.stringify(server.requests.at(-1)?.body)).not.toMatch(/never mind|too late/)

  await startCommand()
  const doubtful = steer('perhaps')
  await wait(100)
  for (const pid of pids()) process.kill(pid, 'SIGKILL')
  // Nobody knows whether it was read.
  expect(await doubtful).not.toBeInstanceOf(SteerRefusedError)
  expect(await doubtful).toBeInstanceOf(Error)
})

it('gets a message once, however close to the end of the turn it comes', { timeout: 40_000 }, async () => {
  const { server, session, conversation, steer } = await open([])
  const words = Array.from({ length: 12 }, (_, index) => `word-${index}.`)
  for (const [index, word] of words.entries()) {
    const from = conversation.events.length
    const asked = server.requests.length
    await session.send({ type: 'user', content: 'hello' })
    while (server.requests.length === asked) await wait(0)
    // Shifts the word against the end of the turn: word 7 comes 2 ms after the model was asked,
    // since 7 % 5 is 2.
    await wait(index % 5)
    const outcome = steer(word)
    await conversation.ended(from)
    await conversation.turn('go on')
    // Sent again only after the extra turn: a refused word still in pi's queue would have gone
    // along with that one, and would then be found twice at the end.
    if ((await outcome) !== 'read') await conversation.turn(word)
  }
  await conversation.turn('which words?')
  const told = JSON.stringify(server.requests.at(-1)?.body)
  expect(told.match(/word-\d+\./g)).toEqual(words)
})
