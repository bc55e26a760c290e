/*
 * Steers messages into running turns of Codex against a scripted model server and checks what
 * becomes of them: read, refused with `SteerRefusedError`, or left in doubt with another error. A
 * shell command that sleeps keeps a turn open long enough to steer into, and the text of the last
 * model request shows which messages arrived.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { describe, expect, it } from 'vitest'
import { until } from '../../../../e2e/support/app'
import type { Rule } from '../../../../e2e/support/modelServer'
import { type AgentUserMessage, SteerRefusedError } from '../../engine/types'
import { dataOf, type ReadConversation } from '../testing/conversation'
import { begin } from './testing'

const RUN: Rule = { user: 'RUN', answer: { toolCalls: [{ name: 'exec_command', input: { cmd: 'sleep 1' } }] } }

const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAABAAAAAQCAIAAACQkWg2AAAAFklEQVR42mP4z8BAEmIY1TCqYfhqAACQ+f8B8u7oVwAAAABJRU5ErkJggg=='

/** Gives the message to the turn that runs, and says what has become of it. */
async function steer({ session }: ReadConversation, content: AgentUserMessage['content']): Promise<unknown> {
  // Errors come back as values, so a steer can stay pending while the test aborts the turn or
  // kills the process, without an unhandled rejection.
  try {
    await session.steer?.({ type: 'user', content })
    return 'read'
  } catch (error) {
    return error
  }
}

async function startCommand(conversation: ReadConversation): Promise<number> {
  // Counted before sending, so that a command of an earlier turn cannot satisfy the wait below.
  const from = conversation.events.length
  await conversation.session.send({ type: 'user', content: 'RUN' })
  await until('the command', async () => dataOf(conversation.events.slice(from), 'tool_use').length)
  return from
}

describe('a message during a turn of Codex', { timeout: 40_000 }, () => {
  it('is read after the command that runs, unless the turn ends before', async () => {
    const { converse, server, lastRequest, pids, workingDir } = await begin([
      { toolResult: /^/, answer: { text: 'seen' } },
      RUN,
    ])
    const conversation = await converse({ permissionMode: 'bypassPermissions' })
    const first = await startCommand(conversation)
    const picture = path.join(workingDir, 'a.png')
    fs.writeFileSync(picture, Buffer.from(PICTURE, 'base64'))
    const read = Promise.all([
      steer(conversation, [
        { type: 'image', path: picture },
        { type: 'text', text: 'look here' },
      ]),
      steer(conversation, 'and there'),
    ])
    // The command sleeps for 1 s, so after 300 ms neither message can have been read.
    expect(await Promise.race([read, wait(300, 'waits')])).toBe('waits')
    expect(await read).toEqual(['read', 'read'])
    expect(dataOf(conversation.events.slice(first), 'tool_result')).toHaveLength(1)
    expect((await conversation.ended(first)).at(-1)).toMatchObject({ type: 'done', data: { status: 'completed' } })
    // Both were given at once, the one with the picture first, and the work queue has to keep that
    // order.
    expect(lastRequest()).toMatch(/look here.*and there/)
    expect(server.requests.at(-1)?.imageCount).toBe(1)
    expect(await steer(conversation, 'too late')).toBeInstanceOf(SteerRefusedError)

    await startCommand(conversation)
    const unread = steer(conversation, 'never mind')
    // Long enough to hand the message over, yet well within the 1 s sleep, so the abort finds it
    // unread.
    await wait(100)
    await conversation.session.abort()
    expect(await unread).toBeInstanceOf(SteerRefusedError)
    await conversation.turn('go on')
    expect(lastRequest()).not.toMatch(/never mind|too late/)

    await startCommand(conversation)
    const doubtful = steer(conversation, 'perhaps')
    await wait(100)
    // A message that was handed over and never confirmed ends in a plain `Error`; a refusal would
    // claim that Codex had not read it.
    for (const pid of pids()) process.kill(pid, 'SIGKILL')
    // Nobody knows whether it was read.
    expect(await doubtful).not.toBeInstanceOf(SteerRefusedError)
    expect(await doubtful).toBeInstanceOf(Error)
  })

  it('is refused while Codex sums up', async () => {
    const { converse, server } = await begin([])
    const conversation = await converse()
    await conversation.turn('hello')
    server.script({ answer: { text: ['a ', 'long ', 'summary'], delayMs: 300 } })
    const asked = server.requests.length
    const compacted = conversation.session.compactSession?.()
    // The steer has to come while the summary is being written, so it waits until the server has
    // got that request.
    await until('the model to be asked', async () => server.requests.length > asked)
    expect(await steer(conversation, 'and this')).toBeInstanceOf(SteerRefusedError)
    await compacted
  })

  it('arrives once, however close to the end of the turn it comes', async () => {
    const { converse, lastRequest } = await begin([{ user: 'hello', answer: { text: ['a', 'b', 'c'], delayMs: 20 } }])
    const conversation = await converse()
    // The waits count from the first text of a short answer, so the words land at different points
    // around the end of the turn. Either outcome is accepted for each.
    const words = [0, 20, 40, 60, 80, 100, 120, 140].map((ms) => ({ ms, word: `word-${ms}.` }))
    for (const { ms, word } of words) {
      const from = conversation.events.length
      await conversation.session.send({ type: 'user', content: 'hello' })
      await until('the answer', async () => dataOf(conversation.events.slice(from), 'text').length)
      await wait(ms)
      const outcome = steer(conversation, word)
      await conversation.ended(from)
      await conversation.turn('go on')
      // A word that was not read goes out again as a turn of its own. If Codex had read it all the
      // same, it would stand twice in the last request; if a word reported as read were lost, it
      // would be missing. The comparison below fails in both cases.
      if ((await outcome) !== 'read') await conversation.turn(word)
    }
    await conversation.turn('which words?')
    expect(lastRequest().match(/word-\d+\./g)).toEqual(words.map(({ word }) => word))
  })
})
