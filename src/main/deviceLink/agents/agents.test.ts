/*
 * Joins two computers in one process with a scripted agent and checks that their conversation
 * survives cuts, a long absence, an unfit adapter and malformed requests. The helper begin links
 * the computers, collects the events of the sessions on desk, and gives back a way to open the
 * session and to list the events that end a turn. The last test needs no computers and drives the
 * two text streams against each other directly.
 */
import { isTerminalTurnEvent, type SessionEvent } from '@marnu/maker-shared/agentEvents'
import { expect, test } from 'vitest'
import { until } from '../../../../e2e/support/app'
import { done, FakeAgent, say } from '../../engine/testing/fakeAgent'
import { linkComputers } from './agents.testing'
import { IncomingText, OutgoingText } from './line/textStreams'

/**
 * With a plain FakeAgent, which lacks this mark, open() is rejected, as a test below shows.
 */
class FarAgent extends FakeAgent {
  readonly worksForDevices = true
}

/**
 * 3 characters repeated 200,000 times make 600,000, or 800,000 bytes in UTF-8 since ä takes two.
 * The quote and the line break must also be escaped in JSON, so wrongly split or joined text would
 * show.
 */
const LONG = 'ä"\n'.repeat(200_000)

async function begin(agent: FakeAgent, timing = {}) {
  // Short retries keep the tests quick. What a test passes as timing comes last and wins over
  // them.
  const linked = await linkComputers(agent, { timing: { retryFirstMs: 20, retryMostMs: 100, ...timing } })
  const { desk, tower, workingDir } = linked
  const events: SessionEvent[] = []
  // Listens before open() is called, so that the first events of a session are not missed.
  desk.sessionHost.onSession((session) => session.onEvent((event) => events.push(event)))
  const open = () =>
    desk.sessionHost.createSession({
      ...{ id: 's1', agentKind: 'claude-code', workingDir, effort: null, permissionMode: 'ask', model: 'fake-model' },
      agentDeviceId: tower.device.deviceId,
    })
  const ends = () => events.filter(isTerminalTurnEvent)
  return { ...linked, events, open, ends }
}

test('whatever is cut, both sides have said and heard everything once', { timeout: 30_000 }, async () => {
  const agent = new FarAgent({
    turns: [
      [say('1'), say(LONG), done()],
      [say('2'), done()],
    ],
  })
  const { open, events, ends, cloud, desk, tower } = await begin(agent)
  const session = await open()
  // The cuts go on through both turns and hit either side by chance, so they fall at other places
  // in each run of the test.
  const cutting = setInterval(() => {
    cloud.deviceLink.cut(Math.random() < 0.5 ? desk.device.deviceId : tower.device.deviceId, Math.random() * 60)
  }, 150)
  await session.send({ type: 'user', content: LONG })
  await until('the first turn', async () => ends().length === 1, 10_000)
  await session.send({ type: 'user', content: 'more' })
  await until('the second turn', async () => ends().length === 2, 10_000)
  clearInterval(cutting)
  // Comparing the whole list finds a lost piece as well as one that was told twice.
  expect(events.flatMap(({ type, data }) => (type === 'text' ? data.text : []))).toEqual(['1', LONG, '2'])
  expect(agent.handle.messages.map(({ content }) => content)).toEqual([LONG, 'more'])
})

test('a computer that stays away is given up, on both sides; the next message goes on', {
  timeout: 30_000,
}, async () => {
  const agent = new FarAgent({ turns: [[say('1')], [done()]] })
  // lostMs is far below the 2500 of the cut further down, so the run is given up while tower is
  // still away.
  const { open, ends, cloud, tower } = await begin(agent, {
    lostMs: 800,
    unreadMs: 1200,
    readWaitMs: 200,
    answerLimitMs: 200,
  })
  const session = await open()
  await session.send({ type: 'user', content: 'go' })
  await until('the answer', async () => session.handle.requestSessionId !== undefined)
  // Kept because agent.handle is another one once the next turn has begun a new run.
  const first = agent.handle
  cloud.deviceLink.cut(tower.device.deviceId, 2500)
  await until('the end of the turn', async () => ends().length === 1)
  expect(ends()[0]).toMatchObject({ type: 'error', data: { reason: 'remote_agent_lost' } })
  await until('the end of the agent', async () => first.calls.some((call) => call.startsWith('close')))
  // Sending fails as long as tower is away. The false makes until try again, so the test needs no
  // guess at when the line is back.
  await until(
    'the next turn',
    async () =>
      (await open()).send({ type: 'user', content: 'on' }).then(
        () => true,
        () => false,
      ),
    10_000,
  )
  // The new run takes up the conversation of the lost one, not an empty one.
  expect(agent.handle.startOptions.resumeSessionId).toBe(first.requestSessionId)
})

test('an agent that would take this computer for the other one is not begun', async () => {
  const { open } = await begin(new FakeAgent())
  await expect(open()).rejects.toThrow("can't work for another computer yet")
})

test('what does not fit into the stream ends it', async () => {
  const { tower } = await begin(new FarAgent())
  // Asks tower's part directly in the name of a device "other", without desk or the line.
  const ask = (method: 'open' | 'read' | 'write', request: object) => tower.computer.answer('other', method, request)
  await expect(ask('open', { run: '../x' })).rejects.toMatchObject({ code: 'REMOTE_AGENT_INVALID' })
  await expect(ask('read', { run: 'gone', from: 0 })).rejects.toMatchObject({ code: 'REMOTE_AGENT_NOT_FOUND' })
  // A place beyond what was written, a line that is no record, and values of the wrong type. Each
  // gets a run of its own, because the refused write ends the run.
  for (const [index, wrong] of [
    { at: 5, text: 'x' },
    { at: 0, text: 'no record\n' },
    { at: 'x', text: null },
  ].entries()) {
    const run = `run-${index}`
    await ask('open', { run })
    await expect(ask('write', { run, ...wrong })).rejects.toMatchObject({ code: 'REMOTE_AGENT_INVALID' })
    expect(await ask('read', { run, from: 0 })).toMatchObject({ isOver: true })
  }
})

test('pieces of any size, sent once more, make the same lines', () => {
  const out = new OutgoingText()
  // The third line has a character of three UTF-8 bytes and a surrogate pair, which would be
  // damaged if a piece ended inside it. The last one is long enough to make a split likely.
  const lines = ['', 'a', '€\ud83d\ude00', 'x'.repeat(600_000)]
  for (const line of lines) out.add(`${line}\n`)
  const incoming = new IncomingText()
  const heard: string[] = []
  while (true) {
    // The receiver's place is both the confirmation and the start of the next piece. The loop ends
    // when nothing is left to read from there.
    const from = incoming.place
    out.confirm(from)
    const text = out.read(from)
    if (!text) break
    // Each piece is taken twice at the same place, as after a lost confirmation. The second time
    // must add nothing, or lines would appear double.
    heard.push(...incoming.take(from, text), ...incoming.take(from, text))
  }
  expect(heard).toEqual(lines)
})
