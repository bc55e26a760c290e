import { expect, test } from 'vitest'
import { createInputTurns } from './inputTurns'

const later = () => {
  let done = () => {}
  const promise = new Promise<void>((resolve) => (done = resolve))
  return { promise, done }
}

test('agents act one after the other; one that is called off never does', async () => {
  const { withAgentDesktopInput } = createInputTurns()
  const order: string[] = []
  const first = later()
  const off = new AbortController()
  const act = (name: string, until?: Promise<void>, signal?: AbortSignal) =>
    withAgentDesktopInput(
      async () => {
        order.push(name)
        await until
      },
      { signal },
    )
  const all = [act('first', first.promise), act('never', undefined, off.signal), act('third')]
  off.abort()
  first.done()
  const ends = await Promise.allSettled(all)
  expect(ends.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
  expect(order).toEqual(['first', 'third'])
})

test('an agent gives way to somebody who types, and goes on when they have stopped', async () => {
  let now = 0
  const { withAgentDesktopInput, addPerson } = createInputTurns(() => now)
  const person = addPerson()
  const middle = later()
  const work = withAgentDesktopInput(async (checkpoint) => {
    await middle.promise
    checkpoint()
  })
  await Promise.resolve()
  const { ready, complete } = person.begin([{ kind: 'key', code: 'ShiftLeft', down: true }])
  middle.done()
  await expect(work).rejects.toMatchObject({ code: 'DESKTOP_INPUT_YIELDED' })
  await ready
  complete()
  const act = () => withAgentDesktopInput(async () => 'done')
  now = 2000
  await expect(act()).rejects.toMatchObject({ code: 'DESKTOP_INPUT_BUSY' })
  person.begin([{ kind: 'release' }]).complete()
  now = 3000
  await expect(act()).rejects.toMatchObject({ code: 'DESKTOP_INPUT_BUSY' })
  now = 4000
  expect(await act()).toBe('done')
})
