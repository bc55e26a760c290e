import { expect, test } from 'vitest'
import { createCalls } from './calls'

const caller = { sessionId: 's' }

test('whatever an action does becomes a result, and the last calls are known', async () => {
  const warnings: unknown[] = []
  const handlers = {
    tabs: async () => ({ tabs: [] }),
    act: async () => {
      throw new Error('no such thing')
    },
  }
  const calls = createCalls(handlers, { warn: (...said) => warnings.push(said) })
  expect(await calls.call({ action: 'tabs' }, caller)).toMatchObject({ ok: true, data: { tabs: [] } })
  expect(await calls.call({ action: 'act', request: { targetId: 't' } }, caller)).toMatchObject({
    ...{ ok: false, errorCode: 'BROWSER_RUNTIME_ACTION_FAILED', message: 'no such thing' },
  })
  expect(await calls.call({ action: 'toString' }, caller)).toMatchObject({
    errorCode: 'BROWSER_RUNTIME_INVALID_REQUEST',
  })
  expect(warnings).toHaveLength(1)
  expect(calls.recent('other', 2)).toEqual([])
  expect(calls.recent('s', 2)).toMatchObject([{ action: 'act', ok: false, targetId: 't' }, { action: 'toString' }])
  for (let count = 0; count < 210; count++) await calls.call({ action: 'tabs' }, caller)
  expect(calls.recent('s', 1000)).toHaveLength(200)
})

test('a call that outlasts its browser answers that it has to be made again', async () => {
  let finish = () => {}
  const waits = () => new Promise<object>((resolve) => (finish = () => resolve({})))
  const calls = createCalls({ waits: waits as never }, { warn() {} })
  const late = calls.call({ action: 'waits' }, caller)
  calls.end()
  finish()
  const unavailable = { ok: false, errorCode: 'BROWSER_RUNTIME_UNAVAILABLE' }
  expect(await late).toMatchObject(unavailable)
  expect(await calls.call({ action: 'waits' }, caller)).toMatchObject(unavailable)
})
