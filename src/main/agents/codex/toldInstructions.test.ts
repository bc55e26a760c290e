/*
 * Runs one conversation over six sessions, each resumed from the last, and counts how often the
 * old and the new instructions stand in the last request to the model.
 */
import { expect, it } from 'vitest'
import { begin } from './testing'

it('a conversation goes on with the instructions that hold now, and hears them once', { timeout: 60_000 }, async () => {
  const { converse, lastRequest } = await begin([])
  const count = (text: string) => lastRequest().split(text).length - 1
  let resumeSessionId: string | undefined
  async function say(text: string, userPrompt: string, isCompacted = false) {
    const conversation = await converse({ userPrompt, ...(resumeSessionId && { resumeSessionId }) })
    if (isCompacted) await conversation.session.compactSession?.()
    await conversation.turn(text)
    resumeSessionId = conversation.session.requestSessionId
    await conversation.session.close({ reason: 'test' })
    return [count('You work alone.'), count('You lead a team.')]
  }
  expect(await say('one', 'You work alone.')).toEqual([1, 0])
  expect(await say('two', 'You work alone.')).toEqual([1, 0])
  // The old instructions stay in the history, so both counts are 1.
  expect(await say('three', 'You lead a team.')).toEqual([1, 1])
  expect(await say('four', 'You lead a team.')).toEqual([1, 1])
  // Compacting first drops the history, and with it the old instructions; the current ones are
  // still there once.
  expect(await say('five', 'You lead a team.', true)).toEqual([0, 1])
  expect(await say('six', 'You lead a team.')).toEqual([0, 1])
})
