import { authorityOf } from '@marnu/maker-shared/authority'
import { expect, test } from 'vitest'
import { type Disk, inputOf, startApp } from '../../engine/input/app.testing'
import { done, say } from '../../engine/testing/fakeAgent'
import { settled } from '../../engine/testing/fakeClock'
import { wasCutOff } from './cutOff'

/** The app was killed with this on its disk. `ask` tells whether the chat hears that a message of it was cut off. */
async function startAgain(disk: Disk) {
  const app = startApp({ disk })
  await app.coordinator.restoreQueues()
  await app.coordinator.offerContinuation('s1')
  const ask = async (clientId: string) => {
    const isCut = await wasCutOff(app.coordinator, app.records, 's1', clientId)
    for (let ticks = 0; ticks < 5; ticks++) await settled()
    return isCut
  }
  return { app, ask }
}

async function killInMidTurn(...waiting: Parameters<typeof inputOf>[]): Promise<Disk> {
  const disk: Disk = { rows: ['earlier'], queue: [] }
  const dying = startApp({ disk })
  dying.coordinator.enqueue('s1', inputOf('build'))
  await settled()
  dying.agent.handle.emit(say('I begin'))
  for (const input of waiting) dying.coordinator.enqueue('s1', inputOf(...input))
  await settled()
  return { rows: [...disk.rows], queue: [...disk.queue], ends: { earlier: 'error', build: 'error' } }
}

test('after a kill the chat hears what was cut off, and what waited behind it goes on without another word', async () => {
  const { app, ask } = await startAgain(await killInMidTurn(['tell me'], ['and stop']))
  expect([await ask('earlier'), await ask('build')]).toEqual([false, true])
  expect(app.received()).toEqual([])
  expect([await ask('tell me'), await ask('and stop')]).toEqual([false, false])
  expect(app.received()).toEqual(['tell me'])
  app.agent.handle.emit(done())
  await settled()
  expect(app.received()).toEqual(['tell me', 'and stop'])
})

test('what only others want lets nothing go on that the user had begun', async () => {
  const { app, ask } = await startAgain(await killInMidTurn(['from the relay', { authority: authorityOf('relay') }]))
  expect(await ask('from the relay')).toBe(false)
  expect(app.shown()).toMatchObject({ paused: true })
})

test('a message that was on its way to the agent gets there, and its chat waits for the answer', async () => {
  const disk: Disk = { rows: [], queue: [] }
  const dying = startApp({ disk, checkpoint: (name) => (name === 'send' ? new Promise(() => {}) : undefined) })
  dying.coordinator.enqueue('s1', inputOf('build'))
  for (let ticks = 0; ticks < 5; ticks++) await settled()
  const { app, ask } = await startAgain({ rows: [...disk.rows], queue: [...disk.queue], ends: { build: 'error' } })
  expect(await ask('build')).toBe(false)
  expect(app.received()).toEqual([expect.stringContaining('build')])
})
