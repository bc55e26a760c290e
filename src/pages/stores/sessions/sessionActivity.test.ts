/*
 * Checks what sessionActivity reports when several windows follow the same sessions. Each
 * simulated window gets a fresh copy of the module and an event target of its own, while one map
 * serves all as storage. What a window writes inside act reaches the others as a storage event, so
 * the tests can compare snapshots after turns that start and end in different windows.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { emptySession } from './emptySession'
import type { SessionState } from './types'

const stored = new Map<string, string>()
const windows = new Set<EventTarget>()

/** A page with its own copy of the module; its window hears what the others store. */
async function openWindow(viewed: string) {
  const own = new EventTarget()
  windows.add(own)
  // Without the reset the import below would return the module of the window before, and both
  // would share one store. The globals are set first, so that the module loads with this window's.
  vi.resetModules()
  vi.stubGlobal('window', own)
  vi.stubGlobal('localStorage', { getItem: (key: string) => stored.get(key) ?? null })
  const { sessionActivity } = await import('./sessionActivity')
  sessionActivity.keepSeen((sessionId) => sessionId === viewed)
  /** Runs what this window does, with its own view of the storage. */
  const act = (run: () => void) => {
    // As in a browser, the window that writes gets no storage event itself.
    const tell = (key: string) => {
      for (const other of windows) if (other !== own) other.dispatchEvent(Object.assign(new Event('storage'), { key }))
    }
    // The global is one for the whole process, so it is exchanged at each act; otherwise a write
    // would be told in the name of another window.
    vi.stubGlobal('localStorage', {
      getItem: (key: string) => stored.get(key) ?? null,
      // The comma stores first and then passes the key on, so a listener that reads at once finds
      // the new value.
      setItem: (key: string, value: string) => tell((stored.set(key, value), key)),
      removeItem: (key: string) => tell((stored.delete(key), key)),
    })
    run()
  }
  return { sessionActivity, act }
}

beforeEach(() => {
  stored.clear()
  windows.clear()
})

function state(sessionId: string, isRunning: boolean, hasEndedQuietly = false): SessionState {
  const empty = emptySession(sessionId)
  return { ...empty, hasEndedQuietly, status: { ...empty.status, isRunning } }
}

test('a turn that one window shows is unseen in none', async () => {
  const reader = await openWindow('read')
  const other = await openWindow('something else')
  for (const sessionId of ['read', 'unread']) {
    reader.act(() => {
      reader.sessionActivity.follow(state(sessionId, true), sessionId === 'read')
      reader.sessionActivity.follow(state(sessionId, false), sessionId === 'read')
    })
    // The other window sees the same turn end later and without showing it. That must not bring
    // 'read' back as unseen.
    other.act(() => {
      other.sessionActivity.follow(state(sessionId, true), false)
      other.sessionActivity.follow(state(sessionId, false), false)
    })
  }
  expect(reader.sessionActivity.getSnapshot()).toEqual({ unread: 'completed' })
  expect(other.sessionActivity.getSnapshot()).toEqual({ unread: 'completed' })
})

test('a run that had nothing for the user is no news, and hides none', async () => {
  const { sessionActivity, act } = await openWindow('something else')
  const run = (sessionId: string, isQuiet: boolean) =>
    act(() => {
      sessionActivity.follow(state(sessionId, true), false)
      sessionActivity.follow(state(sessionId, false, isQuiet), false)
    })
  run('watched', true)
  run('unread', false)
  // The quiet run comes after one that left news: 'completed' has to survive it, whereas
  // 'watched', with a quiet run alone, never gets an entry.
  run('unread', true)
  expect(sessionActivity.getSnapshot()).toEqual({ unread: 'completed' })
})

test('only what an agent is at would be cut off, not a turn that waits to be continued', async () => {
  const { sessionActivity, act } = await openWindow('something else')
  const follow = (change: Partial<SessionState>) => {
    // Each call starts from a fresh idle state, so changes don't add up: the third call has no
    // interactions left from the first.
    act(() => sessionActivity.follow({ ...state('s', false), ...change }, false))
    return [sessionActivity.getSnapshot().s, sessionActivity.hasAgentsAtWork()]
  }
  const interactions = [{}] as unknown as SessionState['interactions']
  const tasks = { t: {} } as unknown as SessionState['tasks']
  const continuation = {} as SessionState['continuation']
  expect(follow({ interactions })).toEqual(['needs-interaction', true])
  expect(follow({ continuation, queuePaused: true })).toEqual(['needs-interaction', false])
  expect(follow({ continuation, queuePaused: true, tasks })).toEqual(['needs-interaction', true])
})
