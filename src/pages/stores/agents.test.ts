/*
 * Drives an AgentStore with promises that the test settles by hand, to fix the order in which
 * answers arrive.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { expect, test, vi } from 'vitest'

// Hoisted, and the store imported with await after it, so that window exists when the store's
// modules load.
vi.hoisted(() =>
  Object.assign(globalThis, { window: { addEventListener: () => {}, hostBridge: { logToMain: () => {} } } }),
)
const { AgentStore } = await import('./agents')

test('an answer from before a change is dropped, and a failed question hides no agent', async () => {
  const answers: { resolve: (agents: AgentKind[]) => void; reject: (failure: Error) => void }[] = []
  let change = () => {}
  const store = new AgentStore(
    () =>
      ({
        listAvailableAgents: () => new Promise((resolve, reject) => answers.push({ resolve, reject })),
        onAgentsChanged: (listener: () => void) => {
          change = listener
          return () => {}
        },
        agent: { onStatusChanged: () => () => {} },
      }) as never,
  )
  store.follow()
  // Raises the epoch and asks a second time: answers[0] is now the stale question from follow,
  // answers[1] the current one.
  change()
  answers[1]?.resolve(['codex'])
  answers[0]?.resolve(['pi'])
  await expect.poll(() => store.getSnapshot().available).toEqual(['codex'])
  const failed = store.loadAvailable()
  answers[2]?.reject(new Error('[INTERNAL] gone'))
  await failed
  expect(store.getSnapshot().available).toEqual(['codex'])
})
