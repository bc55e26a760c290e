/*
 * Runs `sendMessageToUser` with a faked sender and checks its answer, what was sent and that the
 * log doesn't give away the whole peer id.
 */
import { expect, test } from 'vitest'
import { sendMessageToUser } from './sendMessageTool'

// The error "never asked" marks the cases that have to end before the sender is called. 3501
// characters are one too many.
test.each<[string, string, { readonly messageId: string } | Error, object, string?]>([
  ['sent as it is', ' Hi ', { messageId: 'm' }, { ok: true, messageId: 'm' }],
  ['blank', '  ', new Error('never asked'), { ok: false, errorCode: 'INVALID_ARGS', message: 'text 不能为空' }],
  ['too long', 'x'.repeat(3501), new Error('never asked'), { errorCode: 'INVALID_ARGS' }],
  ['cut off', 'Hi', new Error('down'), { ok: false, errorCode: 'SEND_FAILED', message: 'WeChat send failed' }],
  ['for nobody', 'Hi', new Error('never asked'), { ok: false, errorCode: 'NO_PEER_CONTEXT' }, ''],
])('a message of an agent that is %s', async (_, text, outcome, payload, peerId = 'a-long-secret-id') => {
  const sent: unknown[] = []
  const logged: string[] = []
  const sendMessage = async (...message: unknown[]) => {
    sent.push(message)
    if (outcome instanceof Error) throw outcome
    return outcome
  }
  const deps = { getPeerId: () => peerId, sendMessage, log: { warn: (line: string) => void logged.push(line) } }
  const { content, isError = false } = await sendMessageToUser(deps, text)
  const answer = JSON.parse((content[0] as { text: string }).text)
  expect(answer).toMatchObject(payload)
  expect(isError).toBe(!answer.ok)
  const wasAsked = !(outcome instanceof Error && outcome.message === 'never asked')
  // The text has to arrive untrimmed: " Hi " keeps its blanks.
  expect(sent).toEqual(wasAsked ? [[peerId, text]] : [])
  // Each string contains the empty one, so without a peer id another word is looked for.
  expect(logged.join()).not.toContain(peerId || 'never')
})
