/*
 * Checks that inputs reach the agent and the stored history once each, whatever breaks in between.
 * One test lets the app die at each checkpoint of a dispatch in turn, starts another on the same
 * disk object and looks for lost or doubled messages. The other plays seeded random actions with
 * failing checkpoints and restarts, then calms everything down, drains the queue and compares what
 * was sent with what arrived. Both rely on the text of an input being its client id too, so that
 * queue, rows and received messages can be matched.
 */
import { expect, test } from 'vitest'
import { createSendTransaction } from '../send'
import { done, fail, say } from '../testing/fakeAgent'
import { settled } from '../testing/fakeClock'
import { type App, type Disk, inputOf, startApp } from './app.testing'

const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

/** An app that dies at its n-th checkpoint: from there on nothing reaches disk or agent any more. */
function startDoomedApp(disk: Disk, diesAt: number) {
  let passed = 0
  const app = startApp({
    disk,
    checkpoint: async (name) => {
      // A slow disk: whatever must be stored first has to be waited for.
      if (name === 'save') await settled()
      // Hangs instead of throwing, because an error would start failure handling that a dead
      // process can't run. With diesAt 2 two checkpoints pass and the third hangs; passed is 3 by
      // then, so hasDied() is true.
      if (passed++ >= diesAt) await new Promise<void>(() => {})
    },
  })
  return { app, hasDied: () => passed > diesAt }
}

async function send(app: App, text: string): Promise<boolean> {
  const transaction = createSendTransaction({ ...app, logger: silent })
  let isAccepted = false
  // Not awaited, for in a dead app the promise may never settle. After the ten rounds below, false
  // means that the sender got no confirmation.
  void transaction.sendToAgentAccepted('s1', inputOf(text)).then((outcome) => {
    isAccepted = outcome.accepted
  })
  for (let ticks = 0; ticks < 10; ticks++) await settled()
  return isAccepted
}

test('wherever the app dies during a dispatch, the message is neither lost nor sent twice', async () => {
  let survived = false
  // Tries one checkpoint after the other until a run ends before reaching the deadly one, so a
  // newly added checkpoint is covered without a change here.
  for (let diesAt = 0; !survived; diesAt++) {
    const disk: Disk = { rows: [], queue: [] }
    const { app: dying, hasDied } = startDoomedApp(disk, diesAt)
    const accepted = [await send(dying, 'one'), await send(dying, 'two')]
    survived = !hasDied()

    const app = startApp({ disk })
    await app.coordinator.restoreQueues()
    await settled()
    const { pendingQueue, recovery } = app.coordinator.getProjection('s1')
    const visible = [recovery?.clientId, ...pendingQueue.map(({ clientId }) => clientId)]
    const texts = ['one', 'two'] as const
    const lost = texts.filter((text, at) => accepted[at] && !visible.includes(text) && !dying.received().includes(text))
    // Until the user acts, the new app must not have sent anything by itself. The number diesAt is
    // in both lists only so that a failure names its checkpoint.
    expect([diesAt, lost, app.received()]).toEqual([diesAt, [], []])

    // The user goes on, and sends again what was never confirmed.
    app.coordinator.retryLastError('s1')
    for (const [at, text] of texts.entries()) if (!accepted[at]) await send(app, text)
    for (let turn = 0; turn < 2; turn++) {
      await settled()
      app.agent.handles.at(-1)?.emit(done())
    }
    await settled()
    // Messages with the notice admit that the agent may have them already, so only bare repeats
    // count as sent twice.
    const plain = [...dying.received(), ...app.received()].filter((text) => !text.includes('received the following'))
    expect([diesAt, plain.filter((text, at) => plain.indexOf(text) !== at), app.shown()]).toEqual([diesAt, [], {}])
    const everything = [...dying.received(), ...app.received()].join('\n')
    expect([diesAt, everything.includes('one'), everything.includes('two')]).toEqual([diesAt, true, true])
    expect([diesAt, disk]).toEqual([diesAt, { rows: ['one', 'two'], queue: [] }])
  }
})

