/*
 * Checks which phases the activity store shows, which ends it reports as seen, and what remains
 * when a computer goes. `openWindow` starts a real store on two in-memory computers and hands back
 * the levers: what is in view, the focus, what each computer tells, and its departure. The store
 * reacts synchronously to these, so only the first read has to be awaited.
 */
import type { SessionActivity } from '@marnu/maker-shared/sessionActivity'
import { expect, test } from 'vitest'
import type { SessionBridge } from '../../host'
import { Store } from '../../ui/Store'
import { SessionActivityStore } from './SessionActivityStore'

class Viewed extends Store<readonly string[]> {
  readonly set = (sessionIds: readonly string[]) => this.replace(sessionIds)
}

type Told = Readonly<Record<string, string>>

/** A window that hears of two computers. */
async function openWindow(here: Told, there: Told) {
  const window = { hasFocus: true, look: () => {} }
  const cleared: string[] = []
  const computers = [here, there].map((known) => {
    // Does nothing until the store subscribes and puts its own listener here; the wrapper below
    // looks it up at each call, so it reaches that listener.
    let tell = (_changed: readonly SessionActivity[]) => {}
    const activities = (told: Told) =>
      Object.entries(told).map(([sessionId, phase]) => ({ sessionId, phase, isAtWork: phase === 'running' }))
    const agentIsland = {
      readSessionSnapshots: async () => activities(known),
      onSessionSnapshots(listener: typeof tell) {
        tell = listener
        return () => {}
      },
    }
    return {
      bridge: { agentIsland } as unknown as SessionBridge,
      tell: (told: Told) => tell(activities(told) as unknown as readonly SessionActivity[]),
    }
  })
  const leave: (() => void)[] = []
  const store = new SessionActivityStore({
    bridgeOf: () => ({
      notificationClearSessionAttention: async (sessionId, kind) => void cleared.push(`${sessionId} ${kind}`),
    }),
    listenToSessions(listen) {
      // Reads once and never again, so later changes come only through `tell`.
      const keepUp = (read: () => void) => {
        read()
        return () => {}
      }
      // Keeps the function that ends each computer's listening, so that a test can let one go
      // while the store runs on.
      leave.push(
        ...computers.map(({ bridge }, index) => listen(bridge, { isHere: index === 0, has: () => true, keepUp })),
      )
      return () => {}
    },
    hasFocus: () => window.hasFocus,
    onFocus(look) {
      window.look = look
      return () => {}
    },
    warn: (_, failure) => expect.unreachable(String(failure)),
  })
  const viewed = new Viewed([])
  store.start(viewed)
  // The first snapshots arrive through promises; this lets them settle before a test looks.
  await new Promise(setImmediate)
  const [tellHere, tellThere] = computers.map(({ tell }) => tell)
  return { store, viewed, window, cleared, leave, tellHere, tellThere }
}

test('what comes into sight is seen, and a failure only by who looks at this window', async () => {
  const { store, viewed, window, cleared, tellHere } = await openWindow(
    { a: 'completed', b: 'error', c: 'running' },
    {},
  )
  // Without focus only `a` counts as seen; the error of `b` stays until `look` runs with focus.
  window.hasFocus = false
  viewed.set(['a', 'b', 'c'])
  expect([store.getSnapshot(), cleared]).toEqual([{ b: 'error', c: 'running' }, ['a passive']])
  window.hasFocus = true
  window.look()
  // `c` is in view and is cleared as soon as it completes, while `d` is not in view and stays.
  tellHere?.({ c: 'completed', d: 'completed' })
  expect([store.getSnapshot(), cleared]).toEqual([{ d: 'completed' }, ['a passive', 'b explicit', 'c passive']])
})

test('a computer that is gone takes its sessions along, and words that nobody here knows say nothing', async () => {
  const { store, leave, tellHere, tellThere } = await openWindow({ a: 'completed' }, { b: 'running', c: 'dreaming' })
  // `b` runs on the other computer, so it is shown but does not count as work here; `dreaming` is
  // no known phase, so `c` is left out.
  expect([store.getSnapshot(), store.hasAgentsAtWork()]).toEqual([{ a: 'completed', b: 'running' }, false])
  leave[1]?.()
  // Told after the departure, this must not bring `b` back.
  tellThere?.({ b: 'running' })
  expect(store.getSnapshot()).toEqual({ a: 'completed' })
  tellHere?.({ a: 'running' })
  expect(store.hasAgentsAtWork()).toBe(true)
})
