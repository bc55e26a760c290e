/*
 * Checks when appSession reports isChangingOwner while two account changes overlap. The bridge is
 * a stub: `tell` hands a state to the listeners that account has registered, and the promises
 * given to account.change are rejected by hand, which fixes the order of events.
 */
import type { AuthState } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'

const { tell } = vi.hoisted(() => {
  const listeners: ((state: unknown) => void)[] = []
  const account = {
    readOwner: () => ({ dataOwnerId: 'ada', ownerGeneration: 1 }),
    onStateChanged: (listener: (state: unknown) => void) => listeners.push(listener),
    // Stays pending, so `initialize` brings no state of its own into the test.
    initialize: () => new Promise(() => {}),
  }
  const page = { addEventListener: () => {}, hostBridge: { logToMain: () => {}, account } }
  Object.assign(globalThis, { window: page, localStorage: {} })
  return { tell: (state: Partial<AuthState>) => listeners.forEach((listener) => void listener(state)) }
})
const { account } = await import('./account')
const { appSession } = await import('./appSession')

test('the window is covered only while the owner changes, and not while the cloud is asked before that', async () => {
  const isCovered = () => appSession.getSnapshot().isChangingOwner
  account.follow(() => {})
  let giveUp = () => {}
  const first = account.change(() => new Promise((_, reject) => (giveUp = () => reject(new Error('superseded')))))
  expect(isCovered()).toBe(false)

  let fail = () => {}
  const second = account.change(() => new Promise((_, reject) => (fail = () => reject(new Error('the disk is full')))))
  // The boundary is what covers the window; a change that is merely running does not.
  tell({ ownerBoundaryPending: true })
  expect(isCovered()).toBe(true)
  giveUp()
  await expect(first).rejects.toThrow()
  // The end of the first change must not uncover the window while the second is still running.
  expect(isCovered()).toBe(true)
  fail()
  await expect(second).rejects.toThrow()
  expect(isCovered()).toBe(false)

  // Another window has asked for it.
  tell({ ownerBoundaryPending: true })
  expect(isCovered()).toBe(false)
})
