/*
 * Follows a subsystem made by createOnDemand from its first request to its end, with the app's own
 * router and owner stay around it. The quit steps are collected in a map, so a test can run one by
 * its name whenever it likes. What is checked is how often a load happens, whom it answers, and
 * when it is refused.
 */
import { sessionChannels } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'
import { createOwnerStay } from '../accounts'
import { type Caller, createRouter } from '../foundation/router'
import { silentLogger } from '../sessions/records.testing'
import { createOnDemand } from './onDemand'

const { listAvailableAgents } = sessionChannels.maker

function desktop() {
  const window = { isAlive: () => true }
  const shell = {
    bridge: { onCall: () => () => {} },
    windows: { all: () => [] },
  } as unknown as Parameters<typeof createRouter>[0]
  const router = createRouter(shell)
  const quits = new Map<string, () => unknown>()
  // With 'local' somebody's data counts as open, so nothing made in these tests is thrown away as
  // nobody's.
  const accounts = { ...createOwnerStay(silentLogger), getActiveAppSession: () => ({ mode: 'local' }) }
  const onDemand = createOnDemand({
    router,
    accounts,
    quit: { onQuit: (name: string, step: () => void | Promise<void>) => quits.set(name, step) },
  } as unknown as Parameters<typeof createOnDemand>[0])
  const ask = () => router.dispatch({ kind: 'window', window } as Caller, listAvailableAgents.name, [])
  return { router, accounts, onDemand, quits, ask }
}

test('the first requests load a subsystem once and are answered by it; a load that failed is tried again', async () => {
  const { router, onDemand, quits, ask } = desktop()
  const dispose = vi.fn()
  const load = vi.fn(async () => {
    // The call under way is counted already, so a length of 1 means the first load, and only that
    // one fails.
    if (load.mock.calls.length === 1) throw new Error('the disk is busy')
    // The loaded subsystem serves the channel itself, and so the requests that were waiting for it
    // get their answer.
    const stop = router.serve({ listAvailableAgents }, { listAvailableAgents: () => ['pi'] })
    return { dispose: () => (dispose(), stop()) }
  })
  onDemand('late', { listAvailableAgents }, load)
  // Quitting before the first use must not load something just to dispose of it.
  await quits.get('late')?.()
  expect(load).not.toHaveBeenCalled()
  await expect(ask()).rejects.toThrow('the disk is busy')
  // Two requests at once share one load. With the failed one that makes two, and the request after
  // them adds none.
  expect(await Promise.all([ask(), ask()])).toEqual([['pi'], ['pi']])
  expect(await ask()).toEqual(['pi'])
  expect(load).toHaveBeenCalledTimes(2)
  await quits.get('late')?.()
  expect(dispose).toHaveBeenCalledOnce()
})

test('requests wait for the database, all but those that need none', async () => {
  const { router, ask } = desktop()
  const answer = vi.fn(() => ['pi'] as const)
  router.serve({ listAvailableAgents }, { listAvailableAgents: answer })
  let open = () => {}
  router.holdBackAllBut([], new Promise<void>((resolve) => (open = resolve)))
  const held = ask()
  // Gives a request that was not held back the chance to run, so the next check means something.
  await Promise.resolve()
  expect(answer).not.toHaveBeenCalled()
  open()
  expect(await held).toEqual(['pi'])
  // This promise never resolves, so only the exception lets the request through. Its answer is
  // compared without await, as it must come at once.
  router.holdBackAllBut([{ listAvailableAgents }], new Promise(() => {}))
  expect(ask()).toEqual(['pi'])
})

test('what an agent of the leaving owner still asks for is not loaded for the next one', async () => {
  const { accounts, onDemand } = desktop()
  let loads = 0
  const browser = onDemand('browser', {}, async () => ({ of: ++loads, dispose() {} }), { ofOwner: true })
  accounts.ownerOpened()
  expect((await browser()).of).toBe(1)
  // Not awaited yet: the next request has to arrive while the owner is still leaving.
  const ended = accounts.endOwnerWork()
  await expect(browser()).rejects.toThrow('leaving')
  await ended
  // Still refused once the work has ended. Only the next owner's entry allows a load, which then
  // makes the second one.
  await expect(browser()).rejects.toThrow('leaving')
  accounts.ownerEntered()
  expect((await browser()).of).toBe(2)
})
