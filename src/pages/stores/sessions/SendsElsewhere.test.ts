/*
 * Checks how messages to another computer fare when the line to it fails, with that computer
 * played by an in-memory bridge. A test sets `state.line`, sends without awaiting, lets the
 * delivery reach its wait through `settle`, and ends that wait with `mend` or `takeBack`. Awaiting
 * a send sooner would hang, because its promise settles only when the delivery is over.
 */
import type { WrittenInput } from '@marnu/maker-shared/inputQueue'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import { SendsElsewhere } from './SendsElsewhere'

const input = (clientId: string) => ({ clientId }) as WrittenInput
const cleared = { clientId: 'mark', role: 'compact_boundary', content: '{"trigger":"clear"}' } as SessionMessage

/** Another computer whose line the test cuts. An answer can get lost although the message has arrived. */
function connect() {
  const there: SessionMessage[] = []
  const state = { line: 'up' as 'up' | 'cut' | 'answers get lost', back: () => {}, known: [] as SessionMessage[] }
  const fail = (code: string) => {
    throw new Error(`[${code}] no answer`)
  }
  const bridge = {
    maker: {
      async send(_: string, { clientId }: WrittenInput) {
        if (state.line === 'cut') fail('DEVICE_LINK_DEVICE_OFFLINE')
        // The receiving side drops a client id it already holds, which is what makes sending again
        // harmless.
        if (!there.some((message) => message.clientId === clientId))
          there.push({ clientId, role: 'user' } as SessionMessage)
        // This comes after the push: the message is stored, yet the sender sees a failure. With
        // `cut` nothing is stored.
        if (state.line === 'answers get lost') fail('DEVICE_LINK_TIMEOUT')
        return { accepted: true, clientId, queued: false }
      },
    },
    localDb: { messages: { list: async () => ({ messages: [...there], hasMore: false }) } },
  }
  const sends = new SendsElsewhere({
    bridgeOf: () => bridge as never,
    messagesOf: () => state.known,
    untilBack: (_, givenUp) =>
      new Promise((resolve) => {
        // One slot is enough, since the deliveries of a session run one after another and only the
        // foremost can be waiting.
        state.back = resolve
        givenUp.addEventListener('abort', () => resolve())
      }),
  })
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  return {
    ...{ there, state, sends, settle },
    ids: () => there.map(({ clientId }) => clientId),
    async mend() {
      state.line = 'up'
      state.back()
      await settle()
    },
  }
}

test('what is sent while the line is cut arrives once and in order', async () => {
  const { sends, state, settle, mend, ids } = connect()
  state.line = 'answers get lost'
  const first = sends.send('s', input('a'))
  await settle()
  expect([...sends.getSnapshot()]).toEqual(['s'])
  state.line = 'cut'
  const second = sends.send('s', input('b'))
  // `a` is stored already, so its second sending adds nothing; `b`, queued behind it, follows.
  // That gives `a`, `b` rather than `a`, `a`, `b`.
  await mend()
  expect(await Promise.all([first, second])).toMatchObject([{ accepted: true }, { accepted: true }])
  expect([ids(), [...sends.getSnapshot()]]).toEqual([['a', 'b'], []])
})

test('what waits can be taken back, and what is sent after that goes out', async () => {
  const { sends, state, settle, mend, ids } = connect()
  state.line = 'cut'
  const taken = [sends.send('s', input('a')), sends.send('s', input('b'))]
  await settle()
  // Both sends share one abort signal: `a` is woken from its wait, and `b` ends without ever
  // asking the bridge. The next send gets a new signal, so `c` is not affected.
  sends.takeBack('s')
  expect(await Promise.all(taken)).toMatchObject([{ accepted: false }, { accepted: false }])
  await mend()
  expect(await sends.send('s', input('c'))).toMatchObject({ accepted: true })
  expect(ids()).toEqual(['c'])
})

test('a message that waited comes back when the agent was made to forget meanwhile', async () => {
  const { sends, state, settle, mend, there } = connect()
  state.line = 'cut'
  const unaware = sends.send('s', input('a'))
  await settle()
  there.push(cleared)
  // What counts is what the user had before them when sending: `a` was written without the mark
  // and comes back, `b` was written with it and goes out.
  state.known = [cleared]
  const aware = sends.send('s', input('b'))
  await mend()
  expect(await Promise.all([unaware, aware])).toMatchObject([{ accepted: false }, { accepted: true }])
})

test('a refusal of the other computer is told at once', async () => {
  const { sends } = connect()
  const refusing = new SendsElsewhere({
    // No `localDb` is needed here, because a first attempt with no cut before it sends without
    // reading the history.
    bridgeOf: () =>
      ({ maker: { send: () => Promise.reject(new Error('[DEVICE_LINK_ACCESS_REVOKED] shut out')) } }) as never,
    messagesOf: () => [],
    untilBack: () => expect.unreachable('it would wait for ever'),
  })
  expect(await refusing.send('s', input('a'))).toMatchObject({ accepted: false, message: 'shut out' })
  expect(sends.getSnapshot().size).toBe(0)
})