test.each(Array.from({ length: 40 }, (_, seed) => seed + 1))(
  'whatever happens in whatever order, every input arrives once, and in order unless the user changes that (seed %i)',
  async (seed) => {
    const isRearranged = seed > 20
    const random = randomFrom(seed)
    const disk: Disk = { rows: [], queue: [] }
    const received: string[] = []
    const sent: string[] = []
    const dropped = new Set<string>()
    let isTroubled = true
    const start = () =>
      startApp({
        disk,
        resumes: seed % 2 === 0,
        checkpoint: async (name) => {
          for (let ticks = random(4); ticks > 0; ticks--) await Promise.resolve()
          // The draw is 0 in about one of six cases. Checkpoints with other names, such as save,
          // are delayed but don't fail.
          if (isTroubled && /^(start|send|persist|load)$/.test(name) && !random(6)) throw new Error(`${name} failed`)
        },
      })
    let app = start()
    const actions = [
      () => {
        const text = `<${sent.length}>`
        sent.push(text)
        app.coordinator.enqueue('s1', inputOf(text))
      },
      () => app.agent.handles.at(-1)?.emit(say('Hi'), done()),
      () => app.agent.handles.at(-1)?.emit(fail('overloaded')),
      () => app.agent.handles.at(-1)?.die(),
      () => app.coordinator.stop('s1'),
      () => app.coordinator.resume('s1'),
      () => app.coordinator.retryLastError('s1'),
      () => app.coordinator.clearError('s1'),
      () => app.host.closeSession('s1'),
      () => app.clock.advance(600),
      () => {
        const waiting = app.coordinator.getProjection('s1').pendingQueue
        const one = waiting[random(waiting.length || 1)]
        if (one && app.coordinator.drop('s1', one.clientId)) dropped.add(one.clientId)
      },
      async () => {
        // What came while the stored queue could not be read lives in memory only.
        const isRestored = await app.coordinator.ensureQueueRestored('s1').then(
          () => true,
          () => false,
        )
        if (!isRestored) return
        await app.coordinator.dispose()
        // Each app has its own fake agent, so what the old one received is collected before the
        // app is replaced.
        received.push(...app.received())
        app = start()
      },
    ]
    const onWaiting = (act: (clientId: string, position: number) => unknown) => () => {
      const waiting = app.coordinator.getProjection('s1').pendingQueue
      const one = waiting[random(waiting.length || 1)]
      return one && act(one.clientId, random(waiting.length + 1))
    }
    if (isRearranged) {
      actions.push(
        onWaiting((clientId) => app.coordinator.steer('s1', clientId)),
        onWaiting((clientId) => app.coordinator.steer('s1', clientId)),
        onWaiting((clientId, position) => app.coordinator.move('s1', clientId, position)),
        onWaiting((clientId) => app.coordinator.setHeld('s1', clientId, true)),
        onWaiting((clientId) => app.coordinator.setHeld('s1', clientId, false)),
        onWaiting((clientId) => {
          const { chatMessage, persistedContent } = inputOf(clientId)
          app.coordinator.updateContent('s1', clientId, { text: `${clientId} edited`, chatMessage, persistedContent })
        }),
        () => app.clock.advance(20_000),
      )
    }
    for (let count = 0; count < 120; count++) {
      // About two draws in three take one of the first two actions, a new input or a finished
      // turn, which keeps the queue moving. With the 12 basic actions a new input has a chance of
      // 1/3 + 1/36, or 13 in 36.
      const acted = actions[random(3) ? random(2) : random(actions.length)]?.()
      // Otherwise the next action starts while this one may still be under way.
      if (random(2)) await Promise.all([acted, settled()])
    }

    isTroubled = false
    await app.clock.advance(2000)
    await app.coordinator.ensureQueueRestored('s1')
    for (const { clientId } of app.coordinator.getProjection('s1').pendingQueue) {
      app.coordinator.setHeld('s1', clientId, false)
    }
    app.coordinator.enqueue('s1', inputOf('<last>'))
    for (let round = 0; round < sent.length + 10; round++) {
      await app.clock.advance(600)
      app.agent.handles.at(-1)?.emit(done())
    }
    await app.clock.advance(600)
    received.push(...app.received())
    expect(app.shown()).toEqual({})
    // What the agent may have from an earlier try says so.
    const fresh = received.map((text) => text.replace(/(You may have|may not have)[\s\S]*?<\w+>/g, ''))
    const arrived = fresh.flatMap((text) => text.match(/<\w+>/g) ?? [])
    // Includes repeats with a notice, which fresh has cut out. An input may thus be here without
    // being in arrived.
    const all = new Set(received.flatMap((text) => text.match(/<\w+>/g) ?? []))
    expect(arrived.filter((text, at) => arrived.indexOf(text) !== at)).toEqual([])
    expect([...sent, '<last>'].filter((text) => !all.has(text) && !dropped.has(text))).toEqual([])
    expect([...all].filter((text) => !disk.rows.includes(text))).toEqual([])
    // A Set keeps the order of first arrival, so this compares order as well as content.
    if (!isRearranged) expect([...all]).toEqual([...sent, '<last>'].filter((text) => all.has(text)))
  },
)

/** Numbers below a limit, the same ones for the same seed. */
function randomFrom(seed: number): (limit: number) => number {
  let state = seed
  return (limit) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0
    // Takes the upper half, because the low bits of such a generator repeat after few steps. Seed
    // 1 gives the state 1103527590, whose upper half is 16838, so a limit of 6 returns 2.
    return (state >>> 16) % limit
  }
}
