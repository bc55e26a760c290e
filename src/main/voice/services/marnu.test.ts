/*
 * These tests give `speakWithAccount` a made-up account and check which answers open a line and
 * which end in a failure with its reason. The account's `ask` runs a function that each case
 * brings along, so a function that throws becomes a rejected promise, as a refusal would.
 */
import { expect, test } from 'vitest'
import { speakWithAccount } from './marnu'

const session = {
  sessionId: 'session',
  ticket: 'ticket',
  asr: { provider: 'openai', websocketUrl: 'wss://voice.example/' },
}
const speak = (answer: () => unknown, isOffered = true) =>
  speakWithAccount({ isOffered: () => isOffered, clientVersion: '1.0.0', ask: async () => answer() }, 'auto', 1_000)
/**
 * The status decides the reason: 401 and 402 are sorted by `refusalOf`, while 0 counts as no
 * answer at all and becomes `unreachable`.
 */
const refuse = (statusCode: number) => () => {
  throw Object.assign(new Error('no'), { statusCode, code: 'NO' })
}

test.each([
  ['another service than was asked for', () => ({ ...session, asr: { ...session.asr, provider: 'qwen' } }), 'refused'],
  ['no ticket', () => ({ ...session, ticket: ' ' }), 'refused'],
  [
    'a page in place of a socket',
    () => ({ ...session, asr: { ...session.asr, websocketUrl: 'https://a.b/' } }),
    'refused',
  ],
  [
    'a socket that anybody can read',
    () => ({ ...session, asr: { ...session.asr, websocketUrl: 'ws://a.b/' } }),
    'refused',
  ],
  ['nothing', () => undefined, 'refused'],
  ['that it knows nobody', refuse(401), 'account'],
  ['that the credit is used up', refuse(402), 'quota'],
  ['no answer', refuse(0), 'unreachable'],
])('from %s no line begins', async (_, answer, reason) => {
  await expect(speak(answer)).rejects.toMatchObject({ failure: { reason } })
})

test('the ticket opens the line; without an account nobody is asked', async () => {
  expect(await speak(() => session)).toMatchObject({
    url: session.asr.websocketUrl,
    headers: { authorization: 'Bearer ticket' },
  })
  // Had `ask` been called, the error of `expect.fail`, which has no `statusCode`, would have come
  // out as `unreachable`. The reason `account` therefore shows that nobody was asked.
  await expect(speak(() => expect.fail('asked'), false)).rejects.toMatchObject({ failure: { reason: 'account' } })
})
